/*
 * Runs the case workflows against a local model server that answers from a script, and checks what
 * is left in the stored matter: run status, log, results and document states. openRuns builds the
 * usual setting of server, driver and case folder, and ties their closing to the end of the test.
 * Analyses and drafts go on after the call returns, so their tests wait with ended; rewrites and
 * repeated scans are checked straight from the returned matter. The last two tests replace the
 * driver or the services to look at the choice of model and at the time limit.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Matter } from '../../../../common/case.ts';
import type { TaskSessionOptions } from '../../../../runtime-driver/src/task-session.ts';
import { createTestDriver, partsFor } from '../../../../runtime-driver/src/testing/test-driver.ts';
import { type ModelAnswer, startModelServer } from '../../../../tests/support/model-server.ts';
import { openCaseSide } from '../../testing/open-case-side.ts';
import { refreshState } from '../../../store/rebuild.ts';
import { recogniseText } from './recognise-text.ts';
import type { WorkflowServices } from './workflow-services.ts';

/** A case with one document, and a model that answers from a script. */
async function openRuns() {
  const server = await startModelServer();
  const { driver, end } = await createTestDriver(partsFor(server, 'chat'));
  const side = await openCaseSide({ driver });
  // Closed from the user's side inwards: the bridge, then the driver, and last the server they
  // talk to.
  onTestFinished(async () => {
    await side.bridge.close();
    await end();
    await server.close();
  });
  // Written before syncFiles, which brings it into the case; without a readable document a run is
  // refused.
  await writeFile(join(side.folder, '合同.txt'), '月租金五千元。');
  const { id } = await side.legal.syncFiles((await side.legal.project('case')).id);
  /** The last run, when it has ended. */
  const ended = () =>
    vi.waitFor(async () => {
      // Polls because run resolves while the status is still running; a failed expectation makes
      // waitFor try again.
      const run = (await side.legal.get(id)).runs.at(-1)!;
      expect(run.status).not.toBe('running');
      return run;
    });
  return { ...side, id, server, ended };
}

/**
 * Cites the document's first anchor, so it needs a matter that is already synced. A kind such as
 * 'md' is refused by the tool, which the failure cases below make use of.
 */
const saving = (matter: Matter, kind = 'analysis'): ModelAnswer => ({
  pieces: [
    {
      tool: 'save_result',
      arguments: { facts: [], artifacts: [{ kind, body: `租金五千元[[${matter.documents[0]!.anchors[0]!.id}]]。` }] },
    },
  ],
});

test('An analysis reads the case, saves its result and keeps a log; another can’t begin meanwhile', async () => {
  const { legal, id, server, ended } = await openRuns();
  const matter = await legal.get(id);
  // One answer for each turn of the model: a search, a save, then closing words without a tool,
  // which end the run.
  server.script({ pieces: [{ tool: 'case_search', arguments: { query: '租金' } }] }, saving(matter), '已保存。');
  // Both begin without waiting for each other. The first call takes the case, so the draft is
  // refused; allSettled keeps that refusal from failing the test.
  const starts = await Promise.allSettled([legal.run(id, 'analyze', '分析租金'), legal.run(id, 'draft', '起草')]);
  expect(starts.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(await ended()).toMatchObject({ kind: 'analyze', status: 'completed' });
  const { runs, artifacts } = await legal.get(id);
  // The greeting, one line for each tool started, then the model's text. The turns that hold just
  // a tool call add no text of their own.
  expect(runs[0]!.events.map(({ text }) => text)).toEqual([
    '正在沿用 Corvelane 的模型配置读取案件材料。',
    '正在检索案件材料',
    '正在保存成果草稿',
    '已保存。',
  ]);
  // The script gave no title, so this one was supplied when the result was saved.
  expect(artifacts).toMatchObject([{ kind: 'analysis', title: '案情分析报告' }]);
  expect(server.requests[0]!.system).toContain('宿主当前的执行策略：{"mode":"yolo"');

  // The refusal comes after the case was claimed, so the start has to free it again.
  await expect(legal.run(id, 'analyze', ' ')).rejects.toThrow('任务要求不能为空，且不能超过 10000 字符');
  // The instruction is empty too, yet the kind is what gets reported, because it is checked first.
  await expect(legal.run(id, 'other' as 'draft', '')).rejects.toThrow('未知工作流');
});

// Scripts are functions of the matter because a saved result must cite an anchor id that exists
// once the case is open. The last two rows differ by one valid save, which clears the failed one
// and turns the run from failed to completed.
test.each<[string, (matter: Matter) => ModelAnswer[], object]>([
  ['nothing was saved', () => ['看过了。'], { status: 'failed', error: '模型未保存成果；请补充要求后重试。' }],
  [
    'the model refused',
    () => [{ status: 401, error: 'Wrong key' }],
    { status: 'failed', error: expect.stringMatching(/sign-in|key/) },
  ],
  [
    'a result was refused and not saved again',
    (matter) => [saving(matter, 'md'), '好了。'],
    { status: 'failed', error: '成果操作尚未完成：save_result；已保存内容保留，可重试关联或保存。' },
  ],
  ['the second try saved it', (matter) => [saving(matter, 'md'), saving(matter), '好了。'], { status: 'completed' }],
])('A run ends as its work did: %s', async (_case, script, expected) => {
  const { legal, id, server, ended } = await openRuns();
  server.script(...script(await legal.get(id)));
  await legal.run(id, 'analyze', '分析');
  expect(await ended()).toMatchObject(expected);
  // The case is free for the next one.
  await expect(legal.cancel(id)).resolves.toMatchObject({ id });
});

test('“Read only” ends the run of that case; a stage that waits for the lawyer ends it too', async () => {
  const { legal, id, server, ended } = await openRuns();
  // An answer without end keeps the run open until something else stops it.
  server.script({ endless: '……' });
  await legal.run(id, 'analyze', '分析');
  // Waits until the model is really answering, so the policy changes in the middle of a run and
  // not before it.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(1));
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'any' });
  expect(await ended()).toMatchObject({ status: 'cancelled' });

  const stage = (stageId: string) => ({
    pieces: [{ tool: 'case_stage_enter', arguments: { stageId, title: stageId } }],
  });
  // The case is now collaborative. The first stage is entered and the second is left pending,
  // which ends the run as waiting. Nothing was saved, and that is no failure here.
  server.script(stage('阅卷'), stage('起草'));
  await legal.run(id, 'draft', '起草');
  expect(await ended()).toMatchObject({ status: 'waiting' });
  expect((await legal.get(id)).executionPolicy?.pendingStage?.title).toBe('起草');
});

