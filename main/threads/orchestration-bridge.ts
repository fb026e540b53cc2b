/*
 * Answers the agents' thread tools from the application's store. The four operations share one
 * runner, which fetches the store, waits for it to initialize and works out the calling session,
 * then hands both to the function that builds the result. Nothing is caught here, so a failure at
 * any of these steps reaches the caller as a rejected promise.
 */
import { resolve } from 'node:path';
import type { SessionRef } from '../../common/state.ts';
import type { ExtensionContext } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import type { OrchestrationRuntimeBridge } from './orchestration-tools.ts';
import type { ThreadToolResult } from '../store/child-threads/thread-tool-details.ts';
import {
  createChildThreadToolResult,
  listThreadsToolResult,
  readThreadToolResult,
  sendMessageToThreadToolResult,
} from './thread-tool-results.ts';

/** The agents' way to the one store. It is made before the store, which is asked for when a tool runs. */
export function createStoreBackedOrchestrationRuntimeBridge(
  getStore: () => DesktopAppStore,
): OrchestrationRuntimeBridge {
  const run = async (
    context: ExtensionContext,
    operation: (store: DesktopAppStore, caller: SessionRef) => Promise<ThreadToolResult>,
  ) => {
    const store = getStore();
    // The lookup of the caller reads `store.state`, so initialization has to be finished before
    // it.
    await store.initialize();
    return operation(store, sessionRefFromExtensionContext(store, context));
  };
  return {
    createChildThread: (context, request) =>
      run(context, (store, caller) => createChildThreadToolResult(store, caller, request)),
    listThreads: (context) => run(context, listThreadsToolResult),
    readThread: (context, threadId, waiting) =>
      run(context, (store, caller) => readThreadToolResult(store, caller, threadId, waiting)),
    sendMessageToThread: (context, request) =>
      run(context, (store, caller) => sendMessageToThreadToolResult(store, caller, request)),
  };
}

/** The session that a tool call comes from: listed under exactly the folder in which it works. */
function sessionRefFromExtensionContext(store: DesktopAppStore, context: ExtensionContext): SessionRef {
  const sessionId = context.sessionManager.getSessionId();
  // An empty working directory falls back to `context.cwd` as well, hence `||`. Both sides of the
  // comparison go through `resolve`, so `/work/case/` and `/work/case` count as the same folder; a
  // parent or a subfolder doesn't match.
  const folder = resolve(context.sessionManager.getCwd() || context.cwd);
  const workspace = store.state.workspaces.find(
    (candidate) => resolve(candidate.path) === folder && candidate.sessions.some((session) => session.id === sessionId),
  );
  if (!workspace) throw new Error(`Unable to resolve orchestration session for ${folder}:${sessionId}`);
  return { workspaceId: workspace.id, sessionId };
}
