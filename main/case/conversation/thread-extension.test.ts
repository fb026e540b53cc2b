import { execFileSync } from 'node:child_process';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Matter } from '../../../common/case.ts';
import type { OrchestrationChild } from '../../../common/orchestration.ts';
import type { ExtensionContext, ExtensionHooks, ToolDefinition } from '../../../runtime-driver/src/types.ts';
import type { CaseGraphChange } from '../../../common/graph-records.ts';
import { caseGraph } from '../graph/open-case-graph.ts';
import { CaseFiles } from '../files/case-files.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import { setProjectTrust } from '../../store/configuration.ts';
import { refreshState } from '../../store/rebuild.ts';
import { createWorktree } from '../../threads/worktrees.ts';
import { openCaseSide } from '../testing/open-case-side.ts';
import { promptWithCase } from './system-prompt.ts';
import { createLegalThreadExtension } from './thread-extension.ts';

/** A thread of the project "case", as the runtime driver leads it. */
async function openThread(options: Parameters<typeof openCaseSide>[0] = {}) {
  const side = await openCaseSide(options);
  const hooks: Partial<ExtensionHooks> = {};
  // Holds `case_graph_read` from the start, so that a test can see `begin` take it away.
  let active = ['read', 'case_graph_read'];
  const controller = new AbortController();
  const notices: string[] = [];
  const tools: ToolDefinition[] = [];
  // Hooks and tools all get this same object, so a test that changes its `cwd` or `signal` moves
  // the thread to another folder or gives it a fresh signal.
  const context = {
    cwd: side.folder,
    sessionId: 'thread',
    signal: controller.signal,
    // Trips the controller the test holds, which makes an abort by the extension visible. An
    // aborted signal stays aborted.
    abort: () => controller.abort(),
    ui: { notify: (message: string) => void notices.push(message) },
  } as unknown as ExtensionContext;
  await createLegalThreadExtension(() => side.bridge)({
    on: (name, handler) => void (hooks[name] = handler),
    registerTool: (tool) => void tools.push(tool),
    registerCommand: () => undefined,
    getActiveTools: () => active,
    // Copies the list, so that later changes to the caller's array don't alter what counts as
    // active.
    setActiveTools: (names) => void (active = [...names]),
    registerProvider: () => undefined,
    setModel: async () => true,
    setThinkingLevel: () => undefined,
  });
  return {
    ...side,
    hooks,
    context: context as { cwd: string; signal: AbortSignal },
    controller,
    notices,
    // Goes straight to `execute`, past the `tool_call` hook: a refusal doesn't stop it, and no
    // path is noted as being written. A name that wasn't registered throws.
    call: (toolName: string, input: unknown) =>
      tools.find(({ name }) => name === toolName)!.execute('1', input, controller.signal, () => undefined, context),
    activeTools: () => active,
    // Begins a turn and gives the whole system prompt. The state of the case is JSON on its last
    // line, which is why tests parse from the last line break.
    begin: async () => {
      const answer = await hooks.before_agent_start!({ systemPrompt: 'BASE' }, context);
      return (answer as { systemPrompt: string }).systemPrompt;
    },
    end: () => hooks.agent_end!({}, context),
    /** Why the tool may not run. */
    refusal: async (toolName: string, addedBy: 'application' | 'extension' = 'application', input: object = {}) => {
      // Undefined means that the tool may run. The hook then also notes what the tool is about to
      // write, so some tests call this only for that effect and ignore the answer.
      const answer = await hooks.tool_call!({ toolCallId: '1', toolName, addedBy, input }, context);
      return (answer as { reason?: string } | undefined)?.reason;
    },
    // Gives the text as the thread leaves it: the rewritten one, or the original where the hook
    // answers nothing.
    finish: async (text: string, stopReason = 'stop') => {
      const message = { role: 'assistant', content: [{ type: 'text', text }], stopReason };
      const answer = await hooks.message_end!({ message }, context);
      return (answer as { message: typeof message } | undefined)?.message.content[0]!.text ?? text;
    },
  };
}

