/*
 * Carries out the thread tools against the store: creating a child thread, listing threads,
 * reading one and sending a message to one. Results pair a text for the agent with structured
 * details. Reading and sending first resolve the requested id against the same listing that the
 * list tool shows, so the listing also sets the bounds of what a parent can reach. The listing is
 * computed from the store's workspaces and child records on each call, so those records must be
 * projected before it when fresh statuses matter.
 */
import type { ChildTranscriptMessage, OrchestrationChild } from '../../common/orchestration.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from '../../common/changed.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  projectOrchestrationChildren,
  projectOrchestrationChildrenForSession,
  toChildTranscript,
  whatIsMissing,
} from '../store/child-threads/child-projection.ts';
import { childSessionOf, isChildOf, isLegacyChild, isSessionOfChild } from '../store/child-threads/child-records.ts';
import { sendFollowUp } from './child-requests.ts';
import { createChildThreadRecord } from './child-threads.ts';
import { sendThreadMessage } from './send-message.ts';
import { waitForChild } from './wait-for-child.ts';
import {
  createChildThreadAction,
  listThreadsAction,
  readThreadAction,
  sendMessageToThreadAction,
  type ThreadListEntry,
  threadToolError,
  threadToolResult,
  type ThreadToolResult,
} from '../store/child-threads/thread-tool-details.ts';
import { describeStoreError } from '../store/describe-error.ts';
import { ensureSessionReady } from '../store/session-loading.ts';

/**
 * Limits what is read from a loaded session. The stored transcript of a legacy child is passed on
 * without this limit.
 */
const MAX_READ_THREAD_MESSAGES = 60;

/** What the thread tools do in the application, and what the agent reads back. `parent` is the agent's own thread. */

export async function createChildThreadToolResult(
  store: DesktopAppStore,
  parent: SessionRef,
  request: { prompt: string; toolCallId: string },
): Promise<ThreadToolResult> {
  // A failure here is not turned into an error result, unlike in sending; it reaches the caller as
  // an exception.
  const { child, deliveryStatus } = await createChildThreadRecord(store, {
    parentWorkspaceId: parent.workspaceId,
    parentSessionId: parent.sessionId,
    prompt: request.prompt,
    sourceToolCallId: request.toolCallId,
  });
  // The ids stand on lines of their own because the agent needs one to address the thread later:
  // the child's id and its session id are both accepted. The text falls back to the goal for an
  // empty title, while the details keep the title as it is.
  const text = [
    `Created child thread: ${child.title || child.goal}`,
    `childThreadId: ${child.id}`,
    `childWorkspaceId: ${child.childWorkspaceId}`,
    `childSessionId: ${child.childSessionId}`,
    `initialPrompt: ${deliveryStatus}`,
  ].join('\n');
  return threadToolResult(text, {
    action: createChildThreadAction,
    prompt: child.goal,
    childThreadId: child.id,
    childWorkspaceId: child.childWorkspaceId,
    childSessionId: child.childSessionId,
    title: child.title,
    deliveryStatus,
  });
}

export async function listThreadsToolResult(store: DesktopAppStore, parent: SessionRef): Promise<ThreadToolResult> {
  // The entries copy status, preview and gate from the child records, so these are projected anew
  // before the list is built.
  store.changeState({ orchestrationChildren: projectOrchestrationChildren(store) });
  const threads = listThreadsForContext(store, parent);
  // A supervised child reads like `- c1 (child, running): t [gate=continue: Monitoring child
  // thread.]`. The gate and the preview are left out when there are none.
  const lines = threads.map((thread) => {
    const gate = thread.supervisionGate
      ? ` [gate=${thread.supervisionGate}: ${thread.supervisionReason || 'monitoring'}]`
      : '';
    const preview = thread.preview ? ` - ${thread.preview}` : '';
    return `- ${thread.threadId} (${thread.relationship}, ${thread.status}): ${thread.title}${gate}${preview}`;
  });
  const text = lines.length > 0 ? ['Visible threads:', ...lines].join('\n') : 'No visible threads.';
  return threadToolResult(text, { action: listThreadsAction, threads });
}

/**
 * The presence of `waiting` selects the mode: without it the messages are returned as a
 * transcript, with it the call first waits for the child and then returns only its last answer and
 * what `whatIsMissing` finds. An id that can't be resolved gives an error result, but failures
 * while waiting or loading pass to the caller.
 */
