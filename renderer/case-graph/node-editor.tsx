/*
 * Edits a node in a dialog and hands over a single change, either a new node or new data for an
 * existing one. Most fields are uncontrolled: they start from what was typed earlier, or else from
 * the saved revision, and are read from the form on submission. Kind, parent and criteria are
 * state, because other parts of the form depend on them or are drawn from them. Each change of the
 * form is also reported through `onTyped`, so the owner can keep unsaved text and pass it back as
 * `typed` when the dialog opens again.
 */
import { type FormEvent, useState } from 'react';
import type { Matter } from '../../common/case.ts';
import {
  type CaseGraphChange,
  type CaseGraphNode,
  type CaseGraphSnapshot,
  type CompletionCriterion,
  type FactOrigin,
  factOrigins,
  type GraphNodeKind,
  graphNodeKinds,
  type NodeData,
  taskStatuses,
  type TaskStatus,
} from '../../common/graph-records.ts';
import type { HalfWritten } from '../../common/half-written.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { CriteriaFields } from './criteria-fields.tsx';
import { DialogError } from './dialog-error.tsx';
import { NodeOptions } from './node-options.tsx';
import { withNumbers } from './numbered-citations.ts';
import type { NodeEditing } from './panel.ts';
import { revisionDescription } from './revision-description.ts';
import {
  containerKinds,
  graphWorkCategories,
  name,
  nodeNames,
  originNames,
  taskNames,
  workCategoryNames,
} from './vocabulary.ts';

/** The others come from files, or stand for the case itself. */
const madeByHand: ReadonlySet<GraphNodeKind> = new Set(['stage', 'task', 'fact', 'issue', 'artifact']);

/**
 * The owner keeps everything that outlives the dialog: the unsaved text, the outcome of a save and
 * the conflict. The editor reports and doesn't close itself after saving.
 */
interface NodeEditorProps {
  /**
   * With a `node` this is an edit, and the kind is fixed. Without one a node is added, and `kind`
   * and `parentId` are only the first suggestions.
   */
  editing: NodeEditing;
  snapshot: CaseGraphSnapshot;
  /**
   * Its files tell which version a document is at and whether that version came from an artifact.
   */
  matter: Matter;
  busy: boolean;
  /** Why the last save failed. */
  error: string;
  /** Somebody else has changed the node meanwhile; saving has to wait until the lawyer has looked at that. */
  conflict: string;
  /**
   * Shown beside a conflict for comparison. If it is archived, the button that opens it is off.
   */
  latest: CaseGraphNode | undefined;
  /** What the form held when it was left without saving, by the names of its fields. */
  typed: HalfWritten;
  /**
   * Gets all enabled named fields at every change, not just the one that changed.
   */
  onTyped: (fields: HalfWritten) => void;
  onClose: () => void;
  /**
   * Receives a list with one change; the dialog stays as it is until the owner reacts.
   */
  onSave: (changes: readonly CaseGraphChange[]) => void;
  /**
   * Gives up the unsaved edit in favour of `latest`.
   */
  onLatest: () => void;
}