test('No tool runs before the case is there, and none that writes once the lawyer has said so', async () => {
  const { begin, refusal, end, legal, controller, activeTools } = await openThread();
  expect(await refusal('read')).toBe('案件上下文尚未就绪');
  const prompt = await begin();
  expect(prompt).toMatch(/^BASE\n\n你是 Corvelane 律所办案助手。/);
  expect(activeTools()).toEqual(expect.arrayContaining(['bash', 'case_search']));
  expect(activeTools()).not.toContain('case_graph_read');
  expect(await refusal('bash')).toBeUndefined();

  const { id } = await legal.project('case');
  await legal.setExecutionPolicy(id, { mode: 'yolo', commandPermission: 'read-only' });
  // The abort may come after the policy has been saved, so it is waited for rather than expected
  // at once.
  await vi.waitFor(() => expect(controller.signal.aborted).toBe(true));
  expect(await refusal('bash')).toBe('当前案件只允许读取，命令及写入已由宿主阻止。');
  expect(await refusal('read')).toBeUndefined();
  // Who added a tool counts, not its name: `read` of the application has just been allowed, while
  // a `read` added by an extension is refused.
  for (const name of ['read', 'case_search', 'case_stage_enter']) {
    expect(await refusal(name, 'extension')).toContain('只允许读取');
  }
  await end();
  expect(await refusal('read')).toBe('案件上下文尚未就绪');
});

