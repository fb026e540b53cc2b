import { SaxesParser } from 'saxes';

/** An element and its place in the source, so that a part of a file can be replaced without writing the rest anew. */
export interface XmlElement {
  /** The namespace's address. */
  uri: string;
  name: string;
  /** By their names, of office documents' own with the prefix that Word gives them: some programs write `ns0:val`. */
  attributes: Readonly<Record<string, string>>;
  children: (XmlElement | string)[];
  /** Behind the opening tag. */
  tagEnd: number;
  /** Behind the closing tag. */
  end: number;
}

/** Where its opening tag begins. */
export function startOf(source: string, element: XmlElement): number {
  return source.lastIndexOf('<', element.tagEnd - 1);
}

/** The namespaces of office documents, in the form everyone writes and in the strict one. */
const usualPrefixes = new Map(
  Object.entries({
    'wordprocessingml main': 'w',
    'officeDocument relationships': 'r',
    'officeDocument math': 'm',
  }).flatMap(([names, prefix]) => [
    [`http://schemas.openxmlformats.org/${names.replace(' ', '/2006/')}`, prefix],
    [`http://purl.oclc.org/ooxml/${names.replace(' ', '/')}`, prefix],
  ]),
);

/** Nested tags cost the square of their depth, and no document of people's making comes near this. */
const maxDepth = 1000;

/** Fails on anything that isn't well-formed and on every entity of the file's own: nothing is expanded or fetched. */
export function parseXml(source: string): XmlElement {
  const parser = new SaxesParser({ xmlns: true, position: true });
  const document: XmlElement = { uri: '', name: '', attributes: {}, children: [], tagEnd: 0, end: source.length };
  const open = [document];
  const inside = () => open.at(-1)!;
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', (tag) => {
    if (open.length > maxDepth) throw new Error('Elements are nested too deeply.');
    const attributes = Object.fromEntries(
      Object.values(tag.attributes).map(({ name, local, uri, value }) => {
        const prefix = usualPrefixes.get(uri);
        return [prefix === undefined ? name : `${prefix}:${local}`, value];
      }),
    );
    const element = { uri: tag.uri, name: tag.local, attributes, children: [], tagEnd: parser.position, end: 0 };
    inside().children.push(element);
    open.push(element);
  });
  parser.on('closetag', () => {
    inside().end = parser.position;
    open.pop();
  });
  const addText = (text: string) => {
    // Most programs end the line behind the XML declaration. Nothing beside the root element is part of the text.
    if (open.length > 1) inside().children.push(text);
  };
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.write(source).close();
  return document;
}

export function* descendants(element: XmlElement): Generator<XmlElement> {
  for (const child of element.children) {
    if (typeof child === 'string') continue;
    yield child;
    yield* descendants(child);
  }
}
