import type { ExtensionFactory } from '../../../runtime-driver/src/types.ts';
import { isManagedMode } from '../../store/managed-mode.ts';
import type { LegalBridge } from '../legal-bridge.ts';
import { failedCaseToolResult } from '../agent/policy/execution-policy.ts';
import { createCaseTools } from '../agent/tools/case-tools.ts';
import { CaseThread, type ThreadSurroundings } from './case-thread.ts';
import { startManagedSession } from '../owners/managed-session.ts';

/**
 * Makes every agent session a thread of its project's case. Sessions may be loaded before the case side is there, so the
 * bridge is asked for when it is needed.
 */
export function createLegalThreadExtension(getBridge: () => LegalBridge | undefined): ExtensionFactory {
  /** What was last said of each case's folder. */
  const told = new Map<string, string | undefined>();
  const surroundings: ThreadSurroundings = {
    getBridge,
    tellNotice({ snapshot, notice }, tell) {
      if (notice !== undefined && told.get(snapshot.id) !== notice) notice.split('\n').forEach(tell);
      told.set(snapshot.id, notice);
    },
  };
  return (api) => {
    const thread = new CaseThread(api, surroundings);
    const tools = createCaseTools(() => thread.toolContext(), thread.isCancelled, undefined, {
      includeGraphTools: true,
    });
    thread.toolNames = tools.map(({ name }) => name);
    for (const tool of tools) api.registerTool(tool);

    api.on('tool_call', async ({ toolName, addedBy, input }) => {
      const reason = await thread.refusalOf(toolName, addedBy);
      if (reason !== undefined) return { block: true, reason };
      thread.noteWriting(toolName, input);
      return undefined;
    });
    api.on('tool_result', ({ details }) => (failedCaseToolResult(details) ? { isError: true } : undefined));
    api.on('agent_end', () => thread.endTurn());
    api.on('message_end', async ({ message }) => {
      const completed = await thread.completed(message);
      return completed && { message: completed };
    });
    api.on('session_start', async (_event, context) => {
      thread.start(context);
      if (isManagedMode()) await startManagedSession(api, context.sessionId, getBridge()?.firm);
    });
    api.on('session_shutdown', async (_event, { sessionId }) => {
      await thread.endTurn(true);
      // A service that is away must not hold up the end of the thread.
      getBridge()
        ?.account.endModelRun(sessionId, 'cancelled')
        .catch(() => undefined);
    });
    api.on('before_agent_start', async ({ systemPrompt }, context) => ({
      systemPrompt: await thread.beginTurn(systemPrompt, context),
    }));
  };
}
