import type { CaseGraphChange, CaseGraphNode } from '../../common/graph-records.ts';
import { refresh } from './load-panel.ts';
import { adoptHead, type GraphPanel, nodeIn, type NodeEditing } from './panel.ts';
import { selectNode } from './select-node.ts';
import { errorMessage, isConflict, mainKinds } from './vocabulary.ts';

/** One action at a time: what is pressed meanwhile is dropped. */
export function runAction(panel: GraphPanel, action: () => Promise<void>): void {
  if (panel.now().busy) return;
  const isCurrent = panel.guard('scope');
  const end = (changes: { error?: string }) => {
    if (isCurrent()) panel.set({ ...changes, busy: false });
  };
  panel.set({ busy: true, error: '', notice: '' });
  action().then(
    () => end({}),
    (failure: unknown) => end({ error: withTitles(panel, errorMessage(failure)) }),
  );
}

/** A circle is reported by the ids on the way to it and around it; a lawyer knows the titles of what lies on it. */
function withTitles(panel: GraphPanel, message: string): string {
  const [, lead, path] = /^(.*形成循环：)(.+)$/.exec(message) ?? [];
  if (!path) return message;
  const ids = path.split(' → ');
  const unknown = panel.host.l('关联节点', 'Related node');
  const { snapshot } = panel.now();
  const circle = ids.slice(ids.indexOf(ids.at(-1)!));
  return lead + circle.map((id) => nodeIn(snapshot, id)?.revision.data.title ?? unknown).join(' → ');
}

export async function change(
  panel: GraphPanel,
  changes: readonly CaseGraphChange[],
  reason: string,
  expectedCaseCommit: number,
  expectedNodeRevisionId?: string,
): Promise<void> {
  const isCurrent = panel.guard('scope');
  const head = await panel.legal.graphChange(panel.matterId, {
    expectedCaseCommit,
    reason,
    changes,
    ...(expectedNodeRevisionId !== undefined && { expectedNodeRevisionId }),
  });
  if (!isCurrent()) return;
  adoptHead(panel, head);
  await refresh(panel);
}

/**
 * Changes one node, or adds one, unless somebody else has changed it since it was shown. Other changes of the case
 * don't matter: when one comes between reading and writing, it is tried once more. False when nothing was saved.
 */
export async function changeNode(
  panel: GraphPanel,
  node: CaseGraphNode | undefined,
  changes: readonly CaseGraphChange[],
  reason: string,
  onNewer?: (latest: CaseGraphNode | undefined) => void,
): Promise<boolean> {
  const isCurrent = panel.guard('scope');
  for (let isRetry = false; ; isRetry = true) {
    const read = await panel.legal.graphSnapshot(panel.matterId, undefined, node?.id);
    if (!isCurrent()) return false;
    if (node) {
      const latest = nodeIn(read, node.id);
      if (!isUnchanged(latest, node)) {
        if (!onNewer) throw new Error(newerVersionText(panel));
        onNewer(latest);
        return false;
      }
    }
    try {
      await change(panel, changes, reason, read.commit, node?.revision.id);
      return isCurrent();
    } catch (failure) {
      if (isRetry || !isConflict(failure)) throw failure;
    }
  }
}

function isUnchanged(latest: CaseGraphNode | undefined, node: CaseGraphNode): boolean {
  return latest !== undefined && !latest.revision.archived && latest.revision.id === node.revision.id;
}

const newerVersionText = ({ host }: GraphPanel) =>
  host.l(
    '此内容已有新版本，请重新查看并核对后再操作。',
    'This content has a newer version. Review it again before taking this action.',
  );
const conflictText = ({ host }: GraphPanel) =>
  host.l(
    '此节点已有新版本。当前输入已保留，请比较最新内容后再选择打开新版本。',
    'This node has a newer version. Your input is retained. Compare the latest content before reopening it.',
  );

function submitNode(panel: GraphPanel, editing: NodeEditing, changes: readonly CaseGraphChange[]): Promise<boolean> {
  const reason = panel.host.l('编辑案件图节点', 'Edit case graph node');
  return changeNode(panel, editing.node, changes, reason, (editLatest) =>
    panel.set({ editLatest, editConflict: conflictText(panel) }),
  );
}

/** Saves what the node editor holds; a new node is selected then, and one of the workflow is brought into sight. */
export function saveNode(
  panel: GraphPanel,
  editing: NodeEditing,
  changes: readonly CaseGraphChange[],
  onSaved: () => void,
): void {
  runAction(panel, async () => {
    if (!(await submitNode(panel, editing, changes))) return;
    onSaved();
    panel.set({ nodeEditing: undefined });
    const created = changes.find((one) => one.op === 'createNode');
    if (created?.id === undefined) return;
    if (mainKinds.has(created.kind)) panel.set({ focusNodeId: created.id });
    selectNode(panel, created.id);
  });
}

/** Tells the open editor whether its node has changed meanwhile. What was typed isn't touched. */
export function checkEditor(panel: GraphPanel, isWanted: () => boolean): void {
  const { head, nodeEditing } = panel.now();
  const edited = nodeEditing?.node;
  if (!head || !edited) {
    panel.set({ editConflict: '', editLatest: undefined });
    return;
  }
  panel.legal.graphSnapshot(panel.matterId, undefined, edited.id).then(
    (read) => {
      if (!isWanted()) return;
      const latest = nodeIn(read, edited.id);
      if (isUnchanged(latest, edited)) panel.set({ editConflict: '', editLatest: undefined });
      else panel.set({ editConflict: conflictText(panel), editLatest: latest });
    },
    (failure: unknown) => {
      if (isWanted()) panel.set({ editConflict: errorMessage(failure) });
    },
  );
}

/** Opens the editor on what others saved; what was typed is given up. */
export function openLatest(panel: GraphPanel, onGivenUp: () => void): void {
  runAction(panel, async () => {
    const { legal, matterId, host } = panel;
    const isCurrent = panel.guard('scope');
    const id = panel.now().nodeEditing?.node?.id;
    const head = await legal.graphSnapshot(matterId);
    const evidence = await legal.graphSnapshot(matterId, head.commit, id);
    if (!isCurrent()) return;
    const node = nodeIn(evidence, id);
    if (!node || node.revision.archived) {
      throw new Error(
        host.l('该节点已不可编辑，请先查看历史。', 'This node can no longer be edited. Review its history first.'),
      );
    }
    adoptHead(panel, head);
    onGivenUp();
    panel.set({
      evidence,
      nodeEditing: { node, kind: node.kind },
      editConflict: '',
      editLatest: undefined,
    });
  });
}
