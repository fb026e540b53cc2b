/*
 * Rewrites the texts in an agent's graph changes into the form that the case keeps, and turns the
 * sources cited in them into `cites` relations. One set of joined pairs is carried through the
 * whole call, so that no pair is joined a second time by a citation. Nothing is saved here, and an
 * unknown source throws before the caller gets any change.
 */
import type { Matter } from '../../../../common/case.ts';
import { findPassage } from '../../../../common/find-passage.ts';
import type { CaseGraphChange, GraphNodeKind, NodeData } from '../../../../common/graph-records.ts';
import { stableId } from '../../graph/from-record/stable-id.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import { itemForCase, paperForCase } from '../written-text.ts';

/**
 * What an agent changes in the graph, as the case keeps it. Only the text of a result holds citations: all others are shown
 * as they stand, and the passages that they cite are joined to their node. `callName` tells one call from all others.
 */
export async function changesForCase(
  graph: CaseGraphOperations,
  matter: Matter,
  changes: readonly CaseGraphChange[],
  callName: string,
): Promise<CaseGraphChange[]> {
  // Collected before the loop, so that a relation counts even if it stands behind its node in the
  // list. Its kind doesn't matter.
  const joined = new Set(changes.flatMap((change) => (change.op === 'createRelation' ? [pairOf(change)] : [])));
  const written: CaseGraphChange[] = [];
  const citations: CaseGraphChange[] = [];
  const cite = (from: string, sources: readonly string[]) => {
    for (const to of sources) {
      const pair = pairOf({ from, to });
      if (joined.has(pair)) continue;
      joined.add(pair);
      citations.push({ op: 'createRelation', kind: 'cites', from, to });
    }
  };
  for (const [index, change] of changes.entries()) {
    if (change.op === 'createNode') {
      const { data, sources } = dataForCase(matter, change.kind, change.data);
      // The place in the list keeps the nodes of one call apart, as in `call:0` and `call:2`. The
      // id is needed now, since the citations start from it.
      const id = change.id || stableId(matter.id, `${callName}:${index}`);
      written.push({ ...change, id, data });
      cite(id, sources);
    } else if (change.op === 'updateNode') {
      const { nodeId } = change;
      // One that isn't there is refused with the whole change.
      const around = await graph.snapshot(matter.id, undefined, nodeId).catch(() => undefined);
      for (const relation of around?.relations ?? []) if (!relation.revision.archived) joined.add(pairOf(relation));
      // An update doesn't say what kind its node is, so the graph is asked; if that failed, the
      // body is treated as plain text.
      const { data, sources } = dataForCase(matter, around?.nodes.find(({ id }) => id === nodeId)?.kind, change.data);
      written.push({ ...change, data });
      cite(nodeId, sources);
    } else written.push(change);
  }
  // Relations come last, behind the nodes that they start from.
  return [...written, ...citations];
}

const pairOf = ({ from, to }: { from: string; to: string }) => `${from} ${to}`;

const plainTexts = ['title', 'body', 'notes'] as const;

function dataForCase<Data extends Partial<NodeData>>(
  matter: Matter,
  kind: GraphNodeKind | undefined,
  given: Data,
): { data: Data; sources: readonly string[] } {
  const data = { ...given };
  const sources: string[] = [];
  for (const name of plainTexts) {
    const text = given[name];
    // An empty text stays in the copy as given, so an update can still clear a field.
    if (!text) continue;
    if (name === 'body' && kind === 'artifact') {
      Object.assign(data, { body: paperForCase(matter, text) });
      continue;
    }
    const item = itemForCase(matter, text);
    Object.assign(data, { [name]: item.text });
    sources.push(...item.sources);
  }
  // Looked at after all fields, so that one error names every wrong id at once.
  const invented = sources.filter((id) => !findPassage(matter, id));
  if (invented.length > 0) throw new Error(`无效引用 ${invented.join('、')}，请改用工具返回的来源标识`);
  return { data, sources };
}
