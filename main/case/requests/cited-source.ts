/*
 * Turns an anchor id into the document and passage it cites, with a picture where the format
 * allows one. The anchor is looked up in the stored matter, so an id that is not found there is
 * refused before a file is read. The picture is a rendered PDF page or the image itself as a data
 * URL.
 */
import { readFile } from 'node:fs/promises';
import type { DocumentRecord, SourcePreview } from '../../../common/case.ts';
import { renderPdfPage } from '../documents/parse-document.ts';
import { findPassage } from '../../../common/find-passage.ts';
import type { OwnerCaseContext } from '../owners/owner-context.ts';

/** The passage that a citation stands for, in the version it was read from, with a picture of it where there is one. */
export async function citedSource({ store }: OwnerCaseContext, id: string, anchorId: string): Promise<SourcePreview> {
  const passage = findPassage(await store.get(id), String(anchorId));
  if (!passage) throw new Error('来源不属于当前案件');
  const { document, anchor } = passage;
  const preview = await pictureOf(store.originalPath(id, document), document, anchor.page);
  return { document, anchor, ...(preview !== undefined && { preview }) };
}

async function pictureOf(path: string, { format }: DocumentRecord, page?: number): Promise<string | undefined> {
  // A PDF passage without a page gets no picture, rather than one of a page it may not be on.
  if (format === 'pdf') return page === undefined ? undefined : renderPdfPage(path, page);
  const mimeType = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg' }[format];
  if (!mimeType) return undefined;
  return `data:${mimeType};base64,${(await readFile(path)).toString('base64')}`;
}
