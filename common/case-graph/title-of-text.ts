import type { GraphNodeKind, NodeData } from '../graph-records.ts';

/**
 * Facts and questions of the record have no title of their own. By UTF-16 units, which may split a pair: older graphs are
 * compared with it.
 */
export const titleOf = (text: string) => text.slice(0, 160);

/** A title that is only the beginning of the text follows it; one that somebody has given stays. */
export function followText(kind: GraphNodeKind, old: NodeData, given: Partial<NodeData>): Partial<NodeData> {
  const { title, body } = { ...old, ...given };
  const isBeginning = (kind === 'fact' || kind === 'issue') && old.body && titleOf(old.body) === old.title;
  return isBeginning && body?.trim() && isSame(title, old.title) ? { title: titleOf(body) } : {};
}

/** A field of one line takes the line breaks out. */
const isSame = (one: string, other: string) => one.replaceAll(/\s+/g, '') === other.replaceAll(/\s+/g, '');
