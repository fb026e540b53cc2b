/*
 * Builds the results of the thread tools and reads them back from outputs of unknown shape. A
 * result holds text for the agent and typed details for the application. The readers first check
 * the details' `action`, then pull out the request with the same functions that read a tool's
 * parameters. An output of another shape or another tool yields undefined, false or empty text.
 */
import { isRecord } from '../../../common/read-json.ts';
import type { ChildTranscriptMessage } from '../../../common/orchestration.ts';
import { firstText } from '../value-readers.ts';

/**
 * The names and results of the four thread tools. Every result says by its `action` which tool it is of, so that a
 * stored output is recognised later.
 */

export const createChildThreadToolName = 'create_child_thread';
export const listThreadsToolName = 'list_threads';
export const readThreadToolName = 'read_thread';
export const sendMessageToThreadToolName = 'send_message_to_thread';

/**
 * Stored outputs are matched against these exact strings, so changing one makes outputs saved
 * earlier unrecognisable.
 */
export const createChildThreadAction = 'corvelane_create_child_thread';
export const listThreadsAction = 'corvelane_list_threads';
export const readThreadAction = 'corvelane_read_thread';
export const sendMessageToThreadAction = 'corvelane_send_message_to_thread';

/**
 * Used to recognise refusals: an action that is missing here is never reported as refused, even
 * when its details carry an error.
 */
const threadActions: ReadonlySet<string> = new Set([
  createChildThreadAction,
  listThreadsAction,
  readThreadAction,
  sendMessageToThreadAction,
]);

/** Whether a new child had answered its first prompt when the tool came back, or was still at it. */
export type InitialPromptDeliveryStatus = 'responded' | 'running';

export interface ThreadListEntry {
  threadId: string;
  workspaceId: string;
  sessionId: string;
  title: string;
  status: string;
  relationship: 'current' | 'child' | 'workspace';
  updatedAt: string;
  preview: string;
  childThreadId?: string;
  supervisionGate?: string;
  supervisionReason?: string;
  nextSupervisionRunAt?: string;
}

/**
 * Told apart by `action`, and then by whether `error` is there; listing has no error form. The
 * error forms repeat the request, such as the thread id and the message, so that it can still be
 * read from a refused call.
 */
export type ThreadToolDetails =
  | {
      action: typeof createChildThreadAction;
      prompt: string;
      childThreadId: string;
      childWorkspaceId: string;
      childSessionId: string;
      title: string;
      deliveryStatus: InitialPromptDeliveryStatus;
    }
  | { action: typeof createChildThreadAction; prompt: string; error: string }
  | { action: typeof listThreadsAction; threads: readonly ThreadListEntry[] }
  | {
      action: typeof readThreadAction;
      threadId: string;
      workspaceId: string;
      sessionId: string;
      title: string;
      status: string;
      childThreadId?: string;
      goal?: string;
      messages: readonly ChildTranscriptMessage[];
    }
  | { action: typeof readThreadAction; threadId: string; error: string }
  | {
      action: typeof sendMessageToThreadAction;
      threadId: string;
      workspaceId: string;
      sessionId: string;
      status: 'queued' | 'sent';
      queuedMessageCount: number;
      message: string;
    }
  | { action: typeof sendMessageToThreadAction; threadId: string; message: string; error: string };

export interface ThreadToolResult {
  content: { type: 'text'; text: string }[];
  details: ThreadToolDetails;
}

/**
 * The text is what the agent reads; the details are what the functions below look at when the
 * output comes back.
 */
export function threadToolResult(text: string, details: ThreadToolDetails): ThreadToolResult {
  return { content: [{ type: 'text', text }], details };
}

/** The agent reads the error as the result's text. */
export function threadToolError(details: Extract<ThreadToolDetails, { error: string }>): ThreadToolResult {
  // The error stands in both places: as text for the agent, and in the details, where
  // isRefusedThreadTool looks for it.
  return threadToolResult(details.error, details);
}

// Requests, read from a tool's parameters or from the details of a finished call. Models don't keep to the schema, so
// other usual names count too.

export function createChildThreadPromptFromParams(params: unknown): string | undefined {
  return firstText(params, ['prompt']);
}

/**
 * Parameters may say `thread_id` while the details of a finished call say `threadId`. Accepting
 * both lets one function serve requests and stored outputs.
 */
export function threadIdFromParams(params: unknown): string | undefined {
  return firstText(params, ['thread_id', 'threadId', 'id']);
}

export function messageFromParams(params: unknown): string | undefined {
  return firstText(params, ['message', 'text']);
}

/**
 * Works for a refused call too, since both forms of these details hold the prompt.
 */
export function createChildThreadPromptFromToolOutput(output: unknown): string | undefined {
  return createChildThreadPromptFromParams(detailsOfAction(output, createChildThreadAction));
}

/**
 * A listing has no request text to recover, so the answer is only whether the output is one.
 */
export function listThreadsRequestedFromToolOutput(output: unknown): boolean {
  return detailsOfAction(output, listThreadsAction) !== undefined;
}

export function readThreadIdFromToolOutput(output: unknown): string | undefined {
  return threadIdFromParams(detailsOfAction(output, readThreadAction));
}

export function sendMessageToThreadFromToolOutput(output: unknown): { threadId: string; message: string } | undefined {
  const details = detailsOfAction(output, sendMessageToThreadAction);
  const threadId = threadIdFromParams(details);
  const message = messageFromParams(details);
  // Both parts are needed: with the thread id or the message missing or empty, there is no request
  // to show.
  return threadId && message ? { threadId, message } : undefined;
}

/**
 * Checks each level before reading it, because an output is unknown data and may have no details
 * at all.
 */
export function toolOutputDetails(output: unknown): Record<string, unknown> | undefined {
  const details = isRecord(output) ? output['details'] : undefined;
  return isRecord(details) ? details : undefined;
}

/** A thread tool that was refused comes back like any other, and says so in its details. */
export function isRefusedThreadTool(output: unknown): boolean {
  // The empty object stands in for missing details, so that taking the fields apart doesn't throw.
  const { action, error } = toolOutputDetails(output) ?? {};
  // An `error` field alone isn't enough: another tool may have one in its details as well.
  const isOfThreads = typeof action === 'string' && threadActions.has(action);
  return isOfThreads && typeof error === 'string';
}

/**
 * Joins the text parts by line breaks and passes over the rest: the texts "a" and "b" with an
 * image between them give "a" and "b" on two lines. Without a content list the result is empty.
 */
export function toolOutputText(output: unknown): string {
  const content = isRecord(output) ? output['content'] : undefined;
  const parts: unknown[] = Array.isArray(content) ? content : [];
  return parts
    .map((part) => (isRecord(part) && part['type'] === 'text' ? part['text'] : undefined))
    .filter((text): text is string => typeof text === 'string' && text !== '')
    .join('\n');
}

/**
 * The action must match exactly, so details of one thread tool are never read as those of another.
 */
function detailsOfAction(output: unknown, action: string): Record<string, unknown> | undefined {
  const details = toolOutputDetails(output);
  return details?.['action'] === action ? details : undefined;
}
