/*
 * Takes documents into the record and keeps what reading them has yielded. Importing and retrying
 * go the same way: a first change of the case marks the document as `processing`, the parser then
 * runs outside of any change, and a second change writes its outcome. The status is what keeps two
 * calls from reading one document at once, so it must be set inside `mutate`, before the parser
 * starts.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { DocumentRecord, MaterialCategory, Matter } from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { flushFile } from '../../../base/replace-file.ts';
import { exists, hash, maxFileBytes } from './file-identity.ts';
import { formatOf } from '../../../common/file-formats.ts';
import { formatOfFile } from '../documents/format-of-file.ts';
import type { CaseRecords, DocumentParser, ReportMatter } from './case-records.ts';
import type { ParseResult } from '../documents/parse-document.ts';

/** Documents of the record itself: those without a file of the case folder, and what is known of every document. */

export async function importFile(
  store: CaseRecords,
  id: string,
  sourcePath: string,
  parser: DocumentParser,
  progress?: ReportMatter,
): Promise<Matter> {
  const stats = await stat(sourcePath);
  // The size is checked before reading, so that a huge file never gets into memory, and again on
  // the bytes, as the file may have grown in between.
  if (!stats.isFile() || stats.size > maxFileBytes) throw new Error('每份材料须为不超过 50 MB 的文件');
  const bytes = await readFile(sourcePath);
  if (bytes.length > maxFileBytes) throw new Error('材料超过 50 MB，请拆分后导入');
  const digest = await hash(bytes);

  let reserved: DocumentRecord | undefined;
  const matter = await store.mutate(id, (matter) => {
    // The content decides, not the name: the same bytes under a second name give no second
    // document, and the first name and source path stay.
    const known = matter.documents.find((document) => document.hash === digest);
    if (known?.status === 'ready' || known?.status === 'processing') return;
    // A document that failed earlier is taken up again under its old id, so what refers to it
    // still holds.
    reserved = known ?? {
      id: randomUUID(),
      name: basename(sourcePath),
      sourcePath,
      hash: digest,
      format: formatOf(sourcePath),
      status: 'processing',
      importedAt: now(),
      anchors: [],
    };
    if (!known) matter.documents.push(reserved);
    startProcessing(reserved);
    matter.revision++;
  });
  // Nothing was reserved, as the document is ready or another call is reading it; there is no
  // progress to report.
  if (!reserved) return matter;
  progress?.(matter);
  const document = reserved;
  // The copy is made inside the callback so that a full disk, too, ends as a failed document.
  // Thrown outside, the error would leave it at `processing`, which both import and retry take for
  // work under way.
  return finishParsing(store, id, document.id, async () => {
    const path = store.originalPath(id, document);
    await mkdir(dirname(path), { recursive: true });
    // Writes the bytes that were hashed instead of copying the source again, which may have
    // changed since. They are flushed before the record can call the document ready.
    await writeFile(path, bytes, { flush: true });
    return parser(path, document.id);
  });
}

/** Reads a document again from the stored copy, never from where it came. */
export async function retryDocument(
  store: CaseRecords,
  id: string,
  documentId: string,
  parser: DocumentParser,
  progress?: ReportMatter,
): Promise<Matter> {
  // Looks at the disk before the change begins, so that the case isn't held up by it.
  const format = await formatNow(store, id, documentId);
  let reserved: DocumentRecord | undefined;
  const matter = await store.mutate(id, (matter) => {
    const document = findDocument(matter, documentId);
    if (document.status === 'processing') throw new Error('材料仍在处理中，请稍候');
    if (document.status === 'ready') return;
    startProcessing(document);
    document.format = format;
    reserved = document;
  });
  if (!reserved) return matter;
  progress?.(matter);
  // Must come after the new format is set, as the path depends on it.
  const path = store.originalPath(id, reserved);
  return finishParsing(store, id, documentId, () => parser(path, documentId));
}

/**
 * The format of a stored document, which may have had a name without an ending when it came, or one that it has lost since.
 * Its copy is kept under a name with the format.
 */
async function formatNow(store: CaseRecords, id: string, documentId: string): Promise<string> {
  const matter = await store.get(id);
  const document = findDocument(matter, documentId);
  // The name in the case folder goes before the one from the import, as the file may have been
  // renamed there.
  const file = matter.files?.find(({ versions }) => versions.some((version) => version.documentId === documentId));
  const path = store.originalPath(id, document);
  // Of a copy that is lost the reader tells.
  if (!(await exists(path))) return document.format;
  const format = await formatOfFile(path, file?.name ?? document.name);
  if (format === document.format) return format;
  const named = store.originalPath(id, { id: documentId, format });
  // Copies and doesn't move: until the record has the new format it still points to the old path,
  // and it would point to nothing if the change failed.
  await copyFile(path, named);
  await flushFile(named);
  return format;
}

/** Reading may take long, so other changes of the case go on meanwhile. */
export async function finishParsing(
  store: CaseRecords,
  id: string,
  documentId: string,
  parse: () => Promise<ParseResult>,
): Promise<Matter> {
  const outcome = await parseOutcome(parse);
  // The document is looked up afresh, since the case may have changed during the reading; if it is
  // gone, this fails.
  return store.mutate(id, (matter) => {
    applyOutcome(findDocument(matter, documentId), outcome);
    matter.revision++;
  });
}

export type ParseOutcome = Pick<DocumentRecord, 'status' | 'anchors' | 'error' | 'pictures'>;

/** A document that can't be read is an outcome too. */
export async function parseOutcome(parse: () => Promise<ParseResult>): Promise<ParseOutcome> {
  try {
    // Without `await` a rejected promise would leave the function past the catch.
    return await parse();
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return { status: 'failed', anchors: [], error: message || '解析失败' };
  }
}

export function applyOutcome(document: DocumentRecord, { status, anchors, error, pictures }: ParseOutcome): void {
  document.status = status;
  document.anchors = anchors;
  // Keys without a value are deleted, so a retry that succeeds leaves neither the old error nor
  // old pictures behind.
  if (error === undefined) delete document.error;
  else document.error = error;
  if (pictures === undefined) delete document.pictures;
  else document.pictures = pictures;
}

export async function categorizeDocument(
  store: CaseRecords,
  id: string,
  documentId: string,
  category: MaterialCategory,
): Promise<Matter> {
  if (!isMaterialCategory(category)) throw new Error('材料用途无效');
  return store.mutate(id, (matter) => {
    const document = findDocument(matter, documentId);
    // A document without a category counts as evidence: choosing `evidence` for it changes
    // nothing, while `reference` is stored and raises the revision by one.
    if ((document.category ?? 'evidence') === category) return;
    document.category = category;
    matter.revision++;
  });
}

export function isMaterialCategory(value: unknown): value is MaterialCategory {
  return value === 'evidence' || value === 'reference' || value === 'template';
}

/**
 * Clears only the error; passages and pictures of an earlier reading stay until the outcome
 * replaces them.
 */
function startProcessing(document: DocumentRecord): void {
  document.status = 'processing';
  delete document.error;
}

/**
 * Answers the object inside the case, not a copy, so changes made to it within `mutate` are
 * changes of the case.
 */
function findDocument(matter: Matter, documentId: string): DocumentRecord {
  const document = matter.documents.find(({ id }) => id === documentId);
  if (!document) throw new Error('材料不存在');
  return document;
}
