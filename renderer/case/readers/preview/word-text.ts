import { readPart, withPart } from './word-package.ts';

const TEXT = 'word/document.xml';
/** So much XML is read in one turn. A shorter text is read as a whole. */
const TURN = 400_000;

export interface LongText {
  /** The document without its text. */
  frame: Uint8Array;
  /** The text in pieces, each of them an XML document with some of its paragraphs and tables. */
  pieces: Iterable<string>;
}

/**
 * Takes a long text out of its document. Browsers read XML slowly: in one go, that of a thousand pages would hold up the
 * window for more than a second.
 */
export async function takeLongText(bytes: Uint8Array): Promise<LongText | undefined> {
  const xml = (await readPart(bytes, TEXT)) ?? '';
  const start = xml.indexOf('>', xml.indexOf('<w:body')) + 1;
  const end = xml.lastIndexOf('</w:body>');
  // Comments and the like, which no office program writes, would be taken for elements.
  if (end - start < TURN || /<[!?]/.test(xml.slice(start, end))) return undefined;
  const [before, after] = [xml.slice(0, start), xml.slice(end)];
  return { frame: withPart(bytes, TEXT, before + after), pieces: piecesOf(xml, start, end, before, after) };
}

function* piecesOf(xml: string, start: number, end: number, before: string, after: string): Iterable<string> {
  let from = start;
  let depth = 0;
  for (let at = xml.indexOf('<', start); at < end; at = xml.indexOf('<', at + 1)) {
    const close = xml.indexOf('>', at);
    if (xml[at + 1] === '/') depth--;
    else if (xml[close - 1] !== '/') depth++;
    if (depth > 0 || close - from < TURN) continue;
    yield piece(before, xml.slice(from, close + 1), after);
    from = close + 1;
  }
  yield piece(before, xml.slice(from, end), after);
}

/** For each element the browser looks at all namespaces around it. Word declares thirty and uses a few. */
function piece(before: string, text: string, after: string): string {
  const isUsed = (prefix: string) =>
    [before, text].some((xml) => xml.includes(`<${prefix}:`) || xml.includes(` ${prefix}:`));
  const declared = /\sxmlns:([\w.-]+)=("[^"]*"|'[^']*')/g;
  const root = before.replace(declared, (whole, prefix: string) => (isUsed(prefix) ? whole : ''));
  return root + text + after;
}
