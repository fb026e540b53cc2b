/*
 * Builds Word packages in memory from pieces of XML and returns them as base64. The helpers for
 * runs and paragraphs make the markup that is passed as the body, and the package builder zips it
 * with its content types, its relationships and any further parts.
 */
import { TextReader, Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';

const types = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const namespaces =
  `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${types}" ` +
  'xmlns:v="urn:schemas-microsoft-com:vml"';

/** A Word document from its XML. Further parts are linked by their names: `header.xml` is `r:id="header"`. */
export async function wordFile(
  body: string,
  parts: Readonly<Record<string, string | Uint8Array>> = {},
): Promise<string> {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false });
  const add = (name: string, content: string | Uint8Array) =>
    writer.add(name, typeof content === 'string' ? new TextReader(content) : new Uint8ArrayReader(content));
  const relations = (links: readonly string[]) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${links.join('')}</Relationships>`;
  // A target on the web must be declared external, or it would be taken for a part inside the
  // package.
  const link = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="${types}/${type}" Target="${target}"${/^https?:/.test(target) ? ' TargetMode="External"' : ''}/>`;

  await add(
    '[Content_Types].xml',
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">' +
      '<Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>' +
      '<Default Extension="emf" ContentType="image/x-emf"/></Types>',
  );
  await add('_rels/.rels', relations([link('r1', 'officeDocument', 'word/document.xml')]));
  const links = Object.entries(parts).map(([name, content]) => {
    // The name without its ending serves as the id and, for XML, as the relationship's type too:
    // `footer.xml` gives "footer" for both, so a part has to be named after its type.
    const id = name.replace(/\.\w+$/, '');
    // Bytes are a picture inside the package. A text that begins with "http" is the address of a
    // picture outside it: the link leads there, and no part is written below.
    const isPicture = typeof content !== 'string' || content.startsWith('http');
    return link(id, isPicture ? 'image' : id, typeof content === 'string' && isPicture ? content : name);
  });
  await add('word/_rels/document.xml.rels', relations(links));
  await add('word/document.xml', `<w:document ${namespaces}><w:body>${body}</w:body></w:document>`);
  for (const [name, content] of Object.entries(parts)) {
    if (typeof content === 'string' && content.startsWith('http')) continue;
    // The namespaces go into the root's opening tag, so `<w:hdr>` can be passed without them. A
    // text that begins with an XML declaration doesn't match and stays as it is.
    await add(
      `word/${name}`,
      typeof content === 'string' ? content.replace(/^<([\w:]+)/, `<$1 ${namespaces}`) : content,
    );
  }
  return (await writer.close()).toBase64();
}

/**
 * The text isn't escaped, so "&" has to come as an entity. Blanks at either end are kept by
 * `xml:space`.
 */
export const run = (text: string, looks = '') =>
  `<w:r>${looks && `<w:rPr>${looks}</w:rPr>`}<w:t xml:space="preserve">${text}</w:t></w:r>`;
/**
 * Whatever begins with "<" is taken as finished XML; other text becomes a run without looks.
 */
export const paragraph = (...content: string[]) =>
  `<w:p>${content.map((one) => (one.startsWith('<') ? one : run(one))).join('')}</w:p>`;
