/*
 * Completes the transcript row of a thread tool once the runtime reports it finished. The output
 * is first checked for a ready result; if it only states a request, the request is carried out
 * through the store and its result takes that place. The row then gets a one-line description
 * along with the full text and details. Child records are projected again only after the row is
 * rewritten, so that the projection works on the final row.
 */
import type { SessionRef } from '../../common/state.ts';
import type { ToolItem } from '../../common/transcript.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { upsertToolRow } from '../store/timeline.ts';
import { firstText } from '../store/value-readers.ts';
import { projectOrchestrationChildren } from '../store/child-threads/child-projection.ts';
import { hasOrchestrationParentSession } from '../store/child-threads/child-records.ts';
import { missingThreadId, missingThreadIdOrMessage } from './orchestration-tools.ts';
import {
  createChildThreadAction,
  createChildThreadPromptFromToolOutput,
  createChildThreadToolName,
  listThreadsAction,
  listThreadsRequestedFromToolOutput,
  listThreadsToolName,
  readThreadAction,
  readThreadIdFromToolOutput,
  readThreadToolName,
  sendMessageToThreadAction,
  sendMessageToThreadFromToolOutput,
  sendMessageToThreadToolName,
  toolOutputDetails,
  toolOutputText,
} from '../store/child-threads/thread-tool-details.ts';
import {
  createChildThreadToolResult,
  listThreadsToolResult,
  readThreadToolResult,
  sendMessageToThreadToolResult,
} from './thread-tool-results.ts';
import { describeStoreError } from '../store/describe-error.ts';
import { withSessionError } from '../store/errors.ts';

type ToolFinished = Extract<SessionEvent, { type: 'toolFinished' }>;

/**
 * Gives the row of a finished thread tool its final text. An output that already holds the result is only worded anew;
 * one that merely describes a request is carried out here. Answers whether the row was one of these.
 */
export async function handleOrchestrationThreadToolResult(
  store: DesktopAppStore,
  event: ToolFinished,
): Promise<boolean> {
  const { sessionRef: parent, callId, output } = event;
  // A failed call gets no row lookup, so the answer is false and its row is left alone. The same
  // happens when the row isn't in the transcript.
  const row = event.success ? findToolRow(store, parent, callId) : undefined;
  const result = row && (await finalResult(store, parent, row, output));
  if (!result) return false;
  rewriteRow(store, parent, callId, result);
  // What the parent read and said is evidence about its children.
  const { orchestrationChildren } = store.state;
  // The children are read from the state only now, since carrying out the request may have
  // replaced them.
  if (row.toolName !== createChildThreadToolName && hasOrchestrationParentSession(orchestrationChildren, parent)) {
    store.changeState({ orchestrationChildren: projectOrchestrationChildren(store) });
  }
  return true;
}

/**
 * `text` is kept as the row's output, while the row's one-line description is worded from
 * `details`.
 */
interface FinalResult {
  text: string;
  details: Record<string, unknown>;
}

async function finalResult(
  store: DesktopAppStore,
  parent: SessionRef,
  row: ToolItem,
  output: unknown,
): Promise<FinalResult | undefined> {
  // Computed before the switch so that a ready result takes precedence: without that, a message
  // already sent would be sent a second time.
  const final = readFinalResult(output);
  switch (row.toolName) {
    case createChildThreadToolName: {
      const prompt = createChildThreadPromptFromToolOutput(output);
      // Without a prompt there is nothing to create, and the row stays as it is. Reading and
      // sending differ: they put a result about the missing values in the row.
      return final ?? (prompt ? createRequestedChild(store, parent, prompt, row.callId) : undefined);
    }
    case listThreadsToolName:
      // This check comes before `final`, so it applies to outputs with a finished list too.
      if (!listThreadsRequestedFromToolOutput(output)) return undefined;
      return final ?? readFinalResult(await listThreadsToolResult(store, parent));
    case readThreadToolName: {
      const threadId = readThreadIdFromToolOutput(output);
      return (
        final ?? readFinalResult(threadId ? await readThreadToolResult(store, parent, threadId) : missingThreadId())
      );
    }
    case sendMessageToThreadToolName: {
      const request = sendMessageToThreadFromToolOutput(output);
      return (
        final ??
        readFinalResult(
          request ? await sendMessageToThreadToolResult(store, parent, request) : missingThreadIdOrMessage(),
        )
      );
    }
    default:
      return undefined;
  }
}

