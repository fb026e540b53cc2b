import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopEvents } from '../../common/desktop-requests.ts';
import { appendTerminalReplay, emptyTerminalReplay, readTerminalReplay } from '../../common/terminal-replay.ts';
import { TerminalOutput } from './terminal-output.ts';
import { piecesOf } from './terminal-process.ts';
import { TerminalService } from './terminal-service.ts';

const size = { cols: 80, rows: 24 };
const page = { id: 1, isDestroyed: () => false };
const other = { id: 2, isDestroyed: () => false };
const eventually = { timeout: 10_000 };

let folder: string;
let shell: string;
let workspaces: Record<string, string>;
let service: TerminalService;
/** What each page was told, by its id. */
let told: { pageId: number; event: string; payload: Partial<DesktopEvents['onTerminalExit'] & { data: string }> }[];
const outputOf = (terminalId: string) =>
  told.map(({ payload }) => (payload.terminalId === terminalId ? (payload.data ?? '') : '')).join('');
const isRunning = (pid: number) => {
  try {
    // Signal 0 delivers nothing; the call throws when there is no such process.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

beforeEach(async () => {
  // The service resolves a project's folder to its real path, so the expected `pwd` must have no
  // symbolic link in it either.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'corvelane-terminal-')));
  await mkdir(join(folder, 'case'));
  shell = '/bin/sh';
  workspaces = { case: join(folder, 'case'), file: join(folder, 'file') };
  told = [];
  service = new TerminalService({
    isPackaged: false,
    getWorkspacePath: (id) => workspaces[id],
    // Read anew at each start, so a test can change `shell` between a start and a restart.
    getIntegratedTerminalShell: () => shell,
    async send(pageId, event, payload) {
      told.push({ pageId, event, payload });
    },
  });
});
afterEach(async () => {
  // The shells end first, since they run in the folder that is removed next.
  service.dispose();
  await rm(folder, { recursive: true, force: true });
});

/** Types a command and waits for what it prints. */
async function ask(terminalId: string, command: string): Promise<string> {
  // Only output from here on counts, or a repeated question would find its earlier answer.
  const before = outputOf(terminalId).length;
  // The terminal also echoes the typed line, `$(` included. The pattern below allows no `$`
  // between the brackets and wants a line end right after them, so only the printed result
  // matches.
  service.write(page, terminalId, `echo "<$(${command})>"\r`);
  return vi.waitFor(() => {
    const found = /<([^$<>]*)>\r\n/.exec(outputOf(terminalId).slice(before))?.[1];
    if (found === undefined) throw new Error('no answer yet');
    return found;
  }, eventually);
}

test('each thread and window has its own tabs, which run on and show their output again', async () => {
  // Either of them may be the one that makes it.
  const [first, again] = await Promise.all(
    [' one ', 'one'].map(async (scopeId) => service.ensurePanel(page, 'case', scopeId, { cols: 999, rows: 2 })),
  );
  // Both requests find no root at first and wait for a shell; the later one looks again after that
  // wait and gets the tab just made. The scope is trimmed, so ' one ' and 'one' are the same.
  expect(again!.sessions.map(({ id }) => id)).toEqual(first!.sessions.map(({ id }) => id));
  const id = first!.activeSessionId;
  // `stty` prints rows first: 2 rows are raised to 4, and 999 columns are cut to 500.
  expect(await ask(id, 'pwd; stty size; echo $TERM')).toBe(`${workspaces['case']}\r\n4 500\r\nxterm-256color`);
  service.resize(page, id, { cols: 2.7, rows: Number.NaN });
  // 2.7 columns are floored to 2 and raised to 10; NaN is no finite number, so rows fall back to
  // 24.
  expect(await ask(id, 'stty size')).toBe('24 10');

  // Numbers run through the whole service, not through one thread or window.
  expect((await service.ensurePanel(page, 'case', 'two', size)).sessions[0]?.title).toBe('Terminal 2');
  expect((await service.ensurePanel(other, 'case', 'one', size)).sessions[0]?.title).toBe('Terminal 3');
  const shown = await service.ensurePanel(page, 'case', 'one', size);
  expect(shown.sessions[0]?.replay).toContain('<24 10>');
  // The page has exactly what the answer holds: nothing comes twice, nothing is missing.
  expect(outputOf(id)).toBe(shown.sessions[0]?.replay);
  expect(() => service.write(other, id, 'x')).toThrow('This terminal was closed.');
  await expect(service.setActiveSession(page, 'case', 'two', id)).rejects.toThrow('does not belong to this thread');
});

test('tabs close one by one, and there are at most eight', async () => {
  let panel = await service.ensurePanel(page, 'case', 'one', size);
  const titles = () => panel.sessions.map(({ id, title }) => (id === panel.activeSessionId ? `[${title}]` : title));
  for (let count = 2; count <= 8; count++) panel = await service.createSession(page, 'case', 'one', size);
  await expect(service.createSession(page, 'case', 'one', size)).rejects.toThrow('At most 8 terminals');
  const ids = panel.sessions.map(({ id }) => id);
  // Closing the last tab answers null, in which case the panel before it is kept.
  const close = async (index: number) => (panel = (await service.close(page, ids[index]!)) ?? panel);
  service.setTitle(page, ids[0]!, ` ${'长'.repeat(100)}`);
  for (const index of [3, 4, 5, 6]) await close(index);
  expect(titles()).toEqual(['长'.repeat(80), 'Terminal 2', 'Terminal 3', '[Terminal 8]']);
  service.setTitle(page, ids[0]!, ' ');
  // Terminal 8 was active and last, so nothing moves into its position and the new last tab
  // becomes active.
  await close(7);
  expect(titles()).toEqual(['Terminal 1', 'Terminal 2', '[Terminal 3]']);
  panel = await service.setActiveSession(page, 'case', 'one', ids[1]!);
  // Here Terminal 3 moves into the closed tab's position and becomes active.
  await close(1);
  expect(titles()).toEqual(['Terminal 1', '[Terminal 3]']);
  await close(0);
  expect(await service.close(page, ids[2]!)).toBeNull();
  // The refused ninth tab used up no number, because the limit is checked before counting.
  expect((await service.ensurePanel(page, 'case', 'one', size)).sessions[0]?.title).toBe('Terminal 9');
});

test('a restart keeps the old program until there is a shell for the new one', async () => {
  const panel = await service.ensurePanel(page, 'case', 'one', size);
  const id = panel.activeSessionId;
  const pid = Number(await ask(id, 'echo $$'));
  shell = 'sh';
  await expect(service.restart(page, id)).rejects.toThrow('Integrated terminal shell must be an absolute path: sh');
  shell = join(folder, 'gone');
  await expect(service.restart(page, id)).rejects.toThrow('ENOENT');
  expect(Number(await ask(id, 'echo $$'))).toBe(pid);
  shell = '/bin/bash';
  const restarted = await service.restart(page, id);
  expect(restarted.sessions).toMatchObject([{ id, shell, status: 'running', replay: '', truncated: false }]);
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false), eventually);
  service.write(page, id, 'exit 3\r');
  await vi.waitFor(
    () => expect(told.at(-1)).toMatchObject({ event: 'onTerminalExit', payload: { exitCode: 3 } }),
    eventually,
  );
  // The process is dropped on exit, so the write goes nowhere, yet it doesn't throw: the tab still
  // exists.
  service.write(page, id, 'nobody hears this');
  expect((await service.ensurePanel(page, 'case', 'one', size)).sessions[0]).toMatchObject({ status: 'exited' });
});

