import { BaseEdge, type Edge, type EdgeProps, getSmoothStepPath, Position } from '@xyflow/react';
import { memo } from 'react';
import { cardWidth } from './first-positions.ts';

export type RelationEdgeData = {
  label: string;
  isBasis: boolean;
  /** Which line its name stands on, from the lowest: relations of several kinds may arrive at one card. */
  row: number;
};
export type RelationLine = Edge<RelationEdgeData, 'relation'>;

/**
 * A relation on the canvas. Its name stands where the line is alone: lines part before the cards they lead to, and those
 * that go back meet before theirs.
 */
export const RelationEdge = memo(function RelationEdge(props: EdgeProps<RelationLine>) {
  const { sourceX, sourceY, sourcePosition, targetX, targetY, targetPosition, markerEnd, data } = props;
  const isFromAbove = targetPosition === Position.Top;
  const isBack = !isFromAbove && targetX + cardWidth < sourceX - cardWidth;
  const [path] = getSmoothStepPath({
    ...(isBack ? straightBack(props) : { sourceX, sourceY, sourcePosition, targetX, targetY, targetPosition }),
    borderRadius: 6,
  });
  const above = 14 * (data?.row ?? 0);
  const [x, y] = isFromAbove
    ? [targetX + 6, targetY - 16]
    : isBack
      ? [sourceX - cardWidth - 6, sourceY + belowMiddle - 5]
      : [targetX - 14, targetY - 5];
  return (
    <>
      <BaseEdge
        path={path}
        className={data?.isBasis ? 'edge is-basis' : 'edge'}
        {...(markerEnd !== undefined && { markerEnd })}
      />
      <text className="edge-label" x={x} y={isBack ? y : y - above} textAnchor={isFromAbove ? 'start' : 'end'}>
        {data?.label}
      </text>
    </>
  );
});

/** Where lines that go back leave and arrive: the others have the middle. */
const belowMiddle = 20;
/** How far from the card it leads to such a line turns, so that it doesn't run on top of the others. */
const turn = 14;

/** From the front of its card to the end of one that stands before it, not around both. */
function straightBack({ sourceX, sourceY, targetX, targetY }: EdgeProps<RelationLine>) {
  const arrivesAt = targetX + cardWidth;
  return {
    sourceX: sourceX - cardWidth,
    sourceY: sourceY + belowMiddle,
    sourcePosition: Position.Left,
    targetX: arrivesAt,
    targetY: targetY + belowMiddle,
    targetPosition: Position.Right,
    centerX: arrivesAt + turn,
    offset: turn,
  };
}
