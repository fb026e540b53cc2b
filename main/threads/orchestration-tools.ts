/*
 * Defines the thread tools that agents can call and passes their calls to a bridge, which does the
 * work. A tool takes its parameters as they come, has them read by the shared helpers, and calls
 * the bridge with the agent's context so that the caller can be identified. Missing input is
 * answered here, without reaching the bridge. The same definitions serve two ways in: registration
 * with an agent session, and a direct call for automation, which builds a minimal context from a
 * session in the store.
 */
import { isRecord } from '../../common/read-json.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { ExtensionContext, ExtensionFactory, ToolDefinition, ToolResult } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  createChildThreadPromptFromParams,
  createChildThreadToolName,
  listThreadsToolName,
  messageFromParams,
  readThreadAction,
  readThreadToolName,
  sendMessageToThreadAction,
  sendMessageToThreadToolName,
  threadIdFromParams,
  threadToolError,
  type ThreadToolResult,
} from '../store/child-threads/thread-tool-details.ts';

/** How a tool call reaches the application. Each operation is told the session that the agent runs in. */
export interface OrchestrationRuntimeBridge {
  createChildThread(
    context: ExtensionContext,
    request: { prompt: string; toolCallId: string },
  ): Promise<ThreadToolResult>;
  listThreads(context: ExtensionContext): Promise<ThreadToolResult>;
  /** With a signal it waits for a child until that has finished, and answers its last message alone. */
  readThread(context: ExtensionContext, threadId: string, waiting?: AbortSignal): Promise<ThreadToolResult>;
  sendMessageToThread(
    context: ExtensionContext,
    request: { threadId: string; message: string },
  ): Promise<ThreadToolResult>;
}

/** Gives every agent session the four thread tools. */
export function createOrchestrationRuntimeExtension(bridge: OrchestrationRuntimeBridge): ExtensionFactory {
  return (api) => {
    for (const tool of createOrchestrationRuntimeTools(bridge)) api.registerTool(tool);
  };
}

/**
 * Registration and automation both take their tools from this list, so the two can't drift apart.
 * The tools hold no state besides the bridge and learn the session from the context of each call.
 */
function createOrchestrationRuntimeTools(bridge: OrchestrationRuntimeBridge): ToolDefinition[] {
  return [
    {
      name: createChildThreadToolName,
      label: 'Create child thread',
      description: 'Start a separate corvelane child thread for a delegated investigation or implementation task.',
      promptSnippet: 'create_child_thread: start a separate corvelane child thread for delegated work.',
      promptGuidelines: [
        'Use create_child_thread when the user asks you to spin up, delegate to, or run a separate child thread.',
        'Keep the child prompt concrete and self-contained so the user can inspect the resulting thread.',
      ],
      parameters: objectOfTexts({ prompt: 'Concrete instructions for the child thread.' }),
      checkArguments: false,
      async execute(toolCallId, params, _signal, _onUpdate, context) {
        const prompt = createChildThreadPromptFromParams(params);
        // An empty prompt rejects the call, whereas the reading and messaging tools return an
        // error result for missing input.
        if (!prompt) throw new Error('create_child_thread requires a non-empty prompt.');
        return bridge.createChildThread(context, { prompt, toolCallId });
      },
    },
    {
      name: listThreadsToolName,
      label: 'List threads',
      description: 'List corvelane threads visible to the current workspace and parent thread.',
      promptSnippet: 'list_threads: list relevant corvelane threads for the current workspace and parent context.',
      promptGuidelines: [
        'Use list_threads before reading or messaging another corvelane thread when you need the exact thread id.',
        'Use the returned thread id with read_thread or send_message_to_thread.',
      ],
      parameters: objectOfTexts({}),
      checkArguments: false,
      execute: (_toolCallId, _params, _signal, _onUpdate, context) => bridge.listThreads(context),
    },
    {
      name: readThreadToolName,
      label: 'Read thread',
      description: 'Read a corvelane thread transcript or child thread summary by id.',
      promptSnippet: 'read_thread: read a corvelane thread transcript by id.',
      promptGuidelines: [
        'Use read_thread with a thread id returned by list_threads or create_child_thread.',
        'Prefer reading a child thread before summarizing its status back to the parent.',
        'To wait for a child thread, call read_thread once with wait: true instead of reading it again and again.',
      ],
      parameters: withWait(objectOfTexts({ thread_id: 'Thread id, child thread id, or session id to read.' })),
      checkArguments: false,
      async execute(_toolCallId, params, signal, _onUpdate, context) {
        const threadId = threadIdFromParams(params);
        // Only the boolean `true` waits: a missing `wait`, `false` or the text "true" reads the
        // thread at once.
        const isWaiting = isRecord(params) && params['wait'] === true;
        // The signal doubles as the switch for waiting, so it is withheld from an ordinary read;
        // passing it on regardless would turn that read into a wait.
        return threadId ? bridge.readThread(context, threadId, isWaiting ? signal : undefined) : missingThreadId();
      },
    },
    {
      name: sendMessageToThreadToolName,
      label: 'Send message to thread',
      description: 'Send a follow-up message to an existing corvelane thread.',
      promptSnippet: 'send_message_to_thread: send a follow-up to an existing corvelane thread.',
      promptGuidelines: [
        'Use send_message_to_thread to follow up with an existing child or sibling corvelane thread.',
        'Use a thread id returned by list_threads or create_child_thread.',
      ],
      parameters: objectOfTexts({
        thread_id: 'Thread id, child thread id, or session id to message.',
        message: 'Follow-up message to send.',
      }),
      checkArguments: false,
      async execute(_toolCallId, params, _signal, _onUpdate, context) {
        const threadId = threadIdFromParams(params);
        const message = messageFromParams(params);
        // Whatever was given goes back with the error: with the thread id `t1` and no message, the
        // result names `t1` and an empty message.
        if (!threadId || !message) return missingThreadIdOrMessage(threadId, message);
        return bridge.sendMessageToThread(context, { threadId, message });
      },
    },
  ];
}

