import { BaseEdge, type Edge, type EdgeProps, getSmoothStepPath, Position } from '@xyflow/react';
import { memo } from 'react';

export type RelationEdgeData = {
  label: string;
  isBasis: boolean;
  /** Which line its name stands on, from the lowest: relations of several kinds may arrive at one card. */
  row: number;
};
export type RelationLine = Edge<RelationEdgeData, 'relation'>;

/** A relation on the canvas. Its name stands where it arrives: lines that leave one card together part before that. */
export const RelationEdge = memo(function RelationEdge(props: EdgeProps<RelationLine>) {
  const { sourceX, sourceY, sourcePosition, targetX, targetY, targetPosition, markerEnd, data } = props;
  const [path] = getSmoothStepPath({
    sourceX,
    sourceY,
    sourcePosition,
    targetX,
    targetY,
    targetPosition,
    borderRadius: 6,
  });
  const above = 14 * (data?.row ?? 0);
  const isFromAbove = targetPosition === Position.Top;
  return (
    <>
      <BaseEdge
        path={path}
        className={data?.isBasis ? 'edge is-basis' : 'edge'}
        {...(markerEnd !== undefined && { markerEnd })}
      />
      <text
        className="edge-label"
        x={isFromAbove ? targetX + 6 : targetX - 14}
        y={isFromAbove ? targetY - 16 - above : targetY - 5 - above}
        textAnchor={isFromAbove ? 'start' : 'end'}
      >
        {data?.label}
      </text>
    </>
  );
});