test('A passage is rewritten with its sources, or stays as it was', async () => {
  const { legal, server } = await openRuns();
  const demo = await legal.demo('missing');
  // The lawyer's own order waits for no stage.
  await legal.setExecutionPolicy(demo.id, { mode: 'collaborative', commandPermission: 'any' });
  const artifact = demo.artifacts.find(({ kind }) => kind === 'timeline')!;
  const [mark] = /\[\[[^\]]+\]\]/.exec(artifact.body)!;
  // The end lies just past the closing brackets of the first citation, so the range from 0 holds
  // it whole. One character less, as in the next call, cuts through it; 3 to 3 selects nothing.
  const end = artifact.body.indexOf(mark) + mark.length;
  await expect(legal.rewrite(demo.id, artifact.id, 0, end - 1, '更简洁')).rejects.toThrow('引用需要完整选中');
  await expect(legal.rewrite(demo.id, artifact.id, 3, 3, '更简洁')).rejects.toThrow('请选择已保存成果中的有效片段');

  // This answer leaves out the citation. The call still resolves: the failure is on the run, and
  // the number of artifacts is unchanged.
  server.sideAnswer = '双方签约。';
  const refused = await legal.rewrite(demo.id, artifact.id, 0, end, '更简洁');
  expect(refused.runs.at(-1)).toMatchObject({ status: 'failed', error: expect.stringContaining('遗漏了原引用') });
  expect(refused.artifacts).toHaveLength(demo.artifacts.length);

  // The citation is kept this time, so it is the stop for length alone that fails the run.
  server.sideAnswer = { pieces: [`双方签约${mark}，`], stop: 'length' };
  const cutOff = await legal.rewrite(demo.id, artifact.id, 0, end, '更简洁');
  expect(cutOff.runs.at(-1)).toMatchObject({ status: 'failed', error: expect.stringContaining('长度上限') });

  // The code fence and blank lines around the answer must not reach the stored text.
  server.sideAnswer = `\n\`\`\`\n双方签约${mark}。\n\`\`\`\n`;
  const rewritten = await legal.rewrite(demo.id, artifact.id, 0, end, '更简洁');
  expect(rewritten.runs.at(-1)).toMatchObject({ kind: 'rewrite', status: 'completed' });
  // A rewrite adds an artifact that points to its parent. What followed the selected range is
  // carried over unchanged.
  expect(rewritten.artifacts.at(-1)).toMatchObject({
    parentId: artifact.id,
    body: `双方签约${mark}。${artifact.body.slice(end)}`,
  });
});

