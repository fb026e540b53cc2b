import { readdir } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { findPassage, passageMeantBy } from '../../../common/find-passage.ts';
import { cite } from '../../../common/links.ts';
import type { MatterStore } from '../record/matter-store.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import { replaceCitations } from '../agent/written-citations.ts';
import { isMostlyChinese } from '../documents/result-words.ts';

/** In the language of the answer, which may quote a name in the other one. */
function noSourceIn(text: string): string {
  return isMostlyChinese(text) ? '（无此来源）' : ' (no such source)';
}

/**
 * Writes every citation as the window reads it, `[[<passage id>]]`, and a remark in the place of one that names no
 * passage: its number would look like any other, and the lawyer might rely on it. Passages of the owner's other cases
 * count, since an answer may quote an older one.
 */
export async function checkCitations<Text extends string | undefined>(
  texts: readonly Text[],
  { snapshot, store, files }: Pick<ProjectCaseContext, 'snapshot' | 'store' | 'files'>,
): Promise<readonly (Text | string)[]> {
  const cited = new Set<string>();
  for (const text of texts) replaceCitations(text ?? '', (id) => (cited.add(id), ''));
  if (cited.size === 0) return texts;
  // Passages may have come since the turn began.
  const matter = await store.get(snapshot.id);
  const invented = new Set([...cited].filter((id) => !findPassage(matter, passageMeantBy(matter, id))));
  const kept = invented.size > 0 ? await keptDocuments(store) : new Set();
  for (const id of invented) {
    if (!kept.has(id.slice(0, id.lastIndexOf('-')))) continue;
    const found = await files.resolveHistoricalReference(matter.id, { anchorId: id }).catch(() => undefined);
    if (found) invented.delete(id);
  }
  return texts.map((text) => {
    if (!text) return text;
    const write = (id: string) => (invented.has(id) ? noSourceIn(text) : cite(passageMeantBy(matter, id)));
    // Models set a citation off with a blank.
    return replaceCitations(text, write).replaceAll('  (no such source)', ' (no such source)');
  });
}

/** The ids of all documents of the owner, by their stored copies: to open every case for an invented id takes seconds. */
async function keptDocuments({ root }: MatterStore): Promise<ReadonlySet<string>> {
  const folders = await readdir(root);
  const names = await Promise.all(folders.map((folder) => readdir(join(root, folder, 'originals')).catch(() => [])));
  return new Set(names.flat().map((name) => parse(name).name.toLowerCase()));
}