export function missingThreadId(): ThreadToolResult {
  return threadToolError({ action: readThreadAction, threadId: '', error: 'read_thread requires a thread_id.' });
}

/**
 * The defaults turn an `undefined` argument into empty text, so the error result gets a string for
 * both fields.
 */
export function missingThreadIdOrMessage(threadId = '', message = ''): ThreadToolResult {
  const error = 'send_message_to_thread requires thread_id and message.';
  return threadToolError({ action: sendMessageToThreadAction, threadId, message, error });
}

/** An object schema whose properties are all required texts, by name and description. */
function objectOfTexts(descriptions: Record<string, string>): Record<string, unknown> {
  const properties = Object.entries(descriptions).map(([name, description]) => [name, { type: 'string', description }]);
  const required = Object.keys(descriptions);
  // Without properties, `required` is left out altogether, because spreading `false` adds nothing:
  // `{}` gives just the type and empty `properties`, while a single `prompt` adds `required:
  // ['prompt']`.
  return { type: 'object', properties: Object.fromEntries(properties), ...(required.length > 0 && { required }) };
}

/**
 * Adds an optional `wait` to a schema. `required` is copied unchanged, so a schema that demands
 * `thread_id` still demands that alone. The given schema isn't modified.
 */
function withWait(schema: Record<string, unknown>): Record<string, unknown> {
  const description =
    'Comes back when the child thread has finished or asks the user something, at the latest after ten minutes, with its status and last answer alone.';
  return { ...schema, properties: { ...(schema['properties'] as object), wait: { type: 'boolean', description } } };
}

/**
 * `params` go to the tool as they are, so malformed input can be tried too; when they are left
 * out, the tool gets `undefined`.
 */
export interface TestToolInput {
  sessionRef: SessionRef;
  toolName: string;
  params?: unknown;
  toolCallId?: string;
}

/** For automation: calls a thread tool as a session's agent would. */
export async function runOrchestrationRuntimeToolForTest(
  store: DesktopAppStore,
  bridge: OrchestrationRuntimeBridge,
  input: TestToolInput,
): Promise<ToolResult> {
  await store.initialize();
  const tool = createOrchestrationRuntimeTools(bridge).find(({ name }) => name === input.toolName);
  if (!tool) throw new Error(`Unknown orchestration runtime tool: ${input.toolName}`);
  const context = createTestExtensionContext(store, input.sessionRef);
  // Nothing else holds the controller, so this signal never aborts: a reading call with `wait:
  // true` lasts until the bridge itself ends it.
  const { signal } = new AbortController();
  // Without an id of its own a call gets one made from the tool's name, so repeated calls to one
  // tool share an id unless the caller sets `toolCallId`.
  return tool.execute(input.toolCallId ?? `test-${input.toolName}`, input.params, signal, () => undefined, context);
}

function createTestExtensionContext(store: DesktopAppStore, session: SessionRef): ExtensionContext {
  // The path is looked up only for a session that the store knows; an unknown session and an empty
  // path both end in the error below.
  const cwd = store.findSessionRecord(session) && store.getWorkspacePath(session.workspaceId);
  if (!cwd) throw new Error(`Unknown test session: ${sessionKey(session)}`);
  const nothing = () => undefined;
  const noAnswer = async () => undefined;
  // The folder is the workspace's own path, given both directly and through the session manager,
  // so a bridge that finds the caller by folder and session id arrives at this session again. The
  // dialogs answer as if dismissed: `confirm` says no, the others give nothing.
  return {
    cwd,
    sessionId: session.sessionId,
    sessionManager: { getSessionId: () => session.sessionId, getCwd: () => cwd },
    hasUI: false,
    mode: 'json',
    isIdle: () => true,
    isTrusted: () => true,
    hasPendingMessages: () => false,
    getContextUsage: nothing,
    getSystemPrompt: () => '',
    findModel: nothing,
    signal: undefined,
    abort: nothing,
    shutdown: nothing,
    compact: noAnswer,
    ui: {
      confirm: async () => false,
      input: noAnswer,
      editor: noAnswer,
      select: noAnswer,
      notify: nothing,
      setStatus: nothing,
      setWidget: nothing,
      setTitle: nothing,
      setEditorText: nothing,
    },
  };
}
