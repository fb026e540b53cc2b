import { randomUUID } from 'node:crypto';
import type { ArtifactKind, ArtifactRecord, DocumentRecord, FactRecord, Matter } from '../../../../common/case.ts';
import { now } from '../../../../base/now.ts';
import { citedIds, papersIn } from '../../../../common/links.ts';
import { findPassage, passageMeantBy } from '../../../../common/find-passage.ts';
import { isMostlyChinese } from '../../documents/result-words.ts';
import { requireText } from '../../record/required.ts';
import { currentDocuments } from '../current-documents.ts';
import { itemForCase, paperForCase } from '../written-text.ts';

/** What a result is called when the agent gives it no title. */
export const artifactLabels: Readonly<Record<ArtifactKind, string>> = {
  analysis: '案情分析报告',
  timeline: '事实时间线',
  evidence: '证据目录',
  questions: '待补材料清单',
  draft: '文书初稿',
};

const englishLabels: Readonly<Record<ArtifactKind, string>> = {
  analysis: 'Case Analysis',
  timeline: 'Chronology',
  evidence: 'List of Evidence',
  questions: 'Missing Papers',
  draft: 'Draft',
};

export interface FactToRecord extends Pick<FactRecord, 'text' | 'sources'> {
  kind: Exclude<FactRecord['kind'], 'confirmed'>;
  date?: string;
}

export interface ArtifactToRecord extends Pick<ArtifactRecord, 'kind' | 'body'> {
  title?: string;
  parentId?: string;
}

/**
 * Adds facts and results to the draft of a case, and answers the results. Whatever is wrong fails before the draft is
 * saved, so nothing of the call is kept then.
 */
export function recordResults(
  matter: Matter,
  told: readonly FactToRecord[],
  received: readonly ArtifactToRecord[],
  basedOnRevision: number,
): ArtifactRecord[] {
  const meant = (id: string) => passageMeantBy(matter, id);
  const artifacts = received.map((one) => ({ ...one, body: paperForCase(matter, one.body) }));
  const facts = told.map((fact) => {
    const { text, sources } = itemForCase(matter, fact.text);
    return { ...fact, text, sources: fact.sources.length > 0 ? fact.sources.map(meant) : sources };
  });
  for (const fact of facts) checkFact(matter, fact);
  for (const { body, kind } of artifacts) {
    requireText(body, '成果', 200_000);
    if (!Object.hasOwn(artifactLabels, kind)) throw new Error('成果类型无效');
  }
  const bodies = artifacts.map(({ body }) => body).join('\n');
  const invented = citedIds(bodies).filter((id) => !isCitable(matter, id));
  const read = papersIn(bodies).filter((paper) => hasPassages(matter, paper));
  // All at once: with each further call everything is written again.
  const refusals = [
    invented.length > 0 ? [`无效引用 ${invented.join('、')}，请改用工具返回的来源标识`] : [],
    read.length > 0 ? [`${read.join('、')}：此文件已有文字，请用 read_case_file 找到所引的一段，写它的来源标识`] : [],
  ].flat();
  if (refusals.length > 0) throw new Error(refusals.join('\n'));

  // A text that the lawyer has corrected doesn't come back.
  const known = new Set(matter.facts.flatMap(({ text, history }) => [text, ...history.map(({ text }) => text)]));
  for (const { text, kind, date, sources } of facts) {
    if (known.has(text)) continue;
    known.add(text);
    matter.facts.push({ id: randomUUID(), text, kind, ...(date && { date }), sources: [...sources], history: [] });
  }
  const created = artifacts.map((artifact) => artifactRecord(matter, artifact, basedOnRevision));
  matter.artifacts.push(...created);
  return created;
}

function checkFact(matter: Matter, { text, kind, sources }: FactToRecord): void {
  requireText(text, '事实', 10_000);
  if (kind !== 'inference' && sources.length === 0) throw new Error('材料事实必须提供来源');
  if (!sources.every((id) => isCitable(matter, id))) throw new Error('事实引用不属于本案');
  if (kind !== 'inference' && !sources.every((id) => isEvidence(matter, id))) {
    throw new Error('法律资料与模板不能直接作为本案发生事实的证据');
  }
}

function isCitable(matter: Matter, id: string): boolean {
  return findPassage(matter, id)?.document.status === 'ready';
}

/**
 * Named as a whole, a paper that was read would be harder to check than it has to be. Of two with the same name one may be a
 * scan, and what a picture in a Word file shows has no passage. Nor had a scan while the letter was written: its text may have
 * been recognised since.
 */
function hasPassages(matter: Matter, paper: string): boolean {
  const meant = currentDocuments(matter).filter(({ name }) => paper.startsWith(name) || paper.includes(`/${name}`));
  const isScan = ({ anchors }: DocumentRecord) => anchors.some(({ label }) => label.includes('OCR'));
  return (
    meant.length > 0 &&
    meant.every(({ document }) => document.anchors.length > 0 && !document.pictures && !isScan(document))
  );
}

/** Laws, templates and what the agent wrote itself may be cited, but prove nothing that happened. */
function isEvidence(matter: Matter, id: string): boolean {
  const document = findPassage(matter, id)?.document;
  if (!document || (document.category ?? 'evidence') !== 'evidence') return false;
  const { files = [] } = matter;
  const isOf = ({ role, versions }: (typeof files)[number]) =>
    role === 'material' && versions.some(({ documentId }) => documentId === document.id);
  return files.length === 0 || files.some(isOf);
}

function artifactRecord(matter: Matter, artifact: ArtifactToRecord, basedOnRevision: number): ArtifactRecord {
  const { kind, body, title, parentId } = artifact;
  const parent = parentId ? matter.artifacts.find(({ id }) => id === parentId) : undefined;
  if (parentId && !parent) throw new Error('父版本不属于当前案件');
  return {
    id: randomUUID(),
    fileId: parent?.fileId ?? randomUUID(),
    ...(parent && { parentId: parent.id }),
    kind,
    title: title ? requireText(title, '文书标题', 160) : (isMostlyChinese(body) ? artifactLabels : englishLabels)[kind],
    body,
    status: 'draft',
    createdAt: now(),
    basedOnRevision,
  };
}
