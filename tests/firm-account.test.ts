/*
 * Runs the program against a local managed service that plays the firm: it signs the lawyer in,
 * hands out models and counts runs. A helper sets up one case, the service, a stand-alone browser
 * and the app; the tests then act through the two interfaces the page exposes and compare what the
 * window says with what the service recorded. They cover sign-in and payment, refusals, an outage
 * in the middle of an answer, an unusable address and no address at all. Test order doesn't
 * matter, as each test sets up its own.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { patience, startApp } from './support/app.ts';
import { ask, readConversation } from './support/case-window.ts';
import { startManagedService } from './support/managed-service.ts';
import { outsideBrowser } from './support/outside-browser.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/** The program of a firm with a managed service, and one case. */
async function start(address?: string) {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-firm-'));
  const folder = join(root, '买卖合同纠纷');
  await mkdir(folder);
  await writeFile(join(folder, '合同.txt'), '货款五万元。');
  // Started even when the app is given another address, so that a test can show that no request
  // reached it.
  const service = await startManagedService();
  const browser = await outsideBrowser(join(root, 'browser'));
  const app = await startApp({
    workspaces: [folder],
    env: { ...browser.env, CORVELANE_SERVICE_URL: address ?? service.url },
  });
  onTestFinished(async () => {
    // The app goes first, while its service still answers, and the folder last, when nothing
    // writes into it any more.
    await app.stop();
    await service.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return { root, folder, service, browser, app, page: await app.page() };
}

/**
 * Asks the program anew on each call, so it can be polled for a change.
 */
const account = (page: Page) => page.evaluate(async () => (await legalApp.bootstrap()).account);

async function signIn(page: Page) {
  // Only begins the login. The outside browser completes it, so the status is polled until it says
  // success.
  await page.evaluate(() => legalApp.beginBrowserLogin());
  await vi.waitFor(async () => expect((await account(page)).authorization.status).toBe('success'), patience);
}

const newThread = (page: Page) =>
  page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    await corvelaneApp.createSession({ workspaceId: workspaces[0]!.id });
  });

/**
 * Comes back without waiting for the model; whoever needs the answer or the refusal has to poll
 * for it.
 */
const submit = (page: Page, text: string) => page.evaluate((text) => corvelaneApp.submitComposer(text), text);

/** Which files below these folders hold one of the tokens. */
async function filesWith(tokens: readonly string[], folders: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const folder of folders) {
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      // A file that vanishes or can't be read between listing and reading is passed over instead
      // of ending the search.
      const bytes = entry.isFile() ? await readFile(path).catch(() => undefined) : undefined;
      // The raw bytes are searched, so a token is also found inside a binary file such as a
      // database.
      if (bytes && tokens.some((token) => bytes.includes(token))) found.push(path);
    }
  }
  return found;
}

test('A lawyer signs in with the browser and asks; the firm’s model answers and the run is paid for once', async () => {
  const { service, page, browser, app } = await start();
  await signIn(page);
  // The browser writes down what it shows when it ends.
  await vi.waitFor(async () => expect(await browser.page()).toContain('授权已收到，请返回 Corvelane。'), patience);
  expect(await account(page)).toMatchObject({ user: { name: '林律师', firmName: '恒信律师事务所', used: 0 } });
  await newThread(page);
  service.models.script('货款为五万元。');
  expect(await ask(page, '货款多少？')).toBe('货款为五万元。');
  // The lists must match in length too: one run, and it ended once. The count of used runs then
  // goes from 0 to 1.
  await vi.waitFor(() => expect(service.runs).toMatchObject([{ kind: 'conversation', ends: ['completed'] }]), patience);
  expect((await account(page)).user).toMatchObject({ used: 1 });

  const artifacts = [{ kind: 'draft', title: '法律意见', body: '应当付款。' }];
  // Two answers for one run: the model first calls the tool that saves the draft, and then closes
  // with a sentence.
  service.models.script({ pieces: [{ tool: 'save_result', arguments: { facts: [], artifacts } }] }, '已保存。');
  await page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    const { id } = await legalApp.project(workspaces[0]!.id);
    await legalApp.run(id, 'draft', '起草法律意见');
  });
  await vi.waitFor(() => expect(service.runs[1]).toMatchObject({ kind: 'draft', ends: ['completed'] }), patience);

  await page.evaluate(() => legalApp.logout());
  await vi.waitFor(() => expect(service.revoked).toHaveLength(1), patience);
  // Signs in again after the logout, so that tokens of both sign-ins are searched for. They may
  // stand in one file of the home folder, and nowhere in the user data or the output.
  await signIn(page);
  const places = [app.userDataDir, app.home];
  expect(await filesWith(service.issued, places)).toEqual([join(app.home, 'auth.json')]);
  expect(service.issued.filter((token) => app.output().includes(token))).toEqual([]);
});

