import type { Matter, OpenFileRef } from '../../common/case.ts';
import type { CaseGraphNode } from '../../common/graph-records.ts';
import type { OpenNodeOptions } from '../case/case-resource.ts';
import { useLabels } from '../ui/i18n.tsx';

export interface CaseGraphProps {
  /** The graph is seen; it stays mounted while it isn't. */
  active: boolean;
  matter: Matter;
  onOpenFile: (ref: OpenFileRef) => void;
  onSource: (anchorId: string) => void;
  onPrompt: (text: string) => void;
  onPreviewNode: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
}

/** So far the place where the graph of a case will be drawn. */
export function CaseGraph(_props: CaseGraphProps) {
  const { l } = useLabels();
  return (
    <p className="empty is-centred">{l('案件的办理图将显示在这里。', 'The graph of the case will be shown here.')}</p>
  );
}
