/*
 * Shows one relation of the graph in the inspector and offers what can be done with it: look at
 * the pinned revision of its target, edit it, or archive it. The two ends are named out of the
 * panel's combined snapshot, while the commit that editing and archiving start from is taken from
 * the head. Nothing is kept here: closing clears the selected edge in the panel's state.
 */
import type { Ref } from 'react';
import type { CaseGraphRelation } from '../../common/graph-records.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { CloseIcon } from '../ui/icons.tsx';
import { change, runAction } from './changes.ts';
import { type GraphPanel, openEditor, type PanelState, titleIn } from './panel.ts';
import { selectNode } from './select-node.ts';
import { name, relationNames } from './vocabulary.ts';

interface RelationDetailsProps {
  ref: Ref<HTMLElement>;
  panel: GraphPanel;
  state: PanelState;
  relation: CaseGraphRelation;
  isLocked: boolean;
}

export function RelationDetails({ ref, panel, state, relation, isLocked }: RelationDetailsProps) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  const { id, kind, from, to, revision } = relation;
  // Empty when the snapshot doesn't hold the node.
  const titleOf = (nodeId: string) => titleIn(state.snapshot, nodeId, t) ?? '';
  const close = () => panel.set({ selectedEdgeId: undefined });
  // Read when this is drawn, so archiving names the commit that was on screen at the click. It is
  // undefined until there is a head, and then both archiving and editing do nothing.
  const { commit } = state.head ?? {};
  const archive = () =>
    runAction(panel, async () => {
      if (commit === undefined) return;
      await change(panel, [{ op: 'archiveRelation', relationId: id }], l('归档关系', 'Archive relationship'), commit);
      // If `change` rejects, this isn't reached and the details stay open.
      close();
    });
  return (
    <section ref={ref} className="inspector" tabIndex={-1} aria-label={name(relationNames[kind], zh)}>
      <header>
        <h2>{name(relationNames[kind], zh)}</h2>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('关闭关系详情', 'Close relationship details')}
          onClick={close}
        >
          <CloseIcon />
        </button>
      </header>
      <p>
        {titleOf(from)} → {titleOf(to)}
      </p>
      {revision.note && <p className="inspector-text">{revision.note}</p>}
      <div className="inspector-actions">
        {revision.targetRevisionId !== undefined && (
          <button type="button" className="button" onClick={() => selectNode(panel, to, revision.targetRevisionId)}>
            {l('查看锁定的依据版本', 'View pinned evidence revision')}
          </button>
        )}
        <button
          type="button"
          className="button"
          disabled={isLocked}
          onClick={() => {
            // The commit goes along so that the editor stays bound to the state it was opened on,
            // even if the head moves on meanwhile.
            if (commit !== undefined)
              openEditor(panel, { relationEditing: { relation, from, to, expectedCommit: commit } });
          }}
        >
          {l('编辑关系', 'Edit relationship')}
        </button>
        <button type="button" className="button" disabled={isLocked} onClick={() => archive()}>
          {l('归档关系', 'Archive relationship')}
        </button>
      </div>
    </section>
  );
}
