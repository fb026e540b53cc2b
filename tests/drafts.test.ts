/*
 * Checks that half-written messages outlast windows, case changes and kills, by typing and
 * dropping files as a user does and then reading the fields back. The restarts within a test reuse
 * one user data folder and one home, so what a later start shows must have been kept by an earlier
 * one. Where a message is really sent, a local model server takes the place of a provider and
 * records what arrives. Clean-up is registered as things are created and runs in reverse, so apps
 * stop before the server closes and the folder goes.
 */
import { createCanvas } from '@napi-rs/canvas';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience, startApp } from './support/app.ts';
import { waitForKeptWords } from './support/half-written.ts';
import { startModelServer } from './support/model-server.ts';
import { startThread } from './support/start-thread.ts';

declare const corvelaneApp: CorvelaneApp;

const composer = 'textarea[aria-label="Composer"]';
const prompt = 'textarea[aria-label="New conversation prompt"]';
const draftOf = (page: Page) => page.$eval(composer, (field) => (field as HTMLTextAreaElement).value);

test('two windows write one draft at the same time, 1,000 keys, and no letter is lost', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-drafts-'));
  const workspace = join(folder, 'case');
  await mkdir(workspace);
  const app = await startApp({
    userDataDir: join(folder, 'data'),
    home: join(folder, 'home'),
    workspaces: [workspace],
  });
  onTestFinished(async () => {
    await app.stop();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const first = await app.page();
  await first.evaluate(async () => {
    const { selectedWorkspaceId: workspaceId } = await corvelaneApp.getState();
    await corvelaneApp.createSession({ workspaceId, title: 'thread' });
  });
  await first.waitForSelector(composer);
  // Control+N opens the second window, which the helper then hands out as page 1. Both windows
  // show the composer of the same thread.
  await first.keyboard.down('Control');
  await first.keyboard.press('n');
  await first.keyboard.up('Control');
  const second = await app.page(1);
  await second.waitForSelector(composer);

  const type = async (page: Page, letter: string) => {
    await page.focus(composer);
    // 500 keys per window, with a pause of 450 ms after the 100th, 200th and so on. Both windows
    // type at once, so their letters mix in an order nobody can foresee.
    for (let count = 0; count < 500; count++) {
      await page.keyboard.type(letter);
      // Now and then a thought, long enough for the draft to be written.
      if (count % 100 === 99) await new Promise((resolve) => setTimeout(resolve, 450));
    }
  };
  await Promise.all([type(first, 'a'), type(second, 'b')]);
  await vi.waitFor(async () => {
    const [one, other] = [await draftOf(first), await draftOf(second)];
    expect(one).toBe(other);
    // With the b's taken out, exactly 500 a's must remain, and the other way round. A lost letter
    // gives 499 and a doubled one 501, while the order of the mixture doesn't matter.
    expect(one.replaceAll('b', '')).toHaveLength(500);
    expect(one.replaceAll('a', '')).toHaveLength(500);
  }, patience);
});

test('a question that was sent never comes back in another case; one that was not survives a kill', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-drafts-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const [first, second] = [join(folder, 'Avery'), join(folder, 'Brandt')];
  await mkdir(first);
  await mkdir(second);
  const contract = join(folder, 'contract.pdf');
  await writeFile(contract, 'A contract of Avery');
  const server = await startModelServer();
  onTestFinished(() => server.close());
  const run = { userDataDir: join(folder, 'data'), home: join(folder, 'home'), workspaces: [first, second] };
  const start = async () => {
    const app = await startApp(run);
    // Registered for each start, also for an app that the test itself kills or stops later, so
    // that a failure in between leaves nothing running.
    onTestFinished(() => app.stop());
    const page = await app.page();
    await page.waitForSelector('.shell');
    return { app, page };
  };
  // Selects the case and opens the page for a new thread, then sets the folder field to that case
  // as well. The field holds workspace ids, so the path is first translated into one.
  const newThread = async (page: Page, path: string) => {
    await page.evaluate(async (project) => {
      const { workspaces } = await corvelaneApp.getState();
      await corvelaneApp.selectWorkspace(workspaces.find(({ path }) => path === project)!.id);
      await corvelaneApp.setActiveView('new-thread');
    }, path);
    await page.waitForSelector(prompt);
    await page.select(
      'select[aria-label="Project folder"]',
      await page.evaluate(async (project) => {
        const { workspaces } = await corvelaneApp.getState();
        return workspaces.find(({ path }) => path === project)!.id;
      }, path),
    );
  };
  // The words come first and the names of the attached files after them. An empty page without
  // files gives [''] and not an empty list.
  const written = (page: Page) =>
    page.$eval('.welcome .composer', (one) => [
      one.querySelector('textarea')!.value,
      ...[...one.querySelectorAll('.chip')].map(({ textContent }) => textContent),
    ]);

  const { app, page } = await start();
  await connectModel(page, server.baseUrl, 'scripted');
  await newThread(page, first);
  await page.type(prompt, 'Is the notice valid?');
  await dropFiles(page, [contract], prompt);
  await vi.waitFor(async () => expect(await written(page)).toEqual(['Is the notice valid?', 'contract.pdf']), patience);
  await newThread(page, second);
  await page.type(prompt, 'Who pays the rent?');
  // A kill leaves no time for a last save, so the test first waits until the words are kept.
  await waitForKeptWords(app, 'Who pays the rent?');
  await app.kill();

  const { app: next, page: after } = await start();
  // Nothing is selected by hand here: after the kill the program must come back to the second case
  // and its words by itself. The draft of the first case is looked up afterwards.
  await vi.waitFor(async () => expect(await written(after)).toEqual(['Who pays the rent?']), patience);
  await newThread(after, first);
  await vi.waitFor(
    async () => expect(await written(after)).toEqual(['Is the notice valid?', 'contract.pdf']),
    patience,
  );
  await after.focus(prompt);
  await after.keyboard.press('Enter');
  // The composer of a thread replaces the prompt of the new-thread page, which shows that the
  // question has become a thread. Only then is the app stopped.
  await after.waitForSelector(composer);
  await next.stop();

  const { page: last } = await start();
  // The unsent question must still stand in the second case. The first must offer an empty page,
  // without the old words and without the chip of the contract.
  for (const [project, words] of [
    [second, ['Who pays the rent?']],
    [first, ['']],
  ] as const) {
    await newThread(last, project);
    await vi.waitFor(async () => expect(await written(last)).toEqual(words), patience);
  }
});

