/*
 * A form for one relation, which turns its fields into a single change and hands that to `onSave`;
 * it stores nothing itself. Without a relation in `editing` it creates one, and the kind and both
 * ends can be chosen. With one, those three are locked, and only the note and the pinned revision
 * can change. Kind and target are held in state because the pin and its hints depend on them while
 * the form is open; the start, the note and the update box are read from the form on submit.
 */
import { type FormEvent, useState } from 'react';
import {
  type CaseGraphChange,
  type CaseGraphSnapshot,
  type GraphRelationKind,
  graphRelationKinds,
} from '../../common/graph-records.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useLabels } from '../ui/i18n.tsx';
import { DialogError } from './dialog-error.tsx';
import { NodeOptions } from './node-options.tsx';
import { nodeIn, type RelationEditing } from './panel.ts';
import { basisKinds, name, relationNames } from './vocabulary.ts';

interface RelationEditorProps {
  editing: RelationEditing;
  snapshot: CaseGraphSnapshot;
  busy: boolean;
  error: string;
  onClose: () => void;
  onSave: (changes: readonly CaseGraphChange[]) => void;
}

/** Joins two nodes, or says more about how they are joined. */
export function RelationEditor({ editing, snapshot, busy, error, onClose, onSave }: RelationEditorProps) {
  const { zh, l } = useLabels();
  const { relation } = editing;
  const [kind, setKind] = useState<GraphRelationKind>(relation?.kind ?? 'dependsOn');
  const [to, setTo] = useState(editing.to);
  const isBasis = basisKinds.has(kind);
  // The revision that the chosen target has in this snapshot. It follows `to`, and is undefined
  // while the node isn't found.
  const current = nodeIn(snapshot, to)?.revision.id;
  const pinned = relation?.revision.targetRevisionId;
  // Archived nodes aren't offered as ends, though `current` above is looked up among all nodes.
  const nodes = snapshot.nodes.filter(({ revision }) => !revision.archived);

  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Disabled fields are left out of form data, so `from` is there only while a relation is being
    // created, which is the one case that reads it.
    const fields = new FormData(event.currentTarget);
    const note = fields.get('note') as string;
    // An existing pin moves only when the box is ticked: with r1 pinned and the target now at r3,
    // saving a new note keeps r1, and ticking the box sends r3. Where nothing is pinned yet, the
    // current revision is taken.
    const targetRevisionId = fields.has('update') ? current : (pinned ?? current);
    // For a kind that is no basis this is `false`, which spreads to nothing, so the change carries
    // no `targetRevisionId` key at all.
    const pin = isBasis && targetRevisionId !== undefined && { targetRevisionId };
    onSave([
      relation
        ? { op: 'updateRelation', relationId: relation.id, note, ...pin }
        : { op: 'createRelation', kind, from: fields.get('from') as string, to, note, ...pin },
    ]);
  };
  // Shared by both ends. The empty value makes `required` hold the form back until a node is
  // chosen.
  const options = (
    <>
      <option value="">{l('选择节点', 'Choose node')}</option>
      <NodeOptions nodes={nodes} snapshot={snapshot} />
    </>
  );
  return (
    <Dialog
      isOverPanel
      title={relation ? l('编辑关系', 'Edit relationship') : l('添加关系', 'Add relationship')}
      closeButton={{ label: l('关闭', 'Close'), onClose }}
      isBusy={busy}
    >
      <form className="dialog-form" onSubmit={submit}>
        <label className="label">
          {l('关系类型', 'Relationship type')}
          <select
            className="field"
            value={kind}
            disabled={relation !== undefined}
            onChange={({ target }) => setKind(target.value as GraphRelationKind)}
          >
            {graphRelationKinds.map((each) => (
              <option key={each} value={each}>
                {name(relationNames[each], zh)}
              </option>
            ))}
          </select>
        </label>
        <label className="label">
          {l('从节点', 'From node')}
          <select className="field" name="from" required disabled={relation !== undefined} defaultValue={editing.from}>
            {options}
          </select>
        </label>
        <label className="label">
          {l('到节点', 'To node')}
          <select
            className="field"
            required
            disabled={relation !== undefined}
            value={to}
            onChange={({ target }) => setTo(target.value)}
          >
            {options}
          </select>
        </label>
        {isBasis && (
          <p className="hint">
            {l('依据将锁定所选节点的准确版本。', 'Evidence is pinned to the exact selected node revision.')}
          </p>
        )}
        {isBasis && pinned !== undefined && current !== undefined && pinned !== current && (
          <label className="check">
            <input type="checkbox" name="update" />
            {l('将依据明确更新到当前版本', 'Update evidence to the current revision')}
          </label>
        )}
        <label className="label">
          {l('关系说明', 'Relationship notes')}
          <textarea className="field" name="note" rows={3} defaultValue={relation?.revision.note} />
        </label>
        <DialogError message={error} />
        <footer className="dialog-actions">
          <button type="button" className="button" disabled={busy} onClick={onClose}>
            {l('取消', 'Cancel')}
          </button>
          <button type="submit" className="button is-primary" disabled={busy}>
            {l('保存关系', 'Save relationship')}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}
