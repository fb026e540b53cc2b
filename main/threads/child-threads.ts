/*
 * Creates a child thread for a parent conversation, sends it its first prompt and answers how that
 * went. A request is checked first and, if it comes from a tool call, compared with the calls in
 * progress and the children on record. Then the order is fixed: session, subscription, record in
 * store.state.orchestrationChildren, prompt. Since the record is there before the prompt is sent,
 * a failed delivery can be marked on it and a repeated tool call finds it again.
 */
import type { OrchestrationChild, OrchestrationStatus } from '../../common/orchestration.ts';
import type { SessionSnapshot, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { launchInitialChildPrompt, requireInitialPromptRun } from './child-delivery.ts';
import { projectOrchestrationChildren, toOrchestrationStatus } from '../store/child-threads/child-projection.ts';
import { childSessionOf, isChildOf } from '../store/child-threads/child-records.ts';
import { evidenceOf, mergeEvidenceRecords, workspaceGitRef } from '../store/child-threads/evidence.ts';
import { rememberNewSession } from './sessions.ts';
import { shortenLine } from '../../base/shorten-line.ts';
import { createSupervisionLoop } from '../store/child-threads/supervision-loops.ts';
import type { InitialPromptDeliveryStatus } from '../store/child-threads/thread-tool-details.ts';
import { requireWorkspace } from './workspaces.ts';
import { describeStoreError } from '../store/describe-error.ts';
import { saveUiState } from '../store/persistence.ts';
import { refreshState } from '../store/rebuild.ts';
import { buildCreateSessionOptions, type CreateSessionOptions } from '../store/model-settings.ts';
import { isManagedMode } from '../store/managed-mode.ts';
import { ensureSessionReady, ensureSessionSubscription } from '../store/session-loading.ts';

const CHILD_TITLE_LIMIT = 56;

interface ChildThreadRequest {
  parentWorkspaceId: string;
  parentSessionId: string;
  prompt: string;
  /**
   * Left out when no tool call is behind the request; then repeats can't be recognised, and each
   * request makes another child.
   */
  sourceToolCallId?: string;
}

interface CreatedChildThread {
  child: OrchestrationChild;
  deliveryStatus: InitialPromptDeliveryStatus;
}

/** The tool calls for which a child is being created. */
const pendingCreateChildThreadToolCalls = new Set<string>();

/** Starts a child thread and waits until its first prompt has led to a run. One tool call makes one child. */
export async function createChildThreadRecord(
  store: DesktopAppStore,
  request: ChildThreadRequest,
): Promise<CreatedChildThread> {
  await store.initialize();
  const { parentWorkspaceId, parentSessionId, sourceToolCallId } = request;
  const prompt = request.prompt.trim();
  if (!prompt) throw new Error('Say what the child conversation is to do.');
  if (!store.findSessionRecord({ workspaceId: parentWorkspaceId, sessionId: parentSessionId })) {
    throw new Error('Choose a conversation before you start a child of it.');
  }
  if (!sourceToolCallId) return createChildThread(store, { ...request, prompt });

  // The separator keeps different ids apart: without one, 'a' with 'bc' and 'ab' with 'c' would
  // both give 'abc'.
  const creation = [parentWorkspaceId, parentSessionId, sourceToolCallId].join('\0');
  // The record joins the list only after several awaits, so the list alone would miss a child that
  // is still being created. Nothing is awaited between this check and the add below, so two calls
  // with the same key can't both pass.
  if (pendingCreateChildThreadToolCalls.has(creation)) {
    throw new Error('A child conversation is being started already.');
  }
  const existing = childForToolCall(store, { parentWorkspaceId, parentSessionId, sourceToolCallId });
  if (existing) return reopenChildThread(store, existing);
  pendingCreateChildThreadToolCalls.add(creation);
  try {
    return await createChildThread(store, { ...request, prompt });
  } finally {
    // The key is released after a failure too, or the same call would be refused as in progress
    // until the program ends. From then on the record in the list answers for it.
    pendingCreateChildThreadToolCalls.delete(creation);
  }
}

function childForToolCall(
  store: DesktopAppStore,
  call: { parentWorkspaceId: string; parentSessionId: string; sourceToolCallId: string },
): OrchestrationChild | undefined {
  const parent = { workspaceId: call.parentWorkspaceId, sessionId: call.parentSessionId };
  // The parent has to match as well: the same tool call id under another conversation is a
  // different call.
  return store.state.orchestrationChildren.find(
    (child) => child.sourceToolCallId === call.sourceToolCallId && isChildOf(child, parent),
  );
}

async function reopenChildThread(store: DesktopAppStore, child: OrchestrationChild): Promise<CreatedChildThread> {
  // A repeated call fails again with the reason that was stored at the first failure, and the
  // prompt is not sent a second time.
  if (child.status === 'failed')
    throw new Error(child.latestTranscript || 'The child conversation did not begin to work. Start it again.');
  await ensureSessionReady(store, childSessionOf(child));
  return { child, deliveryStatus: requireInitialPromptRun(store, child) };
}

async function createChildThread(store: DesktopAppStore, request: ChildThreadRequest): Promise<CreatedChildThread> {
  const workspace = requireWorkspace(store, request.parentWorkspaceId);
  const title = await titleOf(request.prompt);
  // The later entries win: the parent's model and thinking level replace the defaults, and what
  // the parent leaves open keeps them. The title comes last, so neither of the two can set it.
  const session = await store.driver.createSession(workspace, {
    ...(await buildCreateSessionOptions(store, workspace.workspaceId)),
    ...choicesOfParent(store, request),
    title,
  });
  rememberNewSession(store, session.ref);
  store.updateSessionConfig(session.ref, session.config);
  // Done before the prompt is sent, so that the events of the first run find a subscriber.
  await ensureSessionSubscription(store, session.ref);

  const status = toOrchestrationStatus(session.status, session.ref, store);
  const child = await newChild(store, request, workspace, session, status);
  // The new child goes to the front of the list, which is then projected as a whole.
  store.changeState({
    orchestrationChildren: projectOrchestrationChildren(store, [child, ...store.state.orchestrationChildren]),
  });
  // The child's session joins the list; what the user is looking at stays.
  await refreshState(store, {
    markSelectedSessionViewed: false,
    persistState: false,
    emitState: false,
    publishSelectedTranscript: false,
  });

  try {
    const deliveryStatus = await launchInitialChildPrompt(store, child);
    // Looked up again, because the launch may have replaced the record; the local one dates from
    // before the prompt. It serves as the answer if the list no longer has the child.
    return { child: store.state.orchestrationChildren.find(({ id }) => id === child.id) ?? child, deliveryStatus };
  } catch (error) {
    // The failure is recorded and saved before the error goes on to the caller, who still sees the
    // call fail.
    markInitialPromptDeliveryFailed(store, child, describeStoreError(error));
    await saveUiState(store);
    throw error;
  }
}

/** Agents write Markdown, and a title is made of words. What reads it is only loaded for that. */
async function titleOf(task: string): Promise<string> {
  const { plainPreview } = await import('../../common/markdown/plain-preview.ts');
  // A task that leaves no words once its markup is removed is used as it was written.
  return shortenLine(plainPreview(task) || task, CHILD_TITLE_LIMIT);
}

/**
 * What the user chose for the parent holds for its child, which works on the same papers: they may be meant for no other
 * service. An administrator's model is set with each question.
 */
function choicesOfParent(store: DesktopAppStore, request: ChildThreadRequest): CreateSessionOptions {
  if (isManagedMode()) return {};
  const parent = { workspaceId: request.parentWorkspaceId, sessionId: request.parentSessionId };
  const { provider, modelId, thinkingLevel } = store.sessions.of(parent).config ?? {};
  // A model counts only with its provider, so one without the other is dropped. Spreading a
  // missing value adds no key, and the defaults underneath stay in force.
  return {
    ...(provider && modelId && { initialModel: { provider, modelId } }),
    ...(thinkingLevel && { initialThinkingLevel: thinkingLevel }),
  };
}

/** The record of a child whose session was just created. */
async function newChild(
  store: DesktopAppStore,
  { parentWorkspaceId, parentSessionId, prompt, sourceToolCallId }: ChildThreadRequest,
  workspace: WorkspaceRef,
  session: SessionSnapshot,
  status: OrchestrationStatus,
): Promise<OrchestrationChild> {
  const now = new Date().toISOString();
  const git = await workspaceGitRef(store, workspace);
  const identity = {
    id: crypto.randomUUID(),
    parentWorkspaceId,
    parentSessionId,
    childWorkspaceId: session.ref.workspaceId,
    childSessionId: session.ref.sessionId,
  };
  // The tool call gives the evidence its id, 'created:call-1' for instance; without one, the
  // session's id does. A failed delivery uses another prefix, so the two records don't share an
  // id.
  const created = evidenceOf(identity, {
    id: `created:${sourceToolCallId ?? session.ref.sessionId}`,
    kind: 'orchestrator_acceptance',
    source: 'orchestrator-accepted',
    status: 'accepted',
    title: 'Child thread created',
    detail: prompt,
    createdAt: now,
    ...(git && { git }),
  });
  // An empty preview falls back to the prompt, and an empty time of change to the time of
  // creation, because || passes over empty strings as well as missing values.
  return {
    ...identity,
    ...(sourceToolCallId && { sourceToolCallId }),
    title: session.title,
    goal: prompt,
    status,
    latestTranscript: session.preview || prompt,
    transcript: [],
    evidence: [created],
    supervisionLoop: createSupervisionLoop(status, now),
    createdAt: now,
    updatedAt: session.updatedAt || now,
  };
}

function markInitialPromptDeliveryFailed(store: DesktopAppStore, failed: OrchestrationChild, message: string): void {
  const now = new Date().toISOString();
  const blocker = evidenceOf(failed, {
    id: `delivery-failed:${failed.sourceToolCallId ?? failed.childSessionId}`,
    kind: 'blocker',
    source: 'blocker',
    status: 'failed',
    title: 'Initial prompt delivery failed',
    detail: message,
    createdAt: now,
  });
  // Builds on the record that is in the state now and takes only the ids from the one passed in,
  // so changes made during the launch are kept. The other children stay the same objects.
  store.changeState({
    orchestrationChildren: store.state.orchestrationChildren.map((child) =>
      child.id === failed.id
        ? {
            ...child,
            status: 'failed',
            latestTranscript: message,
            updatedAt: now,
            evidence: mergeEvidenceRecords(child.evidence, [blocker]),
          }
        : child,
    ),
  });
}
