/*
 * Tests what must hold between windows, against foreign pages, after a sudden end and for a path
 * typed by hand. Each test takes its program from `startWithThreads`: one project with two
 * threads, and a `start` that runs the program again over the same folders. For two windows,
 * `watch` leaves notes in the page's global `seen`, which the test reads from outside; it has to
 * run before the events that are to be noted.
 */
import { mkdir, mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { SessionRef } from '../common/state.ts';
import type { SelectedTranscript } from '../common/transcript.ts';
import { patience, type RunningApp, startApp } from './support/app.ts';
import { startModelServer } from './support/model-server.ts';
import { pressNamed } from './support/press.ts';

declare const corvelaneApp: CorvelaneApp;
/**
 * Exists in a page only once `watch` has run there; reading it earlier throws.
 */
declare const seen: { drafts: string[]; texts: string[] };

async function startWithThreads() {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-windows-'));
  const workspace = join(folder, '张某诉王某');
  await mkdir(workspace);
  const places = { userDataDir: join(folder, 'data'), home: join(folder, 'home') };
  // Holds each program that was started, so the clean-up reaches the second one too when a test
  // starts again.
  const apps: RunningApp[] = [];
  const start = async () => {
    const app = await startApp({ ...places, workspaces: [workspace] });
    apps.push(app);
    return { app, page: await app.page() };
  };
  onTestFinished(async () => {
    await Promise.all(apps.map((app) => app.stop()));
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const { app, page } = await start();
  const threads = await page.evaluate(async () => {
    const { selectedWorkspaceId: workspaceId } = await corvelaneApp.getState();
    const create = async (title: string) => {
      const { selectedSessionId: sessionId } = await corvelaneApp.createSession({ workspaceId, title });
      return { workspaceId, sessionId };
    };
    // One after the other, because each id is read from the selection that the creation answers.
    // The second thread is made last, so it is the one the window shows afterwards.
    return [await create('first'), await create('second')] as const;
  });
  return { app, page, threads, start };
}

/** Notes what the page is told from now on. */
const watch = (page: Page) =>
  page.evaluate(() => {
    const texts = (transcript: SelectedTranscript | null) =>
      transcript?.transcript.flatMap((row) => (row.kind === 'message' ? row.text : [])) ?? [];
    // Drafts pile up, while texts are replaced by those of the newest transcript. `seen` is this
    // same object, so later changes are visible from outside.
    const notes: typeof seen = { drafts: [], texts: [] };
    Object.assign(globalThis, { seen: notes });
    corvelaneApp.onStateChanged((state) => notes.drafts.push(state.composerDraft));
    corvelaneApp.onSelectedTranscriptChanged((transcript) => (notes.texts = texts(transcript)));
  });
const select = (page: Page, thread: SessionRef) =>
  page.evaluate(async (ref) => (await corvelaneApp.selectSession(ref)).selectedSessionId, thread);
const draftOf = (page: Page) => page.evaluate(async () => (await corvelaneApp.getState()).composerDraft);

test('two windows: streamed text reaches the right one, drafts both, and closing one loses nothing', async () => {
  const server = await startModelServer();
  onTestFinished(() => server.close());
  const { app, page: first, threads } = await startWithThreads();
  await first.keyboard.down('Control');
  await first.keyboard.press('n');
  await first.keyboard.up('Control');
  const second = await app.page(1);
  // The windows now show different threads: the first still has `threads[1]`, the second
  // `threads[0]`. Without that, the check for stray text would prove nothing.
  await select(second, threads[0]);
  await watch(first);
  await watch(second);

  // Two pieces with a pause between them, so the sentence reaches the window in parts.
  server.script({ pieces: ['The limitation ', { wait: 50 }, 'period ends.'] }, 'A title');
  await first.evaluate(async (baseUrl) => {
    const models = [{ id: 'scripted' }];
    await corvelaneApp.setCustomProvider('', {
      providerId: 'firm',
      baseUrl,
      apiKey: 'key',
      credentialAction: 'replace',
      models,
    });
    await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
    await corvelaneApp.submitComposer('When does it end?');
  }, server.baseUrl);
  await vi.waitFor(
    async () => expect(await first.evaluate(() => seen.texts)).toContain('The limitation period ends.'),
    patience,
  );
  // Asked only after the first window has the whole sentence; earlier, an empty list could just
  // mean that nothing had been sent yet.
  expect(await second.evaluate(() => seen.texts)).toEqual([]);

  // From here on both windows show the same thread and share its draft.
  expect(await select(second, threads[1])).toBe(threads[1].sessionId);
  // The text written on request differs from the one typed here. If the first window ends up with
  // it, it can only have come from the request at closing.
  await second.evaluate(() => {
    corvelaneApp.onComposerDraftFlushRequested(async () => {
      await corvelaneApp.updateComposerDraft('typed just before the end');
    });
    return corvelaneApp.updateComposerDraft('typed in the other window');
  });
  await vi.waitFor(
    async () => expect(await first.evaluate(() => seen.drafts.at(-1))).toBe('typed in the other window'),
    patience,
  );
  // Without `runBeforeUnload` the page would be closed without its handlers for leaving being run.
  await second.close({ runBeforeUnload: true });
  await vi.waitFor(async () => expect(await app.pages()).toHaveLength(1), patience);
  expect(await draftOf(first)).toBe('typed just before the end');
});

test('neither a frame nor a foreign page can ask anything', async () => {
  const { page } = await startWithThreads();
  await page.evaluate(() => {
    const frame = document.createElement('iframe');
    // Scripts may run, but without `allow-same-origin` the frame counts as a foreign origin. This
    // must be set before the frame is attached, since the sandbox applies when its content loads.
    frame.sandbox.add('allow-scripts');
    frame.srcdoc = '<p>A document from somebody else</p>';
    document.body.append(frame);
  });
  const frame = await page.waitForFrame((one) => one.url() === 'about:srcdoc');
  const ways = await frame.evaluate(() =>
    Object.getOwnPropertyNames(globalThis).filter((name) => /corvelane|legalApp|shell/i.test(name)),
  );
  expect(ways).toEqual([]);

  const address = page.url();
  await page.evaluate(() => (location.href = 'https://elsewhere.example/'));
  // Gives the navigation time to happen if it were let through. The ping afterwards shows that the
  // page is not only still there but can still ask.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(page.url()).toBe(address);
  expect(await page.evaluate(() => corvelaneApp.ping())).toBe('Corvelane desktop ready');
});

test('a program killed while somebody types has lost a quarter of a second at most', async () => {
  const { app, page, threads, start } = await startWithThreads();
  await select(page, threads[1]);
  // `at` is noted after the update has come back, so an entry stands for a draft that the program
  // has answered.
  const written: { at: number; text: string }[] = [];
  let isDead = false;
  // Ends both loops also when an expectation fails before the kill.
  onTestFinished(() => void (isDead = true));
  // How long this process waits for its turn and for the disk: the program waits as long with each step of a save.
  let late = 0;
  const disk = await open(join(app.userDataDir, 'another-file'), 'w');
  const watching = (async () => {
    while (!isDead) {
      const start = performance.now();
      await new Promise((resolve) => setTimeout(resolve, 10));
      await disk.write('x');
      await disk.sync();
      // A round that takes 35 ms, of which 10 are the planned pause, counts as 25 ms late. The
      // worst round is kept.
      late = Math.max(late, performance.now() - start - 10);
    }
    await disk.close();
  })();
  // Each draft is one letter longer than the last, so the length of what survives tells how many
  // drafts were kept. The kill makes the pending call fail; the `catch` turns that into the end of
  // the loop.
  const typing = (async () => {
    for (let count = 1; !isDead; count++) {
      const text = 'x'.repeat(count);
      await page.evaluate((draft) => corvelaneApp.updateComposerDraft(draft), text);
      written.push({ at: performance.now(), text });
    }
  })().catch(() => undefined);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await vi.waitFor(() => expect(written.length).toBeGreaterThan(50), patience);
  // Noted before the kill, because the program may die at any moment during the call.
  const killedAt = performance.now();
  await app.kill();
  isDead = true;
  await Promise.all([typing, watching]);

  const next = await start();
  const kept = (await draftOf(next.page)).length;
  // With `late` at 20 ms, drafts from more than 300 + 3 × 20 = 360 ms before the kill must be
  // there. If 60 are that old, at least 60 letters have to come back.
  const safe = written.filter(({ at }) => at < killedAt - 300 - 3 * late).length;
  expect(kept).toBeGreaterThanOrEqual(safe);
});

test('the folder that is typed is the one that is opened, and a wrong path says so', async () => {
  const { app, page } = await startWithThreads();
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-typed-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const other = join(folder, 'Other case');
  await mkdir(other);
  await pressNamed(page, 'Add project');
  const dialog = await app.dialog(page);
  await dialog.waitForSelector('.file-dialog-list:focus');
  // Selecting the field's content makes the typing replace it, so the second try doesn't add to
  // the first. The focus on the main button makes Enter press it.
  const openTyped = async (text: string, field = '[role=combobox]') => {
    await dialog.$eval(field, (input) => (input as HTMLInputElement).select());
    await dialog.type(field, text);
    await dialog.focus('.button.is-primary');
    await page.keyboard.press('Enter');
  };
  // Only `Other case` was created, so this path leads nowhere. The dialog stays open, and the next
  // try uses it again.
  await openTyped(join(folder, 'Othr case'));
  await dialog.waitForSelector('[role=alert]:not([hidden])');
  // Also beside the place for it.
  await openTyped(other, '[type=search]');
  await vi.waitFor(async () => {
    const { workspaces } = await page.evaluate(() => corvelaneApp.getState());
    expect(workspaces.map(({ path }) => path)).toContain(other);
  }, patience);
  const { workspaces } = await page.evaluate(() => corvelaneApp.getState());
  // The project from the start and the typed one: the wrong path has added nothing.
  expect(workspaces).toHaveLength(2);
});
