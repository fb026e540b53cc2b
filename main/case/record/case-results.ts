import { randomUUID } from 'node:crypto';
import type { ArtifactRecord, FactKind, Matter } from '../../../common/case.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { now } from '../../../base/now.ts';
import { citedIds } from '../../../common/links.ts';
import { requireText } from './required.ts';
import type { CaseRecords } from './case-records.ts';

/** Facts and results as the lawyer corrects them. */

const factKinds: readonly unknown[] = ['record', 'statement', 'inference', 'confirmed'] satisfies FactKind[];

export async function updateFact(
  store: CaseRecords,
  id: string,
  factId: string,
  text: string,
  kind: FactKind,
): Promise<Matter> {
  if (!factKinds.includes(kind)) throw new Error('无效的事实类型');
  return store.mutate(id, (matter) => {
    const fact = matter.facts.find((fact) => fact.id === factId);
    if (!fact) throw new Error('事实不存在');
    // Who changes the words of a confirmed fact has yet to confirm the new ones.
    const isConfirmedAnew = kind === 'confirmed' && fact.kind === 'confirmed' && text !== fact.text;
    const before = fact.history.findLast((one) => one.kind !== 'confirmed')?.kind ?? 'inference';
    fact.history.push({ text: fact.text, kind: fact.kind, changedAt: now() });
    const words = requireText(text, '事实', 10_000);
    // Nobody sees it beside the text, and the agent would be told both.
    if (fact.date !== undefined && isLeft(fact.date, fact.text, words)) delete fact.date;
    fact.text = words;
    fact.kind = isConfirmedAnew ? before : kind;
    matter.revision++;
  });
}

const months = Array.from({ length: 12 }, (_, month) => new Date(2000, month).toLocaleString('en', { month: 'long' }));

/** Whether a text named a year, month or day of the date that its correction no longer names. */
function isLeft(date: string, before: string, after: string): boolean {
  const numbersIn = (text: string) =>
    new Set(
      text.match(/\d+|[a-z]+/gi)?.map((word) => {
        const month = months.findIndex((name) => name === word || name.slice(0, 3) === word);
        return month < 0 ? Number(word) : month + 1;
      }),
    );
  const [named, stillNamed] = [numbersIn(before), numbersIn(after)];
  return date.split('-').some((part) => named.has(Number(part)) && !stillNamed.has(Number(part)));
}

/** Stores the text as a new version; the one it was made from stays. */
export async function saveArtifact(
  store: CaseRecords,
  id: string,
  artifactId: string,
  body: string,
  reviewed: boolean,
): Promise<Matter> {
  return store.mutate(id, (matter) => {
    const parent = matter.artifacts.find((artifact) => artifact.id === artifactId);
    if (!parent) throw new Error('成果不存在');
    const { reviewedAt: _, ...inherited } = parent;
    const createdAt = now();
    const version: ArtifactRecord = {
      ...inherited,
      id: randomUUID(),
      parentId: parent.id,
      body: requireText(body, '成果正文', 200_000),
      status: 'draft',
      createdAt,
      ...(reviewed && { status: 'reviewed', reviewedAt: createdAt, basedOnRevision: matter.revision }),
    };
    if (citedIds(version.body).some((cited) => !findPassage(matter, cited))) {
      throw new Error('成果包含无效引用，请先修正来源');
    }
    matter.artifacts.push(version);
  });
}

/**
 * The last version of each result: an older one, continued, would become a second paper. One that the lawyer has deleted is
 * there no more, and whoever goes on from it would bring it back.
 */
export function newestResults({ artifacts, files = [] }: Pick<Matter, 'artifacts' | 'files'>): ArtifactRecord[] {
  const newest = new Map(artifacts.map((artifact) => [artifact.fileId ?? artifact.id, artifact]));
  for (const { id, missing } of files) if (missing) newest.delete(id);
  return [...newest.values()];
}

/** The identity that all versions of a result share. */
export function artifactRootIdentity(matter: Matter, artifact: ArtifactRecord): string {
  const visited = new Set<ArtifactRecord>();
  let current = artifact;
  while (!visited.has(current)) {
    visited.add(current);
    const { parentId } = current;
    current = matter.artifacts.find(({ id }) => id === parentId) ?? current;
  }
  return current.fileId ?? current.id;
}
