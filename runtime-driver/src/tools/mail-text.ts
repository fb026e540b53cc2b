import { toText } from '../text-encoding.ts';

/**
 * A mail as its reader sees it: who wrote when to whom, what it says, and the names of what came with it. Most Chinese mails
 * consist of nothing but Base64.
 */
export function mailText(bytes: Buffer): string {
  // Each byte as one character, until its part says what it means.
  return messageText(bytes.toString('latin1'), 0).trim();
}

const shownHeaders = ['From', 'To', 'Cc', 'Date', 'Subject'];
/** Mails within mails, and no trap without end. */
const deepest = 20;

const attachment = /^\[Attachment: .*\]$/gm;

interface Part {
  headers: ReadonlyMap<string, string>;
  body: string;
}

function messageText(source: string, depth: number): string {
  const message = partOf(source);
  const head = shownHeaders.flatMap((name) => {
    const value = message.headers.get(name.toLowerCase());
    return value === undefined ? [] : [`${name}: ${decodeWords(value)}`];
  });
  return `${head.join('\n')}\n\n${partText(message, depth)}`;
}

function partOf(source: string): Part {
  const end = /\r?\n\r?\n/.exec(source);
  const head = end ? source.slice(0, end.index) : source;
  const lines = head.replace(/\r?\n[ \t]+/g, ' ').split(/\r?\n/);
  const headers = new Map(
    lines.flatMap((line) => {
      const [, name, value] = /^([\w-]+):\s*(.*)$/.exec(line) ?? [];
      return name === undefined ? [] : [[name.toLowerCase(), value!] as const];
    }),
  );
  return { headers, body: end ? source.slice(end.index + end[0].length) : '' };
}

function partText(part: Part, depth: number): string {
  const type = part.headers.get('content-type') ?? 'text/plain';
  const disposition = part.headers.get('content-disposition') ?? '';
  const name = parameter(disposition, 'filename') ?? parameter(type, 'name');
  const boundary = /^multipart\//i.test(type) ? parameter(type, 'boundary') : undefined;
  if (boundary !== undefined && depth < deepest) {
    const parts = part.body
      .split(new RegExp(`(?:^|\\r?\\n)--${boundary.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?:--)?[ \\t]*(?:\\r?\\n|$)`))
      .slice(1)
      .filter((inner) => inner.trim() !== '')
      .map(partOf);
    const texts = parts.map((inner) => partText(inner, depth + 1));
    if (!/^multipart\/alternative/i.test(type)) return texts.join('\n\n');
    // The same text in several forms, of which the first may be blank. Some programs attach files to the last one alone.
    const shown = texts.findIndex((text) => text.replace(attachment, '').trim() !== '');
    const files = texts.flatMap((text, index) => (index === shown ? [] : (text.match(attachment) ?? [])));
    return [texts[shown] ?? '', ...files].join('\n\n');
  }
  // Mails are forwarded as attachments, too.
  if (/^message\/rfc822/i.test(type) && depth < deepest)
    return messageText(transferred(part).toString('latin1'), depth + 1);
  if (/^attachment/i.test(disposition) || !/^(text|message)\//i.test(type)) {
    return `[Attachment: ${name === undefined ? type.split(';')[0] : decodeWords(name)}]`;
  }
  const text = decodeBytes(transferred(part), parameter(type, 'charset'));
  return (/^text\/html/i.test(type) ? withoutTags(text) : text).replaceAll('\r\n', '\n').trim();
}

function parameter(header: string, name: string): string | undefined {
  const [, quoted, plain] = new RegExp(`;\\s*${name}\\s*=\\s*(?:"([^"]*)"|([^;\\s]+))`, 'i').exec(header) ?? [];
  if (quoted !== undefined || plain !== undefined) return quoted ?? plain;
  const [, charset, encoded] = new RegExp(`;\\s*${name}\\*=([\\w-]*)'[^']*'([^;\\s]+)`, 'i').exec(header) ?? [];
  return encoded && decodeBytes(fromPairs(encoded, '%'), charset);
}

function transferred({ headers, body }: Part): Buffer {
  const encoding = headers.get('content-transfer-encoding') ?? '';
  if (/base64/i.test(encoding)) return Buffer.from(body, 'base64');
  return /quoted-printable/i.test(encoding)
    ? fromPairs(body.replace(/=[ \t]*\r?\n/g, ''), '=')
    : Buffer.from(body, 'latin1');
}

/** `=E4=BD=A0` or `%E4%BD%A0` as the bytes that it stands for. */
function fromPairs(text: string, sign: string): Buffer {
  const bytes = text.replace(new RegExp(`${sign}([\\da-f]{2})`, 'gi'), (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
  return Buffer.from(bytes, 'latin1');
}

/** `=?utf-8?B?5L2g?=` in a header. A letter may begin in one of these and end in the next. */
function decodeWords(value: string): string {
  const joined = value.replace(/(\?=)\s+(?==\?)/g, '$1');
  const decoded = joined.replace(
    /(?:=\?([\w-]+)\?[bq]\?[^?]*\?=)(?:=\?\1\?[bq]\?[^?]*\?=)*/gi,
    (words, charset: string) => {
      const bytes = Array.from(words.matchAll(/\?([bq])\?([^?]*)\?=/gi), ([, form, text = '']) =>
        /b/i.test(form!) ? Buffer.from(text, 'base64') : fromPairs(text.replaceAll('_', ' '), '='),
      );
      return decodeBytes(Buffer.concat(bytes), charset);
    },
  );
  // Some programs write the letters themselves.
  return /[\x80-\xff]/.test(joined) ? toText(Buffer.from(joined, 'latin1')) : decoded;
}

function decodeBytes(bytes: Buffer, charset: string | undefined): string {
  try {
    // Who says GB2312 has names that only its successor knows.
    return new TextDecoder(/^gb/i.test(charset ?? '') ? 'gb18030' : (charset ?? ''), { fatal: true }).decode(bytes);
  } catch {
    return toText(bytes);
  }
}

const entities: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };

/** Their text isn't shown. The last one holds settings of an office program. */
const unseen = /^(style|script|title|xml)\b/i;

/** Goes through the text once, whatever somebody has put there to hold up the program. */
function withoutTags(html: string): string {
  let text = '';
  /** What ends the part that nobody sees. */
  let end: RegExp | undefined;
  const [first = '', ...parts] = html.replace(/\s+/g, ' ').split('<');
  for (const part of parts) {
    if (part.startsWith('!--')) end ??= /-->/;
    if (end) {
      const found = end.exec(part);
      if (!found) continue;
      end = undefined;
      text += part.slice(found.index + found[0].length);
      continue;
    }
    const close = part.indexOf('>');
    const tag = part.slice(0, Math.max(close, 0));
    const [, name] = unseen.exec(tag) ?? [];
    if (name !== undefined && !tag.endsWith('/')) end = new RegExp(`^/${name}\\b[^>]*>`, 'i');
    else text += close < 0 ? `<${part}` : meaningOf(tag) + part.slice(close + 1);
  }
  return (first + text)
    .replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (whole, decimal?: string, hex?: string, name?: string) => {
      if (name !== undefined) return entities[name.toLowerCase()] ?? whole;
      const code = decimal === undefined ? Number.parseInt(hex!, 16) : Number(decimal);
      return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    })
    .replace(/ {2,}/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n');
}

function meaningOf(tag: string): string {
  if (/^(br\b|\/(p|div|tr|li|h\d|blockquote)$)/i.test(tag)) return '\n';
  return /^\/t[dh]$/i.test(tag) ? '\t' : '';
}
