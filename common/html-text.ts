/** The text of HTML pages and web archives, as they stand inside of Word documents that web systems make. */

const blocks = new Set(
  'address article aside blockquote body caption dd div dl dt figure footer form h1 h2 h3 h4 h5 h6 header hr li main nav ol p pre section table td th tr ul'.split(
    ' ',
  ),
);
const unread = new Set(['noscript', 'script', 'style', 'template', 'title']);
const empty = new Set(['area', 'base', 'br', 'col', 'embed', 'hr', 'img', 'input', 'link', 'meta', 'source', 'wbr']);
const hidden = /\shidden(?=[\s=/]|$)|(display\s*:\s*none|visibility\s*:\s*hidden|mso-hide\s*:\s*all)/i;
const token = /<!--[\s\S]*?(?:-->|$)|<[!?][^>]*>|<(\/?)([a-z][\w:-]*)((?:"[^"]*"|'[^']*'|[^'">])*)>|[^<]+|</gi;

/** The paragraphs of a page, a web archive or a plain text. Nothing for a file of another kind. */
export function insertedParagraphs(name: string, bytes: Uint8Array): string[] | undefined {
  if (/\.txt$/i.test(name)) return [decodeHtml(bytes)];
  const page = /\.mht(ml)?$/i.test(name)
    ? readWebArchive(bytes)
    : /\.x?html?$/i.test(name)
      ? decodeHtml(bytes)
      : undefined;
  return page === undefined ? undefined : htmlParagraphs(page);
}

/** The paragraphs that a reader of the page sees. */
function htmlParagraphs(html: string): string[] {
  const paragraphs = [''];
  /** The element that is passed over, and how many of its name are open in it. */
  let skipped: { name: string; depth: number } | undefined;
  for (const [text, closing, tag, attributes = ''] of html.matchAll(token)) {
    const name = tag?.toLowerCase();
    if (name === undefined) {
      if (!skipped && !/^<[!?]/.test(text)) paragraphs[paragraphs.length - 1] += decode(text.replace(/\s+/g, ' '));
      continue;
    }
    if (skipped) {
      if (name === skipped.name) skipped.depth += closing ? -1 : 1;
      if (skipped.depth === 0) skipped = undefined;
    } else if (!closing && !empty.has(name) && (unread.has(name) || hidden.test(attributes))) {
      skipped = { name, depth: 1 };
    } else if (name === 'br') {
      paragraphs[paragraphs.length - 1] += '\n';
    } else if (blocks.has(name)) {
      paragraphs.push('');
    }
  }
  return paragraphs.map((text) => text.replace(/ *\n */g, '\n').trim()).filter((text) => text !== '');
}

const entities: Readonly<Record<string, string>> = {
  ...{ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', ensp: ' ', emsp: '\u3000', thinsp: ' ' },
  ...{ ldquo: '“', rdquo: '”', lsquo: '‘', rsquo: '’', hellip: '…', mdash: '—', ndash: '–', middot: '·' },
  ...{ times: '×', yen: '¥', sect: '§', deg: '°', copy: '©', reg: '®', bull: '•', shy: '', zwnj: '', zwj: '' },
};

function decode(text: string): string {
  return text.replace(/&(#x[\da-f]+|#\d+|\w+);/gi, (whole, name: string) => {
    if (!name.startsWith('#')) return entities[name] ?? whole;
    const code = /^#x/i.test(name) ? parseInt(name.slice(2), 16) : Number(name.slice(1));
    return code > 0 && code < 0x110000 ? String.fromCodePoint(code) : '';
  });
}

/** Bytes as text, in the encoding that the page itself names. */
function decodeHtml(bytes: Uint8Array, encoding?: string): string {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 2048));
  const named = encoding ?? /charset\s*=\s*["']?([\w-]+)/i.exec(start)?.[1] ?? 'utf-8';
  const mark = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : named;
  try {
    return new TextDecoder(mark).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

/** The page of a web archive: a mail message with the page and its pictures. Nothing when there is none in it. */
function readWebArchive(bytes: Uint8Array): string | undefined {
  const text = signsOf(bytes);
  const [head = ''] = text.split(/\r?\n\r?\n/, 1);
  const boundary = /boundary="?([^"\r\n;]+)/i.exec(head)?.[1];
  const parts = boundary === undefined ? [text] : text.split(`--${boundary}`).slice(1);
  for (const part of parts) {
    const [, headers = '', body = ''] = /^\s*([\s\S]*?)\r?\n\r?\n([\s\S]*)$/.exec(part) ?? [];
    if (!/^content-type:\s*text\/html/im.test(headers)) continue;
    const charset = /charset="?([\w-]+)/i.exec(headers)?.[1];
    return decodeHtml(decodeTransfer(body, headers), charset);
  }
  return undefined;
}

function decodeTransfer(body: string, headers: string): Uint8Array {
  if (/^content-transfer-encoding:\s*base64/im.test(headers)) return bytesOf(decodeBase64(body));
  if (!/^content-transfer-encoding:\s*quoted-printable/im.test(headers)) return bytesOf(body);
  const plain = body
    .replace(/=\r?\n/g, '')
    .replace(/=([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)));
  return bytesOf(plain);
}

/** A sign for each byte. */
function signsOf(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return text;
}

/** One that was cut off still has its beginning. */
function decodeBase64(text: string): string {
  const signs = text.replace(/[^A-Za-z\d+/]/g, '');
  return atob(signs.length % 4 === 1 ? signs.slice(0, -1) : signs);
}

const bytesOf = (signs: string) => Uint8Array.from(signs, (sign) => sign.charCodeAt(0));