test('A scan is read by a model that can see', async () => {
  const { legal, server, folder, id } = await openRuns();
  await writeFile(join(folder, '收据.png'), Buffer.from('iVBORw0KGgo=', 'base64'));
  const scanned = (await legal.syncFiles(id)).documents.find(({ format }) => format === 'png')!;
  expect(scanned.status).toBe('needs-ocr');
  // A page cut off by the length limit counts as failed and leaves no anchors, so half a text
  // can't be cited.
  server.sideAnswer = { pieces: ['收到五'], stop: 'length' };
  const cutOff = (await legal.retryDocument(id, scanned.id)).documents.find((document) => document.id === scanned.id)!;
  expect(cutOff).toMatchObject({ status: 'failed', anchors: [], error: expect.stringContaining('长度上限') });
  server.sideAnswer = '【整页无法辨认】';
  // The same document is tried again after each failure, so a failed state must not block another
  // attempt.
  expect((await legal.retryDocument(id, scanned.id)).documents).toContainEqual(
    expect.objectContaining({ id: scanned.id, status: 'failed', error: expect.stringContaining('无法识别') }),
  );
  server.sideAnswer = '```text\n收到五千元。\n```';
  const { documents } = await legal.retryDocument(id, scanned.id);
  const read = documents.find((document) => document.id === scanned.id)!;
  expect(read).toMatchObject({ status: 'ready', anchors: [{ text: '收到五千元。', label: '原图 · OCR 待核对' }] });
  // Shows that the picture itself went along with the last request.
  expect(server.requests.at(-1)?.messages.at(-1)?.images).toBe(1);
});

test('Scans and passages go to the model of their own case, whatever the windows show meanwhile', async () => {
  const asked: unknown[] = [];
  // Records which model was asked for and then fails. The choice of model is all that counts here,
  // and both callers take the failure without rejecting.
  const createTaskSession = async ({ model }: TaskSessionOptions) => {
    asked.push(model?.modelId);
    throw new Error('Nobody answers.');
  };
  const { legal, bridge, application, driver, folder } = await openCaseSide({ driver: { createTaskSession } });
  driver.addWorkspace(join(folder, '../other'), { workspaceId: 'other' });
  const choose = (workspaceId: string, modelId: string) =>
    driver.runtimeSupervisor.setProjectDefaultModel({ workspaceId, path: folder }, { provider: 'firm', modelId });
  // The same folder gets a different default in each workspace, and the window then shows the
  // other one. Had the selection been followed, 'large' would turn up in the list below.
  await choose('case', 'own');
  await choose('other', 'large');
  await refreshState(application, { selectedWorkspaceId: 'other' });
  await writeFile(join(folder, '收据.png'), Buffer.from('iVBORw0KGgo=', 'base64'));
  const { id, documents } = await legal.syncFiles((await legal.project('case')).id);
  await legal.retryDocument(id, documents[0]!.id);
  const { store } = await bridge.forPath(folder);
  const letter = { id: 'letter', kind: 'draft', title: '函', body: '请付款。', status: 'draft' } as const;
  // Put straight into the store, because no model answers in this test that could write a draft.
  await store.mutate(id, ({ artifacts }) => artifacts.push({ ...letter, createdAt: '', basedOnRevision: 0 }));
  await legal.rewrite(id, 'letter', 0, 2, '更简洁');
  // One entry for the scan and one for the passage, both with the case's own model.
  expect(asked).toEqual(['own', 'own']);
});

test('A model that is silent for too long is given up; one that writes slowly isn’t', async () => {
  const server = await startModelServer();
  const { driver, end, folder } = await createTestDriver(partsFor(server, 'chat'));
  onTestFinished(async () => {
    await end();
    await server.close();
  });
  const account = {
    reserve: async () => undefined,
    finish: async () => undefined,
    modelOptions: async () => undefined,
  };
  // Holds just the parts that reading a scan touches; the cast stands in for the rest.
  const services = {
    store: { root: folder, get: async () => ({}) },
    account,
    driver,
    selection: async () => ({}),
  } as unknown as WorkflowServices;
  const recognise = () => recogniseText(services, 'case', 'iVBORw0KGgo=', 'image/png', 1500);
  // The two pauses add up to 1,800 ms, more than the patience of 1,500, but each is 900. Every
  // piece of text starts the wait anew, so the answer is read to its end.
  server.sideAnswer = { pieces: ['收', { wait: 900 }, '到', { wait: 900 }, '五元'] };
  expect(await recognise()).toBe('收到五元');
  // The promise never settles, so no text comes and the wait runs out.
  server.sideAnswer = { pieces: [{ wait: new Promise(() => undefined) }] };
  await expect(recognise()).rejects.toThrow('模型服务长时间没有应答');
  // Giving up must also abort the request, or the server would keep an answer open that nobody
  // reads.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(0));
});
