import { readPart, withText } from './word-package.ts';

/** The kinds of parts that hold words, as the links between them tell it. */
const kinds = new Set(['header', 'footer', 'footnotes', 'endnotes', 'comments']);

export interface DocumentTexts {
  /** The document with nothing in the place of its words. */
  frame: Uint8Array;
  /** The XML of each part that holds words, by its name. */
  texts: ReadonlyMap<string, string>;
}

/**
 * Takes the words out of a document. The renderer reads all parts at once, and an element that it doesn't know would shut out
 * the whole paper: so the XML is changed first, and given to it afterwards.
 */
export async function takeTexts(bytes: Uint8Array): Promise<DocumentTexts> {
  const main = (await linksOf(bytes, '')).find(({ kind }) => kind === 'officeDocument')?.name ?? 'word/document.xml';
  const others = (await linksOf(bytes, main)).filter(({ kind }) => kinds.has(kind));
  const texts = new Map<string, string>();
  for (const name of [main, ...others.map((link) => link.name)]) {
    const part = await readPart(bytes, name);
    if (part) texts.set(name, new TextDecoder().decode(part));
  }
  return { frame: withText(bytes, new Set(texts.keys()), '<document><body/></document>'), texts };
}

/** For each element the browser looks at all namespaces around it. Word declares thirty and uses a few. */
export function parseText(xml: string): Element {
  const start = xml.indexOf('>', xml.search(/<[^!?]/)) + 1;
  const isUsed = (prefix: string) => xml.includes(`<${prefix}:`) || xml.includes(` ${prefix}:`);
  const root = xml
    .slice(0, start)
    .replace(/\sxmlns:([\w.-]+)=("[^"]*"|'[^']*')/g, (whole, prefix: string) => (isUsed(prefix) ? whole : ''));
  return new DOMParser().parseFromString(root + xml.slice(start), 'application/xml').documentElement;
}

/** The part that a document links under this mark. */
export async function readLinked(bytes: Uint8Array, from: string, id: string) {
  const name = (await linksOf(bytes, from)).find((link) => link.id === id)?.name;
  const part = name === undefined ? undefined : await readPart(bytes, name);
  return part && { name: name!, bytes: part };
}

async function linksOf(bytes: Uint8Array, name: string): Promise<{ id: string; kind: string; name: string }[]> {
  const part = await readPart(bytes, name.replace(/([^/]*)$/, '_rels/$1.rels'));
  if (!part) return [];
  const { documentElement } = new DOMParser().parseFromString(new TextDecoder().decode(part), 'application/xml');
  return Array.from(documentElement.children, (link) => {
    const [id = '', type = '', target = ''] = ['Id', 'Type', 'Target'].map((one) => link.getAttribute(one) ?? '');
    return { id, kind: type.slice(type.lastIndexOf('/') + 1), name: nameOf(target, name) };
  });
}

/** From a link in the part `from`; without the slash that the names in a package don't have. */
function nameOf(target: string, from: string): string {
  const root = 'file:///';
  return URL.canParse(target, root + from) ? new URL(target, root + from).href.slice(root.length) : '';
}
