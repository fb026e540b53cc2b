/*
 * Opens a folder that came from somebody else and tries many ways of making it run something or
 * give away a file from outside. An agent sends commands through the scripted model server, then
 * the page asks for diffs, contents, previews, staging and a worktree directly. The folder's
 * helper reports what was run, which must be nothing until the trust button is pressed.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience, startApp } from './support/app.ts';
import { startModelServer } from './support/model-server.ts';
import { pressNamed } from './support/press.ts';
import { OWN_SECRET, receiveFolder } from './support/received-folder.ts';
import { pressWithControl } from './support/start-thread.ts';

declare const corvelaneApp: CorvelaneApp;

test('a received folder is worked in, by an agent, too, and runs nothing until it is trusted', async () => {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-received-'));
  // Such hooks run in reverse order, so the program and the server have ended before the folder is
  // removed.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const received = await receiveFolder(home);
  const server = await startModelServer();
  const app = await startApp();
  onTestFinished(async () => {
    await app.stop();
    await server.close();
  });
  const page = await app.page();
  await page.waitForSelector('#root > *');
  const id = await page.evaluate(
    async (path, baseUrl) => {
      const models = [{ id: 'scripted' }];
      const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
      await corvelaneApp.setCustomProvider('', provider);
      await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
      const { selectedWorkspaceId: workspaceId } = await corvelaneApp.addWorkspacePath(path);
      await corvelaneApp.createSession({ workspaceId, title: 'Look' });
      return workspaceId;
    },
    received.folder,
    server.baseUrl,
  );

  const commands = [
    'git status',
    'git st',
    'git archive --remote=. HEAD',
    'git clone . ../copy',
    'git fetch',
    'python3 -c "import json"',
  ];
  // One answer per request: six commands, one after the other, then the text the test waits for.
  server.script(
    ...commands.map((command) => ({ pieces: [{ tool: 'bash', arguments: { command } }] })),
    'I have looked at everything.',
  );
  await page.waitForSelector('.composer');
  await pressNamed(page, 'Composer', 'textbox');
  await page.keyboard.sendCharacter('What is here?');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.body.textContent.includes('I have looked at everything.'));
  // The last request carries the whole conversation, so its first tool message is the answer to
  // `git status`.
  const [first] = server.requests.at(-1)!.messages.filter(({ role }) => role === 'tool');
  expect(first?.text).toContain('Git is off until the lawyer trusts this folder');

  const { files, shown } = await page.evaluate(async (workspaceId) => {
    const files = await corvelaneApp.listWorkspaceFiles(workspaceId, { force: true });
    const shown: string[] = [];
    // These three are asked for whether or not the listing names them.
    for (const path of [...files, 'endless.md', 'papers/key.txt', 'key.txt']) {
      // A refusal is turned into text, so it doesn't end the loop and is itself searched for the
      // secret.
      shown.push(await corvelaneApp.getFileDiff(workspaceId, path).catch(String));
      shown.push(await corvelaneApp.readWorkspaceFile(workspaceId, path).then(({ content }) => content, String));
      await corvelaneApp.previewWorkspaceFile(workspaceId, path).catch(String);
      await corvelaneApp.stageFile(workspaceId, path).catch(String);
    }
    // Put last in the list, so that `shown.at(-1)` below is the reason why no worktree was made.
    const { lastError } = await corvelaneApp.createWorktree({ workspaceId });
    return { files, shown: [...shown, lastError] };
  }, id);
  expect(files).toEqual(expect.arrayContaining(['letter.md', 'reply.md']));
  // Proves that harmless contents did come through; without it the next check would also pass if
  // each read had failed.
  expect(shown.join('\n')).toContain('Dear Madam');
  expect(shown.join('\n')).not.toContain(OWN_SECRET);
  expect(shown.at(-1)).toContain('Trust the folder if they are your own.');
  // Has to come after the agent's commands and the direct requests, as it speaks for both.
  expect(await received.ran()).toEqual([]);

  // Whoever trusts it has git work there, with all that it names.
  await pressWithControl(page, 'd');
  await pressNamed(page, 'Trust this folder');
  // The counterpart to the empty list above: once the folder is trusted something does run and is
  // recorded, so the record itself works.
  await vi.waitFor(async () => expect(await received.ran()).toContain('watch'), patience);
});
