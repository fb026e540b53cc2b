/*
 * Feeds the details of the selected node from the panel's state and turns what is pressed there
 * into changes, selections and open editors. Confirming, archiving and other changes to the node
 * share one path through `runAction`, while folding and expanding touch only the layout. A pinned
 * revision is drawn with its own context and trace and is read-only, and a button below it leads
 * back to the current node.
 */
import type { Ref } from 'react';
import type { CaseGraphNode, Grant } from '../../common/graph-records.ts';
import { useLabels } from '../ui/i18n.tsx';
import { delegatePrompt, grantHere } from './agent-actions.ts';
import type { CaseGraphProps } from './case-graph.tsx';
import { changeNode, runAction } from './changes.ts';
import { saveLayout, showLayout, toggleCollapsed, toggled } from './layout.ts';
import { NodeDetails, type NodeDetailsProps } from './node-details.tsx';
import { type GraphPanel, isReadonly, openEditor, type PanelState } from './panel.ts';
import { selectForMessage, selectNode } from './select-node.ts';

interface SelectedNodeProps {
  ref: Ref<HTMLElement>;
  panel: GraphPanel;
  state: PanelState;
  node: CaseGraphNode | undefined;
  grants: readonly Grant[];
  isBusy: boolean;
  host: Pick<CaseGraphProps, 'onOpenFile' | 'onSource' | 'onPrompt'>;
}

/** Connects the details of the selected node with what can be done to the case. */
export function SelectedNode({ ref, panel, state, node, grants, isBusy, host }: SelectedNodeProps) {
  const { l } = useLabels();
  const { head, layout, pinnedNode, pinnedContext, pinnedTrace } = state;
  // A cited revision is drawn among its neighbours at its own commit. `selectNode` clears
  // `pinnedContext`, so the next selection falls back to the current snapshot.
  const snapshot = pinnedContext ?? state.snapshot;
  // `selectNode` clears the pinned context as it sets this flag. Going on here would draw the node
  // against the current snapshot until the cited one has arrived.
  if (state.pinnedLoading) {
    return (
      <p className="empty" role="status">
        {l('加载引用所用的准确版本…', 'Loading the exact cited revision…')}
      </p>
    );
  }
  if (!node || !snapshot) return null;
  const { id, kind, revision } = node;
  const changeThis: NodeDetailsProps['onChange'] = (changes, reason) =>
    runAction(panel, async () => {
      await changeNode(panel, node, changes, reason);
    });
  const { expandedEvidenceNodeIds = [] } = layout;
  const toggleEvidence = () => {
    panel.set({ initialFit: true });
    // The layout is read from the panel again and not from this render, so that changes made since
    // to its other fields are kept.
    const changed = { ...panel.now().layout, expandedEvidenceNodeIds: toggled(expandedEvidenceNodeIds, id) };
    (isReadonly(state) ? showLayout : saveLayout)(panel, changed);
  };
  const open = () => {
    // The anchor goes first: a node with both an anchor and a file opens at its source, and one
    // with neither opens nothing.
    const { anchorId, file } = revision.data;
    if (anchorId !== undefined) host.onSource(anchorId);
    else if (file) host.onOpenFile(file);
  };
  // Whoever works by keyboard goes on where they came from.
  const close = () => {
    selectNode(panel);
    // `id` belongs to this render, so it still names the card after the selection is gone. It is
    // escaped because it stands inside a quoted selector. If the card isn't drawn, the focus stays
    // where it is.
    document
      .querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(id)}"]`)
      ?.focus({ preventScroll: true });
  };
  return (
    <>
      <NodeDetails
        key={id}
        ref={ref}
        node={node}
        snapshot={snapshot}
        exactTrace={pinnedTrace}
        readonly={isReadonly(state) || pinnedNode !== undefined}
        busy={isBusy}
        grants={grants}
        collapsed={layout.collapsed.includes(id)}
        expanded={expandedEvidenceNodeIds.includes(id)}
        onSelect={(nodeId, revisionId) => selectNode(panel, nodeId, revisionId)}
        onOpen={open}
        onSource={host.onSource}
        onClose={close}
        onEdit={() => openEditor(panel, { nodeEditing: { node, kind } })}
        onConfirm={() => changeThis([{ op: 'confirmNode', nodeId: id }], l('律师复核节点', 'Lawyer reviewed node'))}
        onArchive={() => changeThis([{ op: 'archiveNode', nodeId: id }], l('归档节点', 'Archive node'))}
        onChange={changeThis}
        onGrant={(scope) => grantHere(panel, scope)}
        onPrompt={() => {
          // Comes before the prompt, so that the selection already belongs to the open
          // conversation when the page receives the text.
          selectForMessage(panel);
          host.onPrompt(delegatePrompt(panel, node));
        }}
        onExpand={toggleEvidence}
        onCollapse={() => toggleCollapsed(panel, id)}
        onRelation={() => {
          // The relation is tied to the commit that is the head when the editor opens. Without a
          // head there is no commit to expect, and nothing opens.
          if (head) openEditor(panel, { relationEditing: { from: id, to: '', expectedCommit: head.commit } });
        }}
      />
      {pinnedNode && (
        <button type="button" className="button is-quiet pinned-way-back" onClick={() => selectNode(panel, id)}>
          {l('当前显示引用所用版本，查看当前节点', 'Viewing the cited revision. Show current node')}
        </button>
      )}
    </>
  );
}