test('A separate copy may do no more than its project, and a thread no more than the one that started it', async () => {
  const { begin, refusal, context, folder, legal, application, driver, controller, write } = await openThread();
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  git('init', '-q');
  // The identity is given with the command, so the commit doesn't depend on the machine's git
  // settings. Empty as it is, it gives the worktree a commit to start from.
  git('-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '-qm', 'start', '--allow-empty');
  await setProjectTrust(application, 'case', true);
  const project = await legal.project('case');
  const { selectedWorkspaceId, workspaces } = await createWorktree(application, { workspaceId: 'case' });
  // Has to be set before `begin`, so that the turn belongs to the copy and not to the main folder.
  context.cwd = workspaces.find(({ id }) => id === selectedWorkspaceId)!.path;
  await begin();
  expect(await refusal('bash')).toBeUndefined();

  // It stops what is running in the copy, too, and what the copy shows is what holds.
  await legal.setExecutionPolicy(project.id, { mode: 'collaborative', commandPermission: 'read-only' });
  await vi.waitFor(() => expect(controller.signal.aborted).toBe(true));
  expect(await refusal('bash')).toBe('当前案件只允许读取，命令及写入已由宿主阻止。');
  const copy = await legal.project(selectedWorkspaceId);
  expect(copy.executionPolicy).toMatchObject({ mode: 'collaborative', commandPermission: 'read-only' });
  // The main folder is at `read-only`, so `any` for the copy would be looser and is rejected.
  const looser = legal.setExecutionPolicy(copy.id, { mode: 'collaborative', commandPermission: 'any' });
  await expect(looser).rejects.toThrow('工作副本的执行方式不能比主目录宽松');

  await write('elsewhere/信.txt', '你好');
  const elsewhere = join(folder, '..', '..', 'elsewhere');
  driver.addWorkspace(elsewhere, { workspaceId: 'elsewhere' });
  await refreshState(application);
  // The first signal was aborted by the change of policy above, so the thread gets a new one along
  // with the new folder.
  Object.assign(context, { cwd: elsewhere, signal: new AbortController().signal });
  await begin();
  expect(await refusal('bash')).toBeUndefined();
  // `thread` is the session id in the context, so this makes the thread a child of a session in
  // the read-only copy. Its own project still allows commands, as the line before has shown; the
  // refusal below can only come from the parent.
  const parent = { parentWorkspaceId: selectedWorkspaceId, parentSessionId: 'parent' };
  const child = { childSessionId: 'thread', ...parent, evidence: [] };
  application.changeState({ orchestrationChildren: [child as unknown as OrchestrationChild] });
  await begin();
  expect(await refusal('bash')).toBe('当前案件只允许读取，命令及写入已由宿主阻止。');
});

test('What an agent was moving when it was stopped is not left as work in progress', async () => {
  const { begin, call, end, folder, legal, refusal } = await openThread();
  await writeFile(join(folder, '合同.txt'), '租金五千元。');
  await begin();
  const { id } = await legal.project('case');
  const [file] = (await legal.get(id)).files!;
  const operations = [{ fileId: file!.id, toPath: '证据/合同.txt' }];
  // Not awaited, so that the turn ends while the move is still under way. Awaiting it here would
  // test a finished move instead.
  const moving = call('organize_case_files', { title: '整理', operations });
  await end();
  await moving;
  const { tasks } = await legal.fileHistory(id);
  expect(tasks.map(({ status }) => status)).not.toContain('running');
  // The interrupted move stays in the history as one task; it is neither lost nor entered twice.
  expect(tasks).toHaveLength(1);

  // Nor when the folder can't be looked through at the end.
  await begin();
  // Called for its side effect: the thread notes a file being written in this turn.
  await refusal('write', 'application', { path: '摘要.md' });
  await call('organize_case_files', { title: '改回', operations: [{ fileId: file!.id, toPath: '合同.txt' }] });
  // Set up only after the call, so that the single rejection is left for `end`. The error must
  // reach the caller, and the tasks must be settled all the same.
  vi.spyOn(CaseFiles.prototype, 'sync').mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(end()).rejects.toThrow('The disk is full.');
  const { tasks: all } = await legal.fileHistory(id);
  expect(all.map(({ status }) => status)).not.toContain('running');
});

test('A prompt tells of each file once, whatever it went through, and of what nobody can read', async () => {
  const { begin, folder, notices } = await openThread();
  await writeFile(join(folder, '意见.txt'), '第一稿');
  await writeFile(join(folder, '坏.docx'), 'not a document');
  await begin();
  await writeFile(join(folder, '意见.txt'), '第二稿');
  // 52,428,801 bytes, one more than 50 MiB. The file appears in neither list, only in the folder
  // notice.
  await writeFile(join(folder, '录像.pdf'), Buffer.alloc(50 * 1024 * 1024 + 1));
  await writeFile(join(folder, '证言.rtf'), '{\\rtf1 }');
  const prompt = await begin();
  const state = JSON.parse(prompt.slice(prompt.lastIndexOf('\n'))) as Record<'documents' | 'otherFiles', string[]> & {
    folderNotice: string;
  };
  expect(state.otherFiles).toEqual(['证言.rtf']);
  const fileId = expect.any(String);
  expect(state.documents).toEqual([
    { name: '坏.docx', fileId, status: 'failed', error: expect.stringContaining('已损坏'), category: 'evidence' },
    // Whoever read the first version is told that there is another.
    { name: '意见.txt', fileId, status: 'ready', category: 'evidence', versionId: fileId },
  ]);
  expect(state.folderNotice).toContain('录像.pdf');
  // The lawyer is told once, not at every question.
  await begin();
  // Three turns have begun, yet there is one entry: the extension remembers the last notice of
  // each case. It passes a notice on line by line, so the match also shows that this one has a
  // single line.
  expect(notices).toEqual([state.folderNotice]);

  await rm(join(folder, '意见.txt'));
  const later = await begin();
  const { documents, removed } = JSON.parse(later.slice(later.lastIndexOf('\n'))) as Record<string, unknown[]>;
  // The broken document is the one that remains; the deleted file is given by name.
  expect([documents!.length, removed]).toEqual([1, ['意见.txt']]);
});

test('A task that is selected goes with one message, and on with the next where its stage had to be released', async () => {
  // Set before the thread is opened, and taken back even if the test fails, so that other tests
  // don't see it.
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { legal, begin, end, call } = await openThread({ graphs: caseGraph });
  const { id } = await legal.project('case');
  // Each title gives a stage and a task below it, four changes in all. The stage's id is its
  // title, which is what `turn` passes as `stageId`.
  const changes = ['阅卷', '起诉'].flatMap((title): CaseGraphChange[] => [
    { op: 'createNode', id: title, kind: 'stage', data: { title } },
    { op: 'createNode', id: `${title}的任务`, kind: 'task', parentId: title, data: { title: `${title}的任务` } },
  ]);
  await legal.graphChange(id, { expectedCaseCommit: 0, reason: '计划', changes });
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'any' });
  // Keeps the rest of the saved layout and changes only the selection, for the conversation whose
  // id is the thread's session.
  const select = async (selectedNodeId: string, at: number) =>
    legal.graphSaveLayout(id, { ...(await legal.graphGetLayout(id)), selectedNodeId }, [], {
      conversation: 'thread',
      at,
    });
  /** What is selected in the next turn, which enters a stage. */
  const turn = async (stageId: string) => {
    const told = /"selectedNode":\{"id":"([^"]+)"/.exec(await begin())?.[1];
    await call('case_stage_enter', { stageId, title: stageId });
    await end();
    return told;
  };
  await select('阅卷的任务', 1);
  // The elements are evaluated from left to right, so these are two turns in succession: the first
  // is told of the task and uses up the selection.
  expect([await turn('阅卷'), await turn('阅卷')]).toEqual(['阅卷的任务', undefined]);
  await select('起诉的任务', 2);
  expect(await turn('起诉')).toBe('起诉的任务');
  await legal.approveExecutionStage(id, '起诉');
  // The stage had to be approved after the turn before, so the selection was kept: it is told once
  // more, and then it is gone.
  expect([await turn('起诉'), await turn('起诉')]).toEqual(['起诉的任务', undefined]);
});