export async function readThreadToolResult(
  store: DesktopAppStore,
  parent: SessionRef,
  requestedId: string,
  waiting?: AbortSignal,
): Promise<ThreadToolResult> {
  const threadId = requestedId.trim();
  const failed = (error: string) => threadToolError({ action: readThreadAction, threadId, error });
  const found = resolveThreadTarget(store, parent, threadId);
  if (!found) return failed(`Unknown thread: ${threadId}`);
  const { sessionRef } = found;
  if (waiting) {
    // A thread that waits for itself, or for one that waits for it, would never go on.
    if (!found.child) return failed('Only a child thread can be waited for. Read this one without wait.');
    await waitForChild(store, parent, sessionRef, waiting);
    // Projects the child of this session again after the wait, so that the lookup below finds its
    // new status.
    store.changeState({ orchestrationChildren: projectOrchestrationChildrenForSession(store, sessionRef) });
  }
  // `found` dates from before the wait, so the thread is looked up a second time. If it is no
  // longer listed by then, the earlier answer serves.
  const { child } = resolveThreadTarget(store, parent, threadId) ?? found;
  const record = store.findSessionRecord(sessionRef);
  const all = child && isLegacyChild(child) ? child.transcript : await readMessages(store, sessionRef);
  const title = record?.title || child?.title || sessionRef.sessionId;
  const status = child?.status ?? record?.status ?? 'unknown';
  // With the last answer at index 4, `slice(4, 5)` takes just that message. With no answer the
  // index is -1, and `slice(-1, 0)` is empty, so no other message is taken for an answer.
  const answer = all.findLastIndex(({ role }) => role === 'child');
  const messages = waiting
    ? [
        ...all.slice(answer, answer + 1),
        ...toChildTranscript(whatIsMissing(store.sessions.of(sessionRef).transcript), 1),
      ]
    : all;
  const text = [
    `Thread ${threadId}: ${title}`,
    `Status: ${status}`,
    ...(child?.goal && !waiting ? [`Goal: ${child.goal}`] : []),
    waiting ? 'Last answer:' : 'Transcript:',
    ...(messages.length > 0
      ? messages.map((message) => `- ${message.role}: ${message.text}`)
      : ['- No transcript messages loaded.']),
  ].join('\n');
  return threadToolResult(text, {
    action: readThreadAction,
    threadId,
    ...sessionRef,
    title,
    status,
    ...(child && { childThreadId: child.id, goal: child.goal }),
    messages,
  });
}

async function readMessages(store: DesktopAppStore, session: SessionRef): Promise<ChildTranscriptMessage[]> {
  // The session has to be made ready first, since the transcript is taken from the store right
  // after.
  await ensureSessionReady(store, session);
  const transcript = store.sessions.of(session).transcript;
  return toChildTranscript(transcript, MAX_READ_THREAD_MESSAGES);
}

export async function sendMessageToThreadToolResult(
  store: DesktopAppStore,
  parent: SessionRef,
  request: { threadId: string; message: string },
): Promise<ThreadToolResult> {
  const threadId = request.threadId.trim();
  const { message } = request;
  // Errors carry the message along, so the details still show what was to be sent.
  const failed = (error: string) => threadToolError({ action: sendMessageToThreadAction, threadId, message, error });
  const target = resolveThreadTarget(store, parent, threadId);
  if (!target) return failed(`Unknown thread: ${threadId}`);
  const { sessionRef, child } = target;
  try {
    // A child gets its message through `sendFollowUp`, other threads directly. Both answer with
    // the queue, on which the wording below depends.
    const { queuedMessages } = child
      ? await sendFollowUp(store, child, message, true)
      : await sendThreadMessage(store, sessionRef, message, true);
    // An empty queue means sent. With two entries the text is `Queued message to thread c1.
    // Pending messages: 2.`; the number covers the whole queue, not just this message.
    const queuedMessageCount = queuedMessages.length;
    const status = queuedMessageCount > 0 ? 'queued' : 'sent';
    const sent = `${status === 'queued' ? 'Queued' : 'Sent'} message to thread ${threadId}.`;
    return threadToolResult(queuedMessageCount > 0 ? `${sent} Pending messages: ${queuedMessageCount}.` : sent, {
      action: sendMessageToThreadAction,
      threadId,
      ...sessionRef,
      status,
      queuedMessageCount,
      message,
    });
  } catch (error) {
    return failed(describeStoreError(error));
  }
}

