import { SaxesParser } from 'saxes';

/** An element and its place in the source, so that a part of a file can be replaced without writing the rest anew. */
export interface XmlElement {
  /** The namespace's address. */
  uri: string;
  name: string;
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
    const attributes = Object.fromEntries(Object.values(tag.attributes).map(({ name, value }) => [name, value]));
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
