/*
 * Refuses a canvas layout whose shape, numbers or selected ids don't fit the given graph, and
 * combines one window's layout with the stored one. The check throws at the first broken rule and
 * returns nothing, so the caller goes on with the object it passed. The merge checks nothing
 * itself.
 */
import type { CaseGraphLayout, CaseGraphState } from '../../../common/graph-records.ts';
import { validateGraphFilters } from '../../../common/case-graph/query-graph.ts';
import { withPositions } from '../../../common/case-graph/with-positions.ts';

/** How a lawyer left the canvas of a case. */

export const emptyLayout: CaseGraphLayout = { positions: {}, collapsed: [], viewport: { x: 0, y: 0, zoom: 1 } };

const maxLength = 500_000;

/** A layout comes from a page, and is stored as it comes. */
export function checkLayout(layout: CaseGraphLayout, graph: CaseGraphState): void {
  const refuse = (isWrong: boolean, message: string) => {
    if (isWrong) throw new Error(message);
  };
  const zoom: unknown = layout?.viewport?.zoom;
  // The order matters: a null layout stops at the first operand, before reading its collapsed list
  // would throw. Number.isFinite doesn't convert, so a zoom of "1" fails just as NaN does.
  const isSound =
    Boolean(layout?.positions) &&
    Array.isArray(layout.collapsed) &&
    Number.isFinite(zoom) &&
    (zoom as number) > 0 &&
    JSON.stringify(layout).length <= maxLength;
  refuse(!isSound, '图布局无效');
  if (layout.filters !== undefined) validateGraphFilters(layout.filters);
  const places = Object.values(layout.positions);
  refuse(!places.every((place) => Number.isFinite(place?.x) && Number.isFinite(place.y)), '节点位置无效');
  const { selectedCaseCommit: commit, selectedReadonly, selectedNodeId, selectedNodeRevisionId } = layout;
  // With currentCommit 5, the values 0 to 5 pass; 6 and 2.5 don't.
  const isCommit = commit === undefined || (Number.isInteger(commit) && commit >= 0 && commit <= graph.currentCommit);
  refuse(!isCommit, '历史布局版本无效');
  refuse(selectedReadonly !== undefined && typeof selectedReadonly !== 'boolean', '历史查看状态无效');
  refuse(Boolean(selectedNodeId) && !graph.nodes.some(({ id }) => id === selectedNodeId), '选中节点不属于当前案件');
  // The revision must belong to the selected node, so one chosen without a node is refused.
  const isOfNode = ({ id, nodeId }: CaseGraphState['nodeRevisions'][number]) =>
    id === selectedNodeRevisionId && nodeId === selectedNodeId;
  refuse(Boolean(selectedNodeRevisionId) && !graph.nodeRevisions.some(isOfNode), '选中节点版本不属于当前案件');
}

/** A window's layout with the places that other windows have given to the cards that it didn't move. */
export function withMoved(stored: CaseGraphLayout, layout: CaseGraphLayout, moved: readonly string[]): CaseGraphLayout {
  const places = moved.flatMap((id) => {
    const place = layout.positions[id];
    return place ? [[id, place] as const] : [];
  });
  // Positions start from the stored ones: if only card a was moved, this window's older place for
  // card b isn't passed on.
  return withPositions({ ...layout, positions: stored.positions }, Object.fromEntries(places));
}