/**
 * `child` is set only when the thread belongs to a child of the parent. It decides whether the
 * thread can be waited for and which way a message takes.
 */
interface ThreadTarget {
  sessionRef: SessionRef;
  child?: OrchestrationChild;
}

/** Only a thread that the parent can list can be read or written to. */
function resolveThreadTarget(store: DesktopAppStore, parent: SessionRef, threadId: string): ThreadTarget | undefined {
  const id = threadId.trim();
  if (!id) return undefined;
  // A thread can be named by its listed id, session id, child id or session key, matched exactly.
  // If several entries match, the first in listing order wins: current, then child, then
  // workspace.
  const entry = listThreadsForContext(store, parent).find((thread) =>
    [thread.threadId, thread.sessionId, thread.childThreadId, sessionKey(thread)].includes(id),
  );
  if (!entry) return undefined;
  // Entries that are no child have no `childThreadId`, so no record matches and `child` is left
  // out.
  const child = store.state.orchestrationChildren.find(({ id: childId }) => childId === entry.childThreadId);
  const sessionRef = { workspaceId: entry.workspaceId, sessionId: entry.sessionId };
  return { sessionRef, ...(child && { child }) };
}

/**
 * The position in this array is the sort rank.
 */
const relationships: readonly ThreadListEntry['relationship'][] = ['current', 'child', 'workspace'];

/** The threads of the parent's and its children's workspaces, and every child that was ever started. */
function listThreadsForContext(store: DesktopAppStore, parent: SessionRef): ThreadListEntry[] {
  const children = store.state.orchestrationChildren.filter((child) => isChildOf(child, parent));
  const workspaceIds = new Set([parent.workspaceId, ...children.map((child) => child.childWorkspaceId)]);
  // Filled while the sessions are mapped below, so it must not be read before that is done. It
  // compares by identity, which works because both passes use the same `children` array.
  const listedChildren = new Set<OrchestrationChild>();
  const sessions = store.state.workspaces
    .filter((workspace) => workspaceIds.has(workspace.id))
    .flatMap((workspace) =>
      workspace.sessions
        .filter((session) => !session.archivedAt)
        .map((session): ThreadListEntry => {
          const ref = { workspaceId: workspace.id, sessionId: session.id };
          const child = children.find((candidate) => isSessionOfChild(candidate, ref));
          if (child) {
            listedChildren.add(child);
            return entryOfChild(child);
          }
          const isCurrent = ref.workspaceId === parent.workspaceId && ref.sessionId === parent.sessionId;
          return {
            ...ref,
            threadId: session.id,
            title: session.title,
            status: session.status,
            relationship: isCurrent ? 'current' : 'workspace',
            updatedAt: session.updatedAt,
            preview: session.preview,
          };
        }),
    );
  // Children not met among the sessions, for example because theirs is archived, are added from
  // their records alone.
  const others = children.filter((child) => !listedChildren.has(child)).map(entryOfChild);
  // Sorts by relationship, then by latest update, which is why `b` comes before `a` there, and
  // then by title.
  return [...sessions, ...others].sort(
    (a, b) =>
      relationships.indexOf(a.relationship) - relationships.indexOf(b.relationship) ||
      compareTexts(b.updatedAt, a.updatedAt) ||
      a.title.localeCompare(b.title),
  );
}

/**
 * The child's own id serves as the thread id, while the session id comes along from
 * `childSessionOf`, so either one finds the entry. Without a loop the three supervision values are
 * undefined, and the list shows no gate.
 */
function entryOfChild(child: OrchestrationChild): ThreadListEntry {
  const { supervisionLoop: loop } = child;
  const entry: ThreadListEntry = {
    threadId: child.id,
    ...childSessionOf(child),
    title: child.title,
    status: child.status,
    relationship: 'child',
    updatedAt: child.updatedAt,
    preview: child.latestTranscript,
    childThreadId: child.id,
  };
  return changed(entry, {
    supervisionGate: loop?.gate,
    supervisionReason: loop?.reason,
    nextSupervisionRunAt: loop?.nextRunAt,
  });
}