test('A draft that the lawyer has deleted is none that the agent could go on with', async () => {
  const { begin, call, folder } = await openThread();
  // Begins a new turn at each call, so the list reflects the folder as it is then.
  const titles = async () => {
    const prompt = await begin();
    const { artifacts } = JSON.parse(prompt.slice(prompt.lastIndexOf('\n'))) as { artifacts: { title: string }[] };
    return artifacts.map(({ title }) => title);
  };
  await begin();
  const artifacts = ['催款函', '起诉状'].map((title) => ({ kind: 'draft', title, body: '请付款。' }));
  await call('save_result', { facts: [], artifacts });
  expect(await titles()).toEqual(['催款函', '起诉状']);
  // The saved draft lies in the folder as a Word file named after its title; deleting that is
  // enough to take the draft out of the next prompt.
  await rm(join(folder, '文书', '催款函.docx'));
  expect(await titles()).toEqual(['起诉状']);
});

test('A case of thousands of papers leaves room for the question, and says that there are more', () => {
  const documents = Array.from({ length: 3000 }, (_, number) => ({
    id: `${number}`,
    name: `${number}.pdf`,
    status: 'ready',
  }));
  // Holds only what the prompt needs here, hence the cast.
  const snapshot = { documents, facts: [], artifacts: [] } as unknown as Matter;
  const otherFiles = Array.from({ length: 80 }, (_, number) => `${number}.eml`);
  const prompt = promptWithCase('', { snapshot, otherFiles } as unknown as ProjectCaseContext, undefined);
  expect(prompt.length).toBeLessThan(80_000);
  expect(prompt).toContain('"2999.pdf"');
  // 3000 documents less 2000 leaves 1000 in the list. They are taken from the end, as `2999.pdf`
  // above shows.
  expect(prompt).toContain('另有 2000 份较早的文件未在此列出');
  // Of 80 other files, 50 are listed and 30 only counted.
  expect(prompt).toContain('另有 30 份 otherFiles 未在此列出');
});

test('Links to files lead to the version that was there, and what the agent wrote becomes a document', async () => {
  const { begin, finish, folder, legal } = await openThread();
  await writeFile(join(folder, '合同.txt'), '租金五千元。');
  await begin();
  await writeFile(join(folder, '起诉 状 (1).md'), '请求支付租金。');
  // The same file is linked percent-encoded and in angle brackets, with blanks and parentheses in
  // its name. A path that leaves the folder and a web address must come through unchanged.
  const answer = await finish(
    '见[诉状](起诉%20状%20(1).md)、[诉状](<起诉 状 (1).md>)、[合同](./合同.txt)、[外面](../秘密.txt)、[网页](https://a.b/c.pdf)。',
  );
  const { id } = await legal.project('case');
  const { files = [] } = await legal.get(id);
  const [contract, draft] = ['合同.txt', '起诉 状 (1).md'].map((name) => files.find((file) => file.name === name)!);
  const link = (file: typeof draft) => `corvelane-file:${file!.id}:${file!.currentVersionId}`;
  expect(answer).toBe(
    `见[诉状](${link(draft)})、[诉状](${link(draft)})、[合同](${link(contract)})、[外面](../秘密.txt)、[网页](https://a.b/c.pdf)。`,
  );
  // The contract was there when the turn began and stays material; the draft appeared during the
  // turn.
  expect([draft!.role, contract!.role]).toEqual(['document', 'material']);
});

test('An invented source gives way to a remark; one of another case of the owner stays', async () => {
  const { begin, finish, legal } = await openThread();
  await begin();
  const other = await legal.demo('complete');
  await legal.syncFiles(other.id);
  const known = `[[${other.documents[0]!.anchors[0]!.id}]]`;
  // Swaps the passage number at the end for 999, so the document exists but the passage doesn't.
  const invented = known.replace(/\d+\]\]$/, '999]]');
  expect(await finish(`已付清${invented}，见${known}，[[注]]。`)).toBe(`已付清（无此来源），见${known}，[[注]]。`);
  // The remark follows the language of the sentence; a Chinese name in an English one doesn't make
  // it Chinese.
  expect(await finish(`All of it was paid by 沐泽 ${invented}.`)).toBe('All of it was paid by 沐泽 (no such source).');
});