test('What the firm refuses stands at the composer in its own words, and the message can be sent again', async () => {
  const { service, page } = await start();
  await newThread(page);
  // Sends a text and gives back the reason together with the words in the composer, as soon as
  // both are there. A refused message must not cost the lawyer what was typed.
  const refused = async (text: string) => {
    await submit(page, text);
    return vi.waitFor(async () => {
      const { lastError, composerDraft } = await page.evaluate(() => corvelaneApp.getState());
      // The reason may be told a moment before the words are back.
      expect([lastError, composerDraft].every(Boolean)).toBe(true);
      return [lastError, composerDraft];
    }, patience);
  };
  expect(await refused('货款多少？')).toEqual(['请通过浏览器登录', '货款多少？']);
  await page.waitForSelector('.activity.is-error button ::-p-text(Sign in with browser)');
  await signIn(page);
  // What the sign-in has mended doesn't stand there any more.
  expect(await page.evaluate(async () => (await corvelaneApp.getState()).lastError)).toBeUndefined();
  service.refusal = '本月任务额度已用完，请联系管理员。';
  expect(await refused('货款多少？')).toEqual([service.refusal, '货款多少？']);
  // The first question of a new conversation, too; and its thread says why, also to whoever comes back to it.
  const first = await page.evaluate(async () => {
    const {
      workspaces,
      selectedWorkspaceId: workspaceId,
      selectedSessionId: sessionId,
    } = await corvelaneApp.getState();
    const rootWorkspaceId = workspaces[0]!.id;
    await corvelaneApp.setActiveView('new-thread');
    const state = await corvelaneApp.startThread({ rootWorkspaceId, environment: 'local', prompt: '时效过了吗？' });
    // Turns to the earlier thread at once, so the new one has to keep its reason and its words
    // until somebody selects it again.
    await corvelaneApp.selectSession({ workspaceId, sessionId });
    return { workspaceId: state.selectedWorkspaceId, sessionId: state.selectedSessionId };
  });
  await vi.waitFor(async () => {
    // Selecting the thread is itself the question here: the state it returns carries the draft of
    // that thread. It is repeated until the refusal has come in.
    const { composerDraft } = await page.evaluate((ref) => corvelaneApp.selectSession(ref), first);
    expect(composerDraft).toBe('时效过了吗？');
  }, patience);
  await page.waitForSelector(`.activity.is-error ::-p-text(${service.refusal})`);
  // The first refusal has to be lifted, or it would hide the one for the missing model.
  service.refusal = undefined;
  service.model = { configured: false };
  expect(await refused('货款多少？')).toEqual(['管理员尚未配置模型，请联系管理员', '货款多少？']);
  // None of the refused messages got as far as a model.
  expect(service.models.requests).toEqual([]);
});

test('The service goes away in the middle of an answer: the answer comes when it is back', async () => {
  const { service, page } = await start();
  await signIn(page);
  await newThread(page);
  // The answer begins and then doesn't end by itself. The open answer is awaited below, so the
  // service goes away in the middle of it and not before.
  service.models.script({ pieces: ['货款为'], endless: '五万元。' });
  await submit(page, '货款多少？');
  await vi.waitFor(() => expect(service.models.openAnswers()).toBe(1), patience);
  // While an answer is running the account can't be left, and the sign-in stays as it was.
  await expect(page.evaluate(() => legalApp.logout())).rejects.toThrow(
    '请等待材料处理或取消正在运行的任务后再切换账号',
  );
  await service.goAway('refuse');
  await vi.waitFor(async () => {
    expect((await readConversation(page)).notices).toContain(
      'The model service broke off the connection. Trying again in 2 s.',
    );
  }, patience);
  // The list of cases comes from this computer and is there without the service.
  expect(await page.evaluate(async () => (await legalApp.list()).length)).toBe(1);
  // The first answer is for the repeated request, the second for the question after it. Both are
  // laid out before the service returns, because the next attempt may follow immediately.
  service.models.script('货款为五万元。', '已付三万元。');
  // The computer may have slept meanwhile, longer than a token lasts.
  service.endAccess();
  await service.comeBack();
  await vi.waitFor(async () => {
    // One answer, and a whole one: the broken beginning 货款为 must not stay behind beside it.
    expect(await readConversation(page)).toMatchObject({ running: 0, answers: ['货款为五万元。'] });
  }, patience);
  expect(await ask(page, '已付多少？')).toBe('已付三万元。');
  // Two questions, two runs, each ended once. The interruption has neither opened a further run
  // nor closed the first one early.
  await vi.waitFor(
    () => expect(service.runs.map(({ ends }) => ends)).toEqual([['completed'], ['completed']]),
    patience,
  );
  expect((await account(page)).user?.id).toBe('lin');
});

test('With an address that can’t be used the program starts, and says why no model works', async () => {
  // Plain HTTP to a host that isn't this computer. The program has to start all the same and give
  // the reason in the thread and in the account.
  const { page, service } = await start('http://firm.example');
  await newThread(page);
  await submit(page, '货款多少？');
  const lastError = () => page.evaluate(async () => (await corvelaneApp.getState()).lastError);
  await vi.waitFor(async () => expect(await lastError()).toBe('账号服务必须使用 HTTPS'), patience);
  expect((await account(page)).authorization).toEqual({ status: 'error', message: '账号服务必须使用 HTTPS' });
  expect(service.requests).toEqual([]);
});

test('Without a service nobody is asked for an account, and nothing is sent anywhere', async () => {
  const { page, service } = await start('');
  await newThread(page);
  expect(await account(page)).toMatchObject({ serviceUrl: '', user: null, authorization: { status: 'idle' } });
  expect((await page.evaluate(() => legalApp.getGraphActivationStatus())).ownerId).toBe('local');
  expect(await page.evaluate(() => corvelaneApp.managedModels)).toBe(false);
  // A login that is asked for all the same is refused with a reason, and still no request goes
  // out.
  await expect(page.evaluate(() => legalApp.beginBrowserLogin())).rejects.toThrow('尚未配置账号服务');
  expect(service.requests).toEqual([]);
});
