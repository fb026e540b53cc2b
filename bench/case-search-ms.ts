/*
 * Runs the agent's search tool over a large case with an execution policy behind it, and returns a
 * median over repeated calls in milliseconds.
 */
import { AgentExecutionPolicyService } from '../main/case/agent/policy/execution-policy.ts';
import { createCaseTools } from '../main/case/agent/tools/case-tools.ts';
import { openLargeCase } from './large-case.ts';
import { medianMs } from './large-store.ts';

/** One search of the agent through 100,000 passages, with every check that stands before a tool. */
export async function measure(): Promise<number> {
  const { id, store, end } = await openLargeCase();
  const snapshot = await store.get(id);
  const publish = () => undefined;
  const policy = new AgentExecutionPolicyService(store, publish);
  const tools = createCaseTools(async () => ({ store, snapshot, publish, policy, graph: undefined }));
  const search = tools.find(({ name }) => name === 'case_search')!;
  const started = performance.now();
  // The first call is timed apart, so that whatever it alone has to load stays out of the median.
  await search.execute('first', { query: '逾期 违约金' });
  console.error(`case-search-ms: the first search of a case took ${(performance.now() - started).toFixed(0)} ms`);
  const median = await medianMs(30, async () => {
    const { content } = await search.execute('call', { query: '逾期 违约金' });
    // A quick but incomplete search would spoil the figure, so an answer must report 25,000 hits,
    // a quarter of the passages.
    if (!content[0].text.startsWith('{"total":25000,')) throw new Error(content[0].text.slice(0, 200));
  });
  await end();
  return median;
}
