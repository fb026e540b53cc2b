import type { CaseGraphNode, CaseGraphSnapshot, Grant } from '../../common/graph-records.ts';
import { runAction } from './changes.ts';
import { refresh } from './load-panel.ts';
import { type GraphPanel, isReadonly, selectedNode } from './panel.ts';
import { errorMessage } from './vocabulary.ts';

/** Whether the agent may change the node: by name, or because a granted node contains it. */
export function grantCoversNode(grant: Grant, nodeId: string, snapshot: CaseGraphSnapshot): boolean {
  if (grant.scope === 'case' || grant.nodeIds.includes(nodeId)) return true;
  if (grant.scope !== 'branch') return false;
  const contained = new Map<string, string[]>();
  for (const { kind, from, to, revision } of snapshot.relations) {
    if (kind === 'contains' && !revision.archived) contained.set(from, [...(contained.get(from) ?? []), to]);
  }
  const covered = new Set(grant.nodeIds);
  // A set goes on with what is added on the way.
  for (const id of covered) for (const inner of contained.get(id) ?? []) covered.add(inner);
  return covered.has(nodeId);
}

export function grantHere(panel: GraphPanel, scope: 'nodes' | 'branch'): void {
  runAction(panel, async () => {
    const node = selectedNode(panel.now());
    if (!node) return;
    await panel.legal.graphGrant(panel.matterId, { scope, nodeIds: [node.id] });
    await refresh(panel);
  });
}

export function revokeGrant(panel: GraphPanel, grantId: string): void {
  runAction(panel, async () => {
    await panel.legal.graphRevokeGrant(panel.matterId, grantId);
    await refresh(panel);
  });
}

/** Lets the agent draw the stages and tasks of the case, which takes as long as one of its turns. */
export function generate(panel: GraphPanel, instruction: string): void {
  runAction(panel, async () => {
    const isCurrent = panel.guard('scope');
    const head = await panel.legal.graphGenerateFlow(panel.matterId, instruction).catch((failure: unknown) => {
      // Whoever has closed the dialog knows that there is no plan.
      if (panel.now().generating) throw failure;
    });
    if (!head || !isCurrent()) return;
    const notice = panel.host.l(
      '流程已生成，可编辑后逐项交给 Agent。',
      'The flow is ready to edit and delegate to the Agent.',
    );
    panel.set({ head, initialFit: true, generating: false, notice });
    await refresh(panel);
  });
}

/** Closes the dialog for it, and stops the agent that is at work. A plan that stands in the graph by then stays. */
export function leaveGenerating(panel: GraphPanel, isAtWork: boolean): void {
  const isCurrent = panel.guard('scope');
  panel.set({ generating: false, error: '' });
  if (!isAtWork) return;
  panel.legal.cancel(panel.matterId).catch((failure: unknown) => {
    if (isCurrent()) panel.set({ error: errorMessage(failure) });
  });
}

/** What the composer is given when a node is handed to the agent. */
export function delegatePrompt(panel: GraphPanel, node: CaseGraphNode): string {
  const { l } = panel.host;
  const state = panel.now();
  const { commit, data } = node.revision;
  const { title, body, notes } = data;
  if (isReadonly(state) || state.pinnedNode) {
    const readOnly = l('只读讨论，保留当前案件内容。', 'Read-only discussion; retain the current case content.');
    return `${l('请讨论这份历史依据', 'Discuss this historical source')}: ${title}\n${l('版本', 'Revision')} ${commit} · ${readOnly}`;
  }
  const isWork = node.kind === 'stage' || node.kind === 'task';
  const details = [isWork && body?.slice(0, 1200), notes?.slice(0, 600)].filter(Boolean).join('\n');
  const order = l(
    '请依据本案材料形成可复核的成果，沿用已确认内容，并指出仍待核实的问题。',
    'Use the case materials to produce a reviewable result, preserve confirmed content and identify remaining questions.',
  );
  return `${l('请办理这个事项', 'Please handle this item')}: ${title}\n${details}\n${order}`;
}
