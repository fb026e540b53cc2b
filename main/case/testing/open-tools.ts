/*
 * Gives a test the agent's tools over an opened case, to be called by name as a model calls them.
 * `openTools` fills the folder, has it scanned and hands the case to `openToolsOf`, which builds
 * the tools on that case's own store and publishing. Whenever the tools ask for their context, it
 * is put together anew from the stored matter, with `surroundings` laid over it.
 */
import { randomUUID } from 'node:crypto';
import type { CaseGraphOperations } from '../record/case-graph.ts';
import { type OpenCase, openCase } from './open-case.ts';
import { AgentExecutionPolicyService } from '../agent/policy/execution-policy.ts';
import { createCaseTools } from '../agent/tools/case-tools.ts';
import type { GuardedTool } from '../agent/tools/case-tool.ts';
import type { CaseToolContext, CaseToolResult } from '../agent/tools/tool-context.ts';

export interface OpenTools extends OpenCase {
  policy: AgentExecutionPolicyService;
  tools: GuardedTool[];
  /** What the next calls find as their context, beside the case itself. */
  surroundings: Partial<CaseToolContext>;
  call: (name: string, input: unknown, callId?: string) => Promise<CaseToolResult>;
  /** The result of a call as the model reads it. */
  ask: <Answer>(name: string, input: unknown) => Promise<Answer>;
}

/** The tools of a case whose folder holds these files. */
export async function openTools(contents: Readonly<Record<string, string>> = {}): Promise<OpenTools> {
  const opened = await openCase();
  for (const [path, text] of Object.entries(contents)) await opened.write(path, text);
  // Until this scan the files lie only on the disk; the tools should find them registered.
  await opened.files.sync(opened.id);
  return openToolsOf(opened);
}

/**
 * `graph` reaches only the tools' context. The store keeps the graph it was opened with, if any.
 */
export function openToolsOf(opened: OpenCase, graph?: CaseGraphOperations): OpenTools {
  const { store, id } = opened;
  const publish = opened.files.publish;
  const policy = new AgentExecutionPolicyService(store, publish);
  const actor = { kind: 'agent', id: 'thread', sessionId: 'thread', accountId: 'local' } as const;
  // Change this object in place: the context spreads this very one, so a new object put into the
  // result's `surroundings` would have no effect. Its entries win, even over `snapshot`.
  const surroundings: Partial<CaseToolContext> = { actor };
  const getContext = async () => ({
    store,
    snapshot: await store.get(id),
    publish,
    graph,
    policy,
    ...surroundings,
  });
  const tools = createCaseTools(getContext, undefined, undefined, { includeGraphTools: true });
  // Each call gets an id of its own unless one is given, so a repeated call needs the same
  // `callId` twice.
  const call = async (name: string, input: unknown, callId: string = randomUUID()) => {
    const tool = tools.find((tool) => tool.name === name);
    if (!tool) throw new Error(`There is no tool ${name}.`);
    return tool.execute(callId, input);
  };
  return {
    ...opened,
    policy,
    tools,
    surroundings,
    call,
    async ask(name, input) {
      // Reads the first piece of content as JSON; for a tool that answers in plain words this
      // rejects, and `call` is the one to use.
      return JSON.parse((await call(name, input)).content[0].text);
    },
  };
}