async function connectModel(page: Page, address: string, model: string) {
  await page.evaluate(
    async (baseUrl, id) => {
      const provider = {
        providerId: 'firm',
        baseUrl,
        apiKey: 'key',
        credentialAction: 'replace',
        models: [{ id }],
      } as const;
      // The provider has to exist before one of its models can become the default, so the two
      // calls are awaited in this order.
      await corvelaneApp.setCustomProvider('', provider);
      await corvelaneApp.setDefaultModel('', 'firm', id);
    },
    address,
    model,
  );
}

/** As a hand lets files go over the composer. */
async function dropFiles(page: Page, files: readonly string[], place = composer) {
  const field = await page.waitForSelector(place);
  // The corner of the field plus 10 pixels both ways, so that the drop lands inside it.
  const { x, y } = (await field!.boundingBox())!;
  const session = await page.createCDPSession();
  const data = { items: [], files: [...files], dragOperationsMask: 1 };
  // The page sees a drag as the browser reports it: enter, over, drop. Each step is awaited, since
  // a drop without the earlier two would not be what a hand does.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: x + 10, y: y + 10, data });
}

test('dropped photographs are still attached after a kill, and the model sees them; a damaged one is named', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-drafts-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const workspace = join(folder, 'case');
  await mkdir(workspace);
  const canvas = createCanvas(600, 400);
  const context = canvas.getContext('2d');
  const pixels = context.createImageData(600, 400);
  // Every fourth byte is the opacity and stays at 255; the others follow a pattern of squares.
  // Byte 16, for example, is 256 % 251 = 5.
  for (let at = 0; at < pixels.data.length; at++) pixels.data[at] = at % 4 === 3 ? 255 : (at * at) % 251;
  context.putImageData(pixels, 0, 0);
  const files = ['door.png', 'torn.jpg', 'window.png'].map((name) => join(folder, name));
  await writeFile(files[0]!, await canvas.encode('png'));
  // Four letters of text under the name of a photograph, so it can't be decoded as one.
  await writeFile(files[1]!, 'torn');
  // A filled corner makes the second picture differ from the first.
  context.fillRect(0, 0, 50, 50);
  await writeFile(files[2]!, await canvas.encode('png'));

  const server = await startModelServer();
  onTestFinished(() => server.close());
  const start = async () => {
    const places = { userDataDir: join(folder, 'data'), home: join(folder, 'home'), workspaces: [workspace] };
    const app = await startApp(places);
    onTestFinished(() => app.stop());
    return { app, page: await app.page() };
  };
  // A chip that is still busy is left out, so a name in this list means that its file has been
  // taken in.
  const attached = (page: Page) =>
    page.$$eval('.composer-chips .chip:not([aria-busy="true"])', (chips) => chips.map((chip) => chip.textContent));
  const { app, page } = await start();
  await connectModel(page, server.baseUrl, 'scripted-vision');
  await startThread(page, 'thread');
  await dropFiles(page, files);
  await vi.waitFor(async () => expect(await attached(page)).toEqual(['door.png', 'window.png']), patience);
  await page.waitForSelector('.composer-error ::-p-text(torn.jpg)');
  await app.kill();
  // With the original gone, the restarted program can't read the picture from where it was
  // dropped. It has to show and send what it kept itself.
  await rm(files[0]!);

  const { page: next } = await start();
  await vi.waitFor(async () => expect(await attached(next)).toEqual(['door.png', 'window.png']), patience);
  await next.type(composer, 'What do they show?');
  await next.keyboard.press('Enter');
  await vi.waitFor(() => {
    // Requests that offer no tools are passed over; the question of the thread is looked for among
    // those that do. Its last message must name the pictures in the order of the drop and carry
    // both of them.
    const asked = server.requests.find(({ tools }) => tools.length > 0);
    const text = 'Attached pictures, in this order: door.png, window.png\n\nWhat do they show?';
    expect(asked?.messages.at(-1)).toMatchObject({ text, images: 2 });
  }, patience);
});
