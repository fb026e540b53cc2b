import { posix } from 'node:path';
import {
  configure,
  type Entry,
  type FileEntry,
  TextReader,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter,
} from '@zip.js/zip.js';
import { parseBody } from './docx-text.ts';
import { descendants, type XmlElement } from './xml.ts';

configure({ useWebWorkers: false });

/** Who made the documents that this program writes, as they say it themselves. */
export const writtenBy = 'Corvelane';

/** The text of the longest documents takes a few megabytes; a small file that unpacks to more than this is a trap. */
const maxBodyBytes = 64 * 1024 * 1024;

/** The part of a DOCX file that holds its text. */
export async function readDocxBody(bytes: Uint8Array): Promise<string> {
  return withEntries(bytes, async (entries) => readText(await findBody(entries)));
}

/**
 * When a document of this program was begun, with its title: office programs keep both however often it is changed, renamed
 * and saved, some the time to the minute only. Of others it says nothing: all letters of a firm may have been made from one,
 * and what the other side sends back from the lawyer's own.
 */
export async function readDocxBeginning(bytes: Uint8Array): Promise<string | undefined> {
  return withEntries(bytes, async (entries) => {
    const properties = find(entries, 'docProps/core.xml');
    const xml = properties ? await readText(properties) : '';
    const valueOf = (name: string) => new RegExp(`<${name}(?: [^>]*)?>([^<]*)<`).exec(xml)?.[1];
    const created = valueOf('dcterms:created')?.slice(0, 'yyyy-mm-ddThh:mm'.length);
    return created && valueOf('dc:creator') === writtenBy ? `${created} ${valueOf('dc:title')}` : undefined;
  });
}

/** The text of a document and what belongs to it. */
export interface DocxParts {
  body: string;
  /** A part by its kind, for example `styles`. */
  related(kind: string): Promise<string | undefined>;
  /** A part by the mark under which the text names it. */
  linked(id: string): Promise<{ name: string; bytes: Uint8Array } | undefined>;
}

export async function readDocxParts<Result>(
  bytes: Uint8Array,
  read: (parts: DocxParts) => Promise<Result>,
): Promise<Result> {
  return withEntries(bytes, async (entries) => {
    const body = await findBody(entries);
    const folder = posix.dirname(nameOf(body));
    const relations = find(entries, posix.join(folder, '_rels', `${posix.basename(nameOf(body))}.rels`));
    const links = relations ? [...descendants(parseBody(await readText(relations)))] : [];
    const partOf = (link: XmlElement | undefined) => {
      const target = link?.attributes['Target'];
      if (target === undefined || link?.attributes['TargetMode'] === 'External') return undefined;
      return find(entries, target.startsWith('/') ? target.slice(1) : posix.join(folder, target));
    };
    return read({
      body: await readText(body),
      async related(kind) {
        const part = partOf(links.find(({ attributes }) => attributes['Type']?.endsWith(`/${kind}`)));
        return part && readText(part);
      },
      async linked(id) {
        const part = partOf(links.find(({ attributes }) => attributes['Id'] === id));
        return part && { name: part.filename, bytes: await readBytes(part) };
      },
    });
  });
}

/** The same file with another text; every other part keeps its bytes. */
export async function replaceDocxBody(bytes: Uint8Array, edit: (xml: string) => string): Promise<Uint8Array> {
  return withEntries(bytes, async (entries) => {
    const body = await findBody(entries);
    const xml = edit(await readText(body));
    const writer = new ZipWriter(new Uint8ArrayWriter());
    for (const entry of entries) {
      const { filename, lastModDate, uncompressedSize, compressionMethod, signature } = entry;
      if (entry.directory) {
        await writer.add(filename, undefined, { directory: true, lastModDate });
      } else if (entry === body) {
        await writer.add(filename, new TextReader(xml), { lastModDate, dataDescriptor: false });
      } else {
        const packed = new Uint8ArrayReader(await entry.getData(new Uint8ArrayWriter(), { passThrough: true }));
        const asItWas = { uncompressedSize, compressionMethod, lastModDate, signature: signature! };
        await writer.add(filename, packed, { passThrough: true, ...asItWas });
      }
    }
    return writer.close();
  });
}

function find(entries: readonly Entry[], name: string): FileEntry | undefined {
  return entries.find((entry): entry is FileEntry => !entry.directory && nameOf(entry) === name);
}

/** Some programs that fill in forms write the names of the parts as Windows writes paths. */
function nameOf({ filename }: Entry): string {
  return filename.replaceAll('\\', '/');
}

async function findBody(entries: readonly Entry[]): Promise<FileEntry> {
  const usual = find(entries, 'word/document.xml');
  if (usual) return usual;
  // Documents that several people wrote at once in a browser come with another name for it, which the package tells.
  const relations = find(entries, '_rels/.rels');
  const elements = relations ? [...descendants(parseBody(await readText(relations)))] : [];
  const main = elements.find(({ attributes }) => attributes['Type']?.endsWith('/officeDocument'));
  const target = main?.attributes['Target']?.replace(/^\//, '');
  const body = target ? find(entries, target) : undefined;
  if (!body) throw new Error('DOCX 正文不存在');
  return body;
}

async function readText(entry: FileEntry): Promise<string> {
  return new TextDecoder().decode(await readBytes(entry));
}

async function readBytes(entry: FileEntry): Promise<Uint8Array> {
  if (entry.uncompressedSize > maxBodyBytes) throw new Error('DOCX 正文过大，请拆分后导入。');
  return entry.getData(new Uint8ArrayWriter(), { checkSignature: true }).catch(refuseDamaged);
}

async function withEntries<Result>(
  bytes: Uint8Array,
  work: (entries: readonly Entry[]) => Promise<Result>,
): Promise<Result> {
  const isOldOrLocked = bytes[0] === 0xd0 && bytes[1] === 0xcf && bytes[2] === 0x11 && bytes[3] === 0xe0;
  if (isOldOrLocked) throw new Error('文件设有密码或为旧版 DOC 格式，请在 Word/WPS 中另存为不加密的 DOCX。');
  const reader = new ZipReader(new Uint8ArrayReader(bytes));
  try {
    return await work(await reader.getEntries().catch(refuseDamaged));
  } finally {
    await reader.close();
  }
}

function refuseDamaged(cause: unknown): never {
  throw new Error('DOCX 文件已损坏或不完整，请用 Word/WPS 打开并另存后重试。', { cause });
}
