import { isForOthers, type ArtifactRecord, type Matter } from '../../../common/case.ts';
import { withoutCitations } from '../../../common/cited-sentences.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { citation, citedIds, replacePapers } from '../../../common/links.ts';
import { rowOf, rowText } from '../../../common/table-rows.ts';
import { verbatim } from './read-paper.ts';
import { resultWords, shownPlace } from './result-words.ts';

/** The text of a result as people read it. In a workpaper its citations are numbered, and what they cite follows. */
export function readableBody(matter: Matter, artifact: Pick<ArtifactRecord, 'kind' | 'title' | 'body'>): string {
  if (isForOthers(artifact)) return withoutCitations(artifact.body);
  const words = resultWords(artifact);
  const cited = citedIds(artifact.body);
  const body = replacePapers(artifact.body, words.paper)
    // Models set a source off with a blank, and so do the words of an English paper.
    .replace(/(?<=\S) {2}(?=\()/g, ' ')
    .replace(citation, (_, id: string) => `[${cited.indexOf(id) + 1}]`);
  if (cited.length === 0) return body;
  const references = cited.map((id, index) => {
    const passage = findPassage(matter, id);
    if (!passage) throw new Error('成果引用失效，无法导出');
    const { document, anchor, name } = passage;
    // Of a table the whole row: a sum says nothing without what it is paid for.
    const row = anchor.cell ? rowOf(document.anchors, anchor.ordinal - 1) : [anchor];
    const place = shownPlace(anchor) + (row.some(({ redline }) => redline) ? words.proposed : '');
    const source = words.source(name, place, document.hash.slice(0, 10));
    return `[${index + 1}] ${verbatim(`${source}\n${rowText(row)}`)}`;
  });
  return `${body}\n\n## ${words.sources}\n\n${references.join('\n\n')}`;
}
