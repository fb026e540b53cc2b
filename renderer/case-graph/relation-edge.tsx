import { BaseEdge, type Edge, type EdgeProps, getSmoothStepPath, Position } from '@xyflow/react';
import { memo } from 'react';

export type RelationEdgeData = { label: string; isBasis: boolean };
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
        y={isFromAbove ? targetY - 16 : targetY - 5}
        textAnchor={isFromAbove ? 'start' : 'end'}
      >
        {data?.label}
      </text>
    </>
  );
});