test.each([
  ['its tab', async (id: string) => service.close(page, id)],
  ['its window', async () => service.disposePageTerminals(page.id)],
  ['its project', async () => service.retainWorkspacePaths([folder])],
  ['the program', async () => service.dispose()],
])('what runs in a terminal ends with %s', async (_what, end) => {
  const { activeSessionId: id } = await service.ensurePanel(page, 'case', 'one', size);
  // A project that stays in the list keeps its terminal, as the next question shows.
  service.retainWorkspacePaths([join(folder, 'case', '..', 'case')]);
  // Without the redirection `sleep` would hold the pipe of `$(...)` open, and the answer would not
  // come.
  const child = Number(await ask(id, 'sleep 1000 >/dev/null & echo $!'));
  const pid = Number(await ask(id, 'echo $$'));
  await end(id);
  await vi.waitFor(() => expect([pid, child].map(isRunning)).toEqual([false, false]), eventually);
  expect(() => service.write(page, id, 'x')).toThrow('This terminal was closed.');
});

test('a request that can’t be met says why', async () => {
  await writeFile(workspaces['file']!, '');
  const open = (workspaceId: string, scopeId = 'one') => service.ensurePanel(page, workspaceId, scopeId, size);
  await expect(open('case', ' ')).rejects.toThrow('Terminal scope is required');
  await expect(open('gone')).rejects.toThrow('This project is no longer in the list.');
  await expect(open('file')).rejects.toThrow(`There is no folder at ${workspaces['file']}.`);
  // A window that closes while its shell is looked for gets none.
  const closing = { id: 3, isDestroyed: () => true };
  await expect(service.ensurePanel(closing, 'case', 'one', size)).rejects.toThrow('The window is closed.');
});