/** Adds a node, or gives one a new revision. */
export function NodeEditor(props: NodeEditorProps) {
  const { editing, snapshot, matter, busy, conflict, latest, onTyped, onClose, onSave, onLatest } = props;
  const { t } = useI18n();
  const { zh, l } = useLabels();
  const { node } = editing;
  // Undefined while a node is being added, which is why each use below has a fallback.
  const held = node?.revision.data;
  // Computed once for the life of the dialog. `restore` has to work with the same numbering that
  // produced the text in the field; numbering a newer body midway could tie a typed mark to
  // another source.
  const [cited] = useState(() => withNumbers(held?.body ?? ''));
  // A copy from the first render, since `typed` may change with each key pressed while defaults
  // should stay put. The fallbacks use `??`, so a title that was emptied comes back empty and not
  // as the saved one.
  const [begun] = useState(props.typed as Readonly<Record<string, string | undefined>>);
  // While an existing node is edited the select is disabled, and a disabled field is missing from
  // the form data. The kind then comes from `editing`.
  const [kind, setKind] = useState((begun['kind'] as GraphNodeKind | undefined) ?? editing.kind);
  // An empty string stands for no parent and is left out of the change.
  const [parentId, setParentId] = useState(begun['parentId'] ?? editing.parentId ?? '');
  // Kept as state because `submit` takes the criteria from here and not from the form data.
  const [criteria, setCriteria] = useState<readonly CompletionCriterion[]>(held?.completionCriteria ?? []);

  const file = matter.files?.find(({ id }) => id === held?.file?.fileId);
  // Gives -1 both when the file isn't among those of the case and when the file lacks that
  // version.
  const versionIndex = file?.versions.findIndex(({ id }) => id === held?.file?.versionId) ?? -1;
  // An artifact with a file counts as imported unless its version names an artifact. For a file
  // that is no longer listed the index is -1, the lookup gives undefined, and the body is
  // therefore treated as read-only.
  const isImported = kind === 'artifact' && held?.file !== undefined && !file?.versions[versionIndex]?.artifactId;
  // For these the body is read-only in the form, and `submit` leaves it out of the data as well.
  const isDocument = kind === 'material' || kind === 'source' || isImported;
  // The node itself is excluded, so it can't be picked as a condition of its own completion.
  // Archived nodes aren't offered either.
  const candidates = snapshot.nodes.filter(({ id, revision }) => id !== node?.id && !revision.archived);
  const parents = candidates.filter((candidate) => containerKinds.has(candidate.kind));
  // Decides both whether the fields are shown and whether the list is sent. An empty list is sent
  // too, which is how removed criteria reach the new revision.
  const hasCriteria = kind === 'stage' || kind === 'task';

  const category = held?.workCategory ?? '';
  // Such a category gets an option of its own. Without it the select would fall back to its first
  // entry, and saving would replace the category with an empty one.
  const isOwnCategory = category !== '' && !(graphWorkCategories as readonly string[]).includes(category);
  // Tests the shape only. "2024-05-01" goes into the picker; "spring 2024" gives an empty string,
  // and the form shows the saved words beside the empty picker. Left untouched, the field still
  // equals this value, so no date is sent.
  const pickedDate = /^\d{4}-\d{2}-\d{2}$/.test(held?.date ?? '') ? held!.date! : '';

  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const fields = new FormData(event.currentTarget);
    // A field that isn't rendered for the current kind yields null, which becomes an empty string
    // here.
    const text = (field: string) => (fields.get(field) as string | null) ?? '';
    // Fields of other kinds are omitted and not sent empty. Tags split at Western and Chinese
    // commas: "lease， urgent, " becomes "lease" and "urgent", as the blank rest is filtered out.
    const data: NodeData = {
      title: text('title'),
      notes: text('notes'),
      workTags: text('workTags')
        .split(/[,，]/)
        .map((tag) => tag.trim())
        .filter(Boolean),
      // What isn't sent stays as it is: an agent's own category, or a date in words that no picker can hold.
      ...(text('workCategory') !== category && { workCategory: text('workCategory') }),
      ...(!isDocument && { body: cited.restore(text('body')) }),
      ...(kind === 'task' && { status: text('status') as TaskStatus }),
      ...(kind === 'fact' && { origin: text('origin') as FactOrigin }),
      ...(kind === 'fact' && text('date') !== pickedDate && { date: text('date') }),
      ...(hasCriteria && { completionCriteria: criteria }),
    };
    // A new node gets its id here, before anything is saved. An update names only the node and its
    // data, so neither kind nor parent can change through it.
    onSave([
      node
        ? { op: 'updateNode', nodeId: node.id, data }
        : { op: 'createNode', id: crypto.randomUUID(), kind, data, ...(parentId && { parentId }) },
    ]);
  };

  // A conflict turns off saving but not the fields, so the lawyer can still read and copy what was
  // typed before opening the latest revision. `busy` turns off both saving and cancelling.
  return (
    <Dialog
      isOverPanel
      className="is-wide"
      title={node ? l('编辑节点', 'Edit node') : l('添加节点', 'Add node')}
      closeButton={{ label: l('关闭', 'Close'), onClose }}
      isBusy={busy}
    >
      {conflict && (
        <div className="banner tone-changed edit-conflict" role="alert">
          <p>{t(conflict)}</p>
          {latest && (
            <details className="disclosure" open>
              <summary>
                {l('最新保存版本', 'Latest saved revision')} r{latest.revision.commit}
              </summary>
              <p className="inspector-text">{revisionDescription(latest.revision, snapshot, zh, t)}</p>
            </details>
          )}
          <button
            type="button"
            className="button is-small"
            disabled={busy || latest?.revision.archived}
            onClick={onLatest}
          >
            {l('打开最新版本（放弃本次未保存编辑）', 'Open latest version (discard this unsaved edit)')}
          </button>
        </div>
      )}
      <form
        className="dialog-form"
        onSubmit={submit}
        onChange={({ currentTarget }) => onTyped(Object.fromEntries(new FormData(currentTarget)))}
      >
        <div className="field-pair">
          <label className="label">
            {l('节点类型', 'Node type')}
            <select
              className="field"
              name="kind"
              value={kind}
              disabled={node !== undefined}
              onChange={({ target }) => {
                setKind(target.value as GraphNodeKind);
                // Criteria chosen for one kind aren't carried over to another: switching from
                // stage to task and back leaves the list empty.
                setCriteria([]);
              }}
            >
              {graphNodeKinds
                .filter((each) => node || madeByHand.has(each))
                .map((each) => (
                  <option key={each} value={each}>
                    {name(nodeNames[each], zh)}
                  </option>
                ))}
            </select>
          </label>
          {!node && (
            <label className="label">
              {l('所属节点', 'Parent node')}
              <select
                className="field"
                name="parentId"
                value={parentId}
                onChange={({ target }) => setParentId(target.value)}
              >
                <option value="">{l('无', 'None')}</option>
                {parentId && !parents.some(({ id }) => id === parentId) && (
                  <option value={parentId}>
                    {l('原所属节点不可用，请重新选择', 'Original parent is unavailable; choose another')}
                  </option>
                )}
                <NodeOptions nodes={parents} snapshot={snapshot} />
              </select>
            </label>
          )}
        </div>
        <label className="label">
          {l('名称', 'Title')}
          <input className="field" name="title" required defaultValue={begun['title'] ?? held?.title} />
        </label>
        <label className="label">
          {l('内容与要求', 'Content and requirements')}
          <textarea
            className="field"
            name="body"
            rows={5}
            readOnly={isDocument}
            defaultValue={begun['body'] ?? cited.text}
          />
          {!isDocument && cited.text.includes('[[') && (
            <span className="hint">
              {l('[[1]] 这样的标记是引用的出处。', 'A mark such as [[1]] cites its source.')}
            </span>
          )}
        </label>
        <label className="label">
          {l('备注', 'Notes')}
          <textarea className="field" name="notes" rows={2} defaultValue={begun['notes'] ?? held?.notes} />
        </label>
        <div className="field-pair">
          <label className="label">
            {l('工作分类', 'Work category')}
            <select className="field" name="workCategory" defaultValue={begun['workCategory'] ?? category}>
              <option value="">{name(workCategoryNames.unclassified, zh)}</option>
              {isOwnCategory && <option value={category}>{category}</option>}
              {graphWorkCategories.map((each) => (
                <option key={each} value={each}>
                  {name(workCategoryNames[each], zh)}
                </option>
              ))}
            </select>
          </label>
          <label className="label">
            {l('自定义工作标签（逗号分隔）', 'Custom work tags (comma separated)')}
            <input className="field" name="workTags" defaultValue={begun['workTags'] ?? held?.workTags?.join(', ')} />
          </label>
        </div>
        {isDocument && (
          <p className="hint">
            {isImported
              ? l(
                  '原文书正文保持只读。请从预览选区提问或通过原应用修改，名称与备注仍可编辑。',
                  'The original document body is read-only. Ask about a selected passage in preview or edit in its original application. Names and notes remain editable.',
                )
              : l(
                  '原材料与原文内容保持只读，可修改显示名称与备注。补充材料请从材料页导入。',
                  'Original materials and source passages are read-only. You can edit display names and notes, and import additions from Materials.',
                )}
          </p>
        )}
        {file && versionIndex >= 0 && (
          <p>
            {l('关联文件', 'Associated file')}: {file.name} · {l('版本', 'Version')} {versionIndex + 1}
          </p>
        )}
        {kind === 'task' && (
          <label className="label">
            {l('执行状态', 'Execution status')}
            <select className="field" name="status" defaultValue={begun['status'] ?? held?.status ?? 'planned'}>
              {taskStatuses.map((status) => (
                <option key={status} value={status}>
                  {name(taskNames[status], zh)}
                </option>
              ))}
            </select>
          </label>
        )}
        {kind === 'fact' && (
          <div className="field-pair">
            <label className="label">
              {l('事实来源类型', 'Fact origin')}
              <select className="field" name="origin" defaultValue={begun['origin'] ?? held?.origin ?? 'record'}>
                {factOrigins
                  .filter((origin) => origin !== 'legacyUnknown' || held?.origin === origin)
                  .map((origin) => (
                    <option key={origin} value={origin}>
                      {name(originNames[origin], zh)}
                    </option>
                  ))}
              </select>
            </label>
            <label className="label">
              {l('日期', 'Date')}
              <input className="field" name="date" type="date" defaultValue={begun['date'] ?? pickedDate} />
              {held?.date && !pickedDate && (
                <span className="hint">
                  {l('现有日期', 'Current date')}: {held.date}
                </span>
              )}
            </label>
          </div>
        )}
        {hasCriteria && (
          <CriteriaFields criteria={criteria} candidates={candidates} snapshot={snapshot} onChange={setCriteria} />
        )}
        <p className="hint">
          {l(
            '保存会创建待复核的新版本，原版本与律师确认记录保留。',
            'Saving creates a new version pending review, retaining earlier versions and review records.',
          )}
        </p>
        <DialogError message={props.error} />
        <footer className="dialog-actions">
          <button type="button" className="button" disabled={busy} onClick={onClose}>
            {l('取消', 'Cancel')}
          </button>
          <button type="submit" className="button is-primary" disabled={busy || conflict !== ''}>
            {l('保存版本', 'Save revision')}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}