test("A citation with a file's id means the version that is current", async () => {
  const { begin, finish, folder, legal } = await openThread();
  await writeFile(join(folder, '合同.txt'), '租金五千元。');
  await begin();
  const [file] = (await legal.project('case')).files!;
  // A passage id is a document id, a hyphen and a number. Only the part before the hyphen is
  // replaced, so the citation still points to passage 1.
  expect(await finish(`租金五千元[[${file!.id}-1]]。`)).toBe(`租金五千元[[${file!.currentVersionId}-1]]。`);
});

test('An answer that was cut off inside a citation cites no other passage', async () => {
  const { begin, finish, folder, legal } = await openThread();
  // Twelve lines make twelve passages, so that the id ending in `-1` is also the beginning of the
  // one ending in `-12`.
  await writeFile(join(folder, '合同.txt'), Array.from({ length: 12 }, (_, at) => `第 ${at + 1} 条`).join('\n'));
  await begin();
  const [document] = (await legal.project('case')).documents;
  const [first, twelfth] = [`${document!.id}-1`, `${document!.id}-12`];
  // Cut off after `-1`, the citation could have been going to say `-12`, so it is dropped, while
  // the complete one before it stays.
  expect(await finish(`第十二条[[${twelfth}]]，首条[[${first}`, 'length')).toBe(`第十二条[[${twelfth}]]，首条`);
  expect(await finish(`首条 ${first}`, 'aborted')).toBe('首条');
  // The same bare id after a regular stop is taken as complete and gets its brackets.
  expect(await finish(`首条 ${first}`)).toBe(`首条 [[${first}]]`);
});

test('What an agent writes is its own, linked or not, and what the lawyer adds meanwhile stays evidence', async () => {
  const { begin, refusal, finish, end, folder, legal, write } = await openThread();
  await begin();
  const { id } = await legal.project('case');
  // Notes the path as the agent's before the file is there. The two calculations below are written
  // without this, so only the links in the answer make them documents.
  await refusal('write', 'application', { path: '起草稿.txt' });
  await writeFile(join(folder, '起草稿.txt'), '请求支付租金。');
  await legal.importFiles(id, [await write('outside/收据.txt', '收到五万元。')]);
  await writeFile(join(folder, '计算.txt'), '五万元');
  await writeFile(join(folder, '计算.xlsx'), '五万元');
  expect(await finish('见[收据](材料/收据.txt)、[计算](计算.txt)和[表](计算.xlsx)。')).toContain('corvelane-file:');
  await end();
  const rolesOf = async () => {
    const { files = [] } = await legal.syncFiles(id);
    // Takes the origin of the latest version, since a file keeps its role while its versions may
    // come from different hands.
    return Object.fromEntries(files.map(({ name, role, versions }) => [name, [role, versions.at(-1)!.origin]]));
  };
  const roles = {
    '收据.txt': ['material', 'received'],
    '计算.txt': ['document', 'received'],
    '计算.xlsx': ['document', 'received'],
  };
  expect(await rolesOf()).toEqual({ ...roles, '起草稿.txt': ['document', 'agent'] });
  await writeFile(join(folder, '起草稿.txt'), '律师改过的请求。');
  // The lawyer's edit adds a version of external origin, but the file remains a document.
  expect(await rolesOf()).toEqual({ ...roles, '起草稿.txt': ['document', 'external'] });
});

test.skipIf(process.platform === 'win32')(
  'whoever sent the folder can’t fill the question with its names',
  async () => {
    const { begin, folder } = await openThread();
    const before = (await begin()).length;
    // 15 names of 250 characters and 14 slashes make 3,764 characters. With three more names of
    // 240 or more below, the path exceeds the 4,096 that Linux accepts.
    const deep = join(folder, Array.from({ length: 15 }, () => 'x'.repeat(250)).join('/'));
    // Registered before the tree is made, so that a script that fails halfway is cleaned up too.
    onTestFinished(() => void execFileSync('rm', ['-r', join(folder, 'x'.repeat(250))]));
    // Below that no path is short enough to be opened.
    const script = 'mkdir -p "$1" && cd "$1" && for i in $(seq 100); do echo > "$i.msg"; mkdir -p "$i$2/$2/$2"; done';
    // The empty argument becomes `$0`, so the deep path is `$1` and the long name `$2`.
    execFileSync('bash', ['-c', script, '', deep, 'y'.repeat(240)]);
    // A hundred messages at that depth would take over 370,000 characters if their paths were
    // listed in full.
    expect((await begin()).length).toBeLessThan(before + 20_000);
  },
);