test('the last million characters of the output are kept, in whatever pieces they came', () => {
  const add = (replay: typeof emptyTerminalReplay, length: number, letter: string) =>
    appendTerminalReplay(replay, letter.repeat(length));
  const half = add(emptyTerminalReplay, 600_000, 'a');
  expect([readTerminalReplay(half).length, half.truncated]).toEqual([600_000, false]);
  let replay = add(add(half, 500_000, 'b'), 10, 'c');
  // Of 1,100,010 characters the first 100,010 are dropped, all of them from the 600,000 a's.
  expect(readTerminalReplay(replay)).toBe('a'.repeat(499_990) + 'b'.repeat(500_000) + 'c'.repeat(10));
  expect(replay.truncated).toBe(true);
  for (let index = 0; index < 1_500_000; index++) replay = appendTerminalReplay(replay, String(index % 10));
  // The last million begin at index 500,000, whose digit is 0.
  expect(readTerminalReplay(replay)).toBe('0123456789'.repeat(100_000));
});

test('a page that is slower than the program gets one piece at a time, and only the end of what waits', async () => {
  const sent: string[] = [];
  let taken = () => undefined as void;
  // The promise stays open until the test calls `taken`, like a page that hasn't got the text yet.
  const output = new TerminalOutput((text) => {
    sent.push(text);
    return new Promise((resolve) => (taken = resolve));
  });
  output.add('key');
  for (let index = 0; index < 1500; index++) output.add('x'.repeat(1000));
  output.add('end');
  // Longer than the pause between pieces, so it is the open promise that holds the rest back.
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(sent).toEqual(['key']);
  taken();
  await vi.waitFor(() => expect(sent).toHaveLength(2), eventually);
  expect(sent[1]).toHaveLength(131_072);
  // A flush doesn't wait for the piece under way: the second one is still open here.
  output.flush();
  expect(sent[2]).toBe(`${'x'.repeat(1_000_000 - 131_072 - 3)}end`);
});

test('a long paste is cut between characters', () => {
  // The emoji takes two code units, at 131,071 and 131,072. A cut at 131,072 would split it, so
  // the first piece ends one earlier and the emoji opens the second.
  const text = `${'x'.repeat(131_071)}😀${'y'.repeat(168_927)}`;
  const pieces = piecesOf(text);
  expect(pieces.map((piece) => piece.length)).toEqual([131_071, 131_072, 37_857]);
  expect(pieces.join('')).toBe(text);
});
