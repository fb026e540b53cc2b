/*
 * Works the settings page as a user would, by the accessible names of its controls. One test adds
 * a model server after three addresses that fail in different ways and then gets an answer from
 * it. The other changes single values and compares the configuration file character by character.
 * Both go through `openSettings`, which also sees to the clean-up.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type AppOptions, patience, startApp } from './support/app.ts';
import { startModelServer } from './support/model-server.ts';
import { pressNamed } from './support/press.ts';

/** The program with one case folder open and the settings in view. */
async function openSettings(options: AppOptions) {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-settings-'));
  const project = join(folder, '张某诉王某');
  await mkdir(project);
  // The case folder comes after the options, so workspaces given by a caller would be replaced.
  const app = await startApp({ ...options, workspaces: [project] });
  onTestFinished(async () => {
    await app.stop();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const page = await app.page();
  await pressNamed(page, 'Settings');
  return page;
}

const element = (page: Page, role: string, name: string) => page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
/**
 * Waits for the text and throws if it doesn't appear in time, so awaiting it is the check.
 */
const isShown = (page: Page, text: string) => page.locator(`::-p-text(${text})`).wait();

/** Servers that a user may take for a model server. */
async function startWrongServers() {
  const server = createServer((request, response) => {
    // Matches the beginning of the path, so it holds whatever the program adds to the address. All
    // other paths get a web page with status 200, which is an answer but no list of models.
    if (request.url?.startsWith('/locked')) response.writeHead(401).end();
    else response.end('<!doctype html><title>Welcome</title>');
  });
  // Port 0 lets the system pick a free one, which `address()` can tell once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => new Promise<void>((resolve) => server.close(() => resolve())));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a new user connects a model server, is told what is wrong with an address, and gets an answer', async () => {
  const server = await startModelServer({ models: ['embedder', 'scripted'] });
  onTestFinished(server.close);
  const wrong = await startWrongServers();
  const page = await openSettings({});

  await pressNamed(page, 'Providers');
  await pressNamed(page, 'Add endpoint');
  await element(page, 'textbox', 'Provider ID').fill('firm-server');
  const detectAt = async (address: string) => {
    await element(page, 'textbox', 'Base URL').fill(address);
    await pressNamed(page, 'Detect models');
  };
  // Relies on nothing listening at port 9 of this machine.
  await detectAt('http://127.0.0.1:9/v1');
  await isShown(page, 'No server answers at this address.');
  await detectAt(`${wrong}/locked`);
  await isShown(page, 'The server does not accept this API key.');
  await detectAt(wrong);
  await isShown(page, 'There is no list of models at this address.');
  await detectAt(server.baseUrl);
  // Pressed to take `embedder` out of the two models found. `scripted` is left, hence `1 model`
  // below.
  await pressNamed(page, 'Enable embedder', 'checkbox');
  await page.locator('[role="dialog"] .is-primary').click();
  await isShown(page, `${server.baseUrl} · 1 model`);

  // The only model is the default without being chosen.
  await pressNamed(page, 'Models');
  const model = () => element(page, 'combobox', 'Default model').map((select) => (select as HTMLSelectElement).value);
  // The value joins provider id and model id with a colon.
  await vi.waitFor(async () => expect(await model().wait()).toBe('firm-server:scripted'), patience);
  server.script('The limitation period ends on 3 March.');
  await pressNamed(page, 'Back to app');
  await pressNamed(page, 'New conversation prompt', 'textbox');
  await page.keyboard.sendCharacter('When does the limitation period end?');
  await page.keyboard.press('Enter');
  await isShown(page, 'The limitation period ends on 3 March.');
});

test('a change in the settings leaves the rest of a hand-written configuration as it was', async () => {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-home-'));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  const file = join(home, 'config.toml');
  // Holds what is lost when a file is parsed and written anew: comments, single quotes, odd
  // spacing, a list over two lines and a table that the settings page isn't asked to change.
  const written = `# Please ask Ann before changing this.
[ui]
language = 'en'   # the partners read English

[runtime]
enable_skill_commands = false # until the training in May

[firm.archive]   # for our own scripts
folders = [ "2024",
            "2025" ]
`;
  await writeFile(file, written);
  const page = await openSettings({ home });

  await pressNamed(page, 'Enable skill slash commands', 'checkbox');
  // `false` occurs once in the text, so this expects a single changed word, with the comment
  // behind it kept.
  await vi.waitFor(async () => expect(await readFile(file, 'utf8')).toBe(written.replace('false', 'true')), patience);
  await pressNamed(page, 'Use inherited value');
  // Going back to the inherited value removes the entry instead of writing a default.
  await vi.waitFor(async () => expect(await readFile(file, 'utf8')).not.toContain('enable_skill_commands'), patience);
  await pressNamed(page, 'Simplified Chinese');
  await isShown(page, '选择 Corvelane 的界面语言。');
  // The whole line goes, its comment included, while the `[runtime]` heading stays. The language
  // changes inside its single quotes.
  const expected = written.replace(/enable_skill_commands.*\n/, '').replace("'en'", "'zh-CN'");
  // Read without waiting: the file has to be written by the time the page shows its Chinese text.
  expect(await readFile(file, 'utf8')).toBe(expected);
});
