/*
 * Takes a case that was begun without the graph over into it and checks that nothing changes on
 * the way. The agent first saves an analysis, the graph is switched on, and a restart carries the
 * switch out. Then the agent adds a stage through the graph tools and a generated plan adds its
 * own. The case read before the switch supplies the id and the contents that later steps compare
 * with.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { ask, openCaseThread } from './support/case-window.ts';
import { startModelServer } from './support/model-server.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/**
 * Reads the case of the first workspace, the only one here, through the same request before and
 * after the switch.
 */
const readCase = (page: Page) =>
  page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    return legalApp.project(workspaces[0]!.id);
  });

test('The case graph is switched on, takes the case over, and the agent and a plan work in it', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-graph-'));
  const folder = join(root, '租赁纠纷');
  await mkdir(folder);
  await writeFile(join(folder, '合同.txt'), '月租金五千元。');
  const server = await startModelServer();
  // The second start must find the data of the first, or there would be no case to take over.
  const places = { userDataDir: join(root, 'data'), home: join(root, 'home') };
  let app: RunningApp | undefined = await startApp({ ...places, workspaces: [folder] });
  onTestFinished(async () => {
    await app?.stop();
    await server.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  let page = await app.page();
  await openCaseThread(page, server.baseUrl, '租赁纠纷');
  server.respond(({ tools, messages }) => {
    if (tools.length === 0) return '标题';
    // A tool result as the last message means that the analysis has been handed in, so the turn
    // ends. Otherwise the tool is called.
    const last = messages.at(-1)!;
    if (last.role === 'tool') return '已保存。';
    const artifacts = [{ kind: 'analysis', title: '租金分析', body: '租金五千元。' }];
    return { pieces: [{ tool: 'save_result', arguments: { facts: [], artifacts } }] };
  });
  expect(await ask(page, '分析')).toBe('已保存。');
  // Read after the analysis was saved, so the comparison covers an artifact as well as the
  // document.
  const before = await readCase(page);

  expect(await page.evaluate(() => legalApp.getGraphActivationStatus())).toMatchObject({
    enabled: false,
    canEnable: true,
  });
  // Switching on only records the wish; the running program asks for a restart.
  expect(await page.evaluate(() => legalApp.enableCaseGraph())).toMatchObject({ needsRestart: true });
  await app.stop();
  app = await startApp({ ...places, workspaces: [folder] });
  page = await app.page();
  const status = await page.evaluate(async () => {
    // The first request about a case carries the wish out.
    await legalApp.list();
    return legalApp.getGraphActivationStatus();
  });
  // One case existed, so exactly one must have been taken over.
  expect(status).toMatchObject({ enabled: true, migratedCases: 1 });
  const { documents, artifacts } = before;
  // The same id, documents and artifacts have to come back, now read with the graph switched on.
  expect(await readCase(page)).toMatchObject({ id: before.id, documents, artifacts });

  // Replaces the first script. A request that offers save_case_flow comes from the plan; others
  // with tools come from the conversation, which reads the graph, applies a change and reports.
  server.respond(({ tools, messages }) => {
    if (tools.length === 0) return '标题';
    const results = messages
      .slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
      .filter(({ role }) => role === 'tool');
    if (tools.includes('save_case_flow')) {
      if (results.length > 0) return '好了。';
      const stages = [
        { title: '阅卷', tasks: [{ title: '核对合同' }] },
        { title: '起草', after: [0], tasks: [{ title: '写起诉状' }] },
      ];
      return { pieces: [{ tool: 'save_case_flow', arguments: { stages } }] };
    }
    if (results.length === 0) return { pieces: [{ tool: 'case_graph_read', arguments: {} }] };
    if (results.length === 1) {
      // A change names the state it was based on, so the number is taken from the result just
      // read: "commit":12 gives 12.
      const commit = Number(/"commit":(\d+)/.exec(results[0]!.text)![1]);
      // The parent is the case itself, whose id is still the one from before the switch.
      const changes = [{ op: 'createNode', kind: 'stage', parentId: before.id, data: { title: '调解' } }];
      return {
        pieces: [{ tool: 'case_graph_apply', arguments: { expectedCaseCommit: commit, reason: '新增阶段', changes } }],
      };
    }
    // The answer is the tool's own result, so the expectation below sees whether the change was
    // really saved.
    return results[1]!.text;
  });
  expect(await ask(page, '加一个调解阶段')).toContain('"saved":true');
  const flow = await page.evaluate((id) => legalApp.graphGenerateFlow(id, ''), before.id);
  // Kind and title together, such as “stage 调解”, so a task of the same name would not pass for a
  // stage.
  const titles = flow.nodes.map(({ kind, revision }) => `${kind} ${revision.data.title}`);
  // The contract, the agent's stage and the plan's nodes must stand side by side. Order and
  // further nodes do not matter.
  expect(titles).toEqual(expect.arrayContaining(['material 合同.txt', 'stage 调解', 'stage 起草', 'task 写起诉状']));
  // After the agent and the plan are done, no grant may be left over.
  const grants = await page.evaluate((id) => legalApp.graphGrants(id), before.id);
  expect(grants).toEqual([]);
  expect((await readCase(page)).runs.at(-1)).toMatchObject({ status: 'completed' });
});
