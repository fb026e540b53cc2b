/*
 * Swaps the ids in a result's body for numbers and appends the passages behind them under a
 * heading. One list of cited ids gives both the numbers and the order of the references, so the
 * two agree.
 */
import type { ArtifactRecord, Matter } from '../../../../common/case.ts';
import { anchorsById, citation, citedIds } from '../case-results.ts';
import { verbatim } from './markdown.ts';
import { resultWords } from './result-words.ts';

/** The text of a result with numbered citations, followed by what they cite. */
export function readableBody(matter: Matter, artifact: Pick<ArtifactRecord, 'title' | 'body'>): string {
  const cited = citedIds(artifact.body);
  if (cited.length === 0) return artifact.body;
  const words = resultWords(artifact);
  const anchors = anchorsById(matter);
  const documents = new Map(matter.documents.map((document) => [document.id, document]));
  const references = cited.map((id, index) => {
    const anchor = anchors.get(id);
    // An unknown passage and an unknown document both end here as undefined, and one dead citation
    // stops the whole export.
    const document = anchor && documents.get(anchor.documentId);
    if (!document) throw new Error('成果引用失效，无法导出');
    const source = words.source(document.name, anchor.label, document.hash.slice(0, 10));
    return `[${index + 1}] ${verbatim(`${source}\n${anchor.text}`)}`;
  });
  // The place in the list counts from 0, the printed number from 1.
  const body = artifact.body.replace(citation, (_, id: string) => `[${cited.indexOf(id) + 1}]`);
  return `${body}\n\n## ${words.sources}\n\n${references.join('\n\n')}`;
}
