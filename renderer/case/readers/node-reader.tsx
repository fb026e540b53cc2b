import type { CaseGraphNode } from '../../../common/graph-records.ts';
import type { NodeResource, OpenNodeOptions } from '../case-resource.ts';

export interface NodeReaderProps {
  matterId: string;
  resource: NodeResource;
  onOpen: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
  onSource: (anchorId: string) => void;
}

export function NodeReader({ resource }: NodeReaderProps) {
  return <p className="empty">{resource.title}</p>;
}