/**
 * Creating a child can throw. The error is then recorded on the parent's session and also returned
 * as a result, so the row ends with the message instead of staying a bare request.
 */
async function createRequestedChild(
  store: DesktopAppStore,
  parent: SessionRef,
  prompt: string,
  toolCallId: string,
): Promise<FinalResult> {
  try {
    const { details } = await createChildThreadToolResult(store, parent, { prompt, toolCallId });
    return { text: describeDetails({ ...details }), details: { ...details } };
  } catch (error) {
    await withSessionError(store, parent, error);
    const message = describeStoreError(error);
    return { text: message, details: { action: createChildThreadAction, prompt, error: message } };
  }
}

/** The result in a tool's output; nothing when the output only asks for something. */
function readFinalResult(output: unknown): FinalResult | undefined {
  const details = toolOutputDetails(output);
  return details && isFinal(details) ? { text: toolOutputText(output), details } : undefined;
}

/**
 * A request and its result can name the same action, so the test is for a field that comes with
 * the outcome. Details with the read action and just a `threadId` are a request; with `messages:
 * []` they are final, as an empty array counts. An error text settles it for any action.
 */
function isFinal(details: Record<string, unknown>): boolean {
  if (typeof details['error'] === 'string') return true;
  switch (details['action']) {
    case createChildThreadAction:
      return typeof details['childThreadId'] === 'string';
    case listThreadsAction:
      return Array.isArray(details['threads']);
    case readThreadAction:
      return Array.isArray(details['messages']);
    case sendMessageToThreadAction:
      return details['status'] === 'queued' || details['status'] === 'sent';
    default:
      return false;
  }
}

/** One line for the row. */
function describeDetails(details: Record<string, unknown>): string {
  // Takes the first of the fields that holds a text, in the order given, so a title is preferred
  // to a prompt or an id.
  const named = (...fields: string[]) => firstText(details, fields) ?? 'unknown';
  if (typeof details['error'] === 'string') return details['error'];
  switch (details['action']) {
    case createChildThreadAction:
      return `Started a child conversation: ${named('title', 'prompt')}`;
    case listThreadsAction: {
      const count = Array.isArray(details['threads']) ? details['threads'].length : 0;
      return count === 1 ? 'Listed 1 conversation' : `Listed ${count} conversations`;
    }
    case readThreadAction:
      return `Read a conversation: ${named('title', 'threadId')}`;
    case sendMessageToThreadAction:
      return `${details['status'] === 'queued' ? 'Queued' : 'Sent'} a message to a conversation: ${named('threadId')}`;
    default:
      return 'Done with another conversation';
  }
}

function findToolRow(store: DesktopAppStore, session: SessionRef, callId: string): ToolItem | undefined {
  const transcript = store.sessions.of(session).transcript;
  // Searches from the end, so the latest row wins if a call id occurs twice.
  return transcript.findLast((item): item is ToolItem => item.kind === 'tool' && item.callId === callId);
}

/** The event's handler publishes the timeline afterwards. */
function rewriteRow(store: DesktopAppStore, session: SessionRef, callId: string, result: FinalResult): void {
  // The tool call itself succeeded, but carrying out its request may have failed, so the error
  // status is taken from the details and not from the event.
  const { text, details } = result;
  upsertToolRow(store.sessions.of(session), callId, {
    status: typeof details['error'] === 'string' ? 'error' : undefined,
    detail: describeDetails(details),
    output: { content: [{ type: 'text', text }], details },
  });
}
