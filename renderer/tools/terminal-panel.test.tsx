/*
 * Drives the terminal panel in a browser against the desktop that showPane supplies: what the
 * panel asks of it lands in `asked`, and `push` sends its events back. Pane takes workspace and
 * thread from the app state, so changing the selected thread there moves the panel to other
 * terminals. Widgets load late and draw asynchronously, so most steps poll the page before they
 * act on it. Tests take a terminal's id from the first request that names it, then print to that
 * terminal through `writeTerminal`, whether its tab is shown or not.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { TerminalSize } from '../../common/services.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { showPane } from '../testing/show.tsx';
import { useAppState } from '../ui/app-state.tsx';
import { TerminalPanel } from './terminal-panel.tsx';

const placement = { height: 340, isTakeover: false, toggleTakeover: () => undefined, resize: () => undefined };

/** The terminals of the selected thread. */
function Pane() {
  const workspace = useAppState((state) => state.workspaces[0]!);
  const sessionId = useAppState((state) => state.selectedSessionId);
  return <TerminalPanel workspace={workspace} sessionId={sessionId} placement={placement} onHide={hidden} />;
}
/**
 * One mock serves all tests here, and its calls add up unless the runner's settings clear them.
 * The count of one in the test that closes the last tab relies on no earlier test having hidden
 * the panel.
 */
const hidden = vi.fn();

/** The screen's text, without the blanks that fill its lines. */
const screen = () =>
  [...document.querySelectorAll('.xterm-rows > div')].map((row) => row.textContent.trim()).join('\n');
/**
 * A tab's text runs its title and its status word together, so an ended terminal reads "Terminal
 * 1ended".
 */
const titles = () => [...document.querySelectorAll('[role="tab"]')].map((tab) => tab.textContent);
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

test('what is typed reaches the shown terminal, and each tab keeps its output', async () => {
  const { desktop, push, asked } = showPane(<Pane />);
  await expect.poll(screen).toContain('$');
  await userEvent.keyboard('ls 证据');
  await expect.poll(screen).toContain('$ ls 证据');
  const heard = () =>
    page
      .getByRole('listitem')
      .elements()
      .map((line) => line.textContent);
  // With `screenReaderMode` on, xterm keeps its rows as list items too, apart from the drawn rows
  // that `screen` reads.
  await expect.poll(heard).toContainEqual(expect.stringContaining('$ ls 证据'));
  // Only one tab exists so far, so the first write carries the id of Terminal 1.
  const [id] = asked.find(({ name }) => name === 'writeTerminal')!.args as [string];
  await press('New terminal');
  await expect.poll(titles).toEqual(['Terminal 1', 'Terminal 2']);
  await expect.poll(screen).not.toContain('ls');
  // Text of a tab that isn't shown is there when it is.
  await desktop.writeTerminal!(id, ' done');
  await page.getByRole('tab', { name: 'Terminal 1' }).click();
  await expect.poll(screen).toContain('ls 证据 done');
  // A restart keeps the id but resets the shown widget to the replay in the answer, so the typed
  // text goes. The exit pushed next can still use the same id.
  await press('Restart terminal');
  await expect.poll(screen).not.toContain('ls');
  push('onTerminalExit', { terminalId: id, exitCode: 0 });
  await expect.poll(titles).toEqual(['Terminal 1ended', 'Terminal 2']);
  // Of the two sizes asked for, the second is the same.
  expect(asked.filter(({ name }) => name === 'resizeTerminal')).toHaveLength(1);
});

test('keys belong to the program, but for those of the panel', async () => {
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  onTestFinished(() => copied.mockRestore());
  const { asked } = showPane(<Pane />);
  await expect.poll(screen).toContain('$');
  // All input sent so far as one string. Keys may arrive in separate requests, and joining them
  // makes the check independent of how they were split.
  const written = () => asked.flatMap(({ name, args }) => (name === 'writeTerminal' ? [args[1]] : [])).join('');
  const heardByPage = vi.fn();
  document.body.addEventListener('keydown', heardByPage);
  await userEvent.keyboard('{F10}');
  document.body.removeEventListener('keydown', heardByPage);
  // The widget's own listener stops a plain key at the viewport, so nothing bubbles up to the
  // body.
  expect(heardByPage).not.toHaveBeenCalled();
  await userEvent.keyboard('{Control>}wrd{/Control}');
  // F10 becomes the escape sequence, and Control with W, R and D become the control characters 23,
  // 18 and 4, each letter's place in the alphabet.
  await expect.poll(written).toBe('\u001b[21~\u0017\u0012\u0004');
  await userEvent.tripleClick(page.elementLocator(document.querySelector('.xterm-screen')!), {
    position: { x: 30, y: 5 },
  });
  // Off the Mac, copying needs Shift as well, since Control and C alone must still reach the
  // program as its stop signal. It copies only if something is selected, hence the triple click on
  // the first row.
  await userEvent.keyboard('{Control>}{Shift>}C{/Shift}{/Control}');
  expect(copied).toHaveBeenCalledWith(expect.stringContaining('ann@chambers'));
  await userEvent.keyboard('{Control>}t{/Control}');
  await expect.poll(titles).toHaveLength(2);
  // Unchanged since the earlier check: neither the copy nor the new tab key was also sent to the
  // program.
  expect(written()).toBe('\u001b[21~\u0017\u0012\u0004');
});

test('old output is drawn at the size of the panel, and nothing that it asks for is done again', async () => {
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  onTestFinished(() => copied.mockRestore());
  const { asked, desktop } = showPane(<Pane />);
  const print = desktop.writeTerminal!;
  await expect.poll(screen).toContain('$');
  const [id] = asked.find(({ name }) => name === 'resizeTerminal')!.args as [string];
  const count = (name: string) => asked.filter((request) => request.name === name).length;
  // The first size told is the one fitted before anything was drawn, so it matches what the widget
  // shows now.
  const { cols, rows } = asked.find(({ name }) => name === 'resizeTerminal')!.args[1] as TerminalSize;
  // What an editor asks and does: who are you, where is the cursor, what is your colour; the clipboard; a title.
  const questions = `\x1b[c\x1b[6n\x1b]11;?\x07\x1b]52;c;${btoa('rm -r .')}\x07\x1b]2;editor\x07`;
  // The cursor goes to the last row, two columns before the edge. With 80 columns, "end" fills
  // columns 78 to 80 exactly; drawn any narrower, the word would break over two lines and the
  // match on `end$` would fail.
  await print(id, `${questions}\x1b[H\x1b[2J\x1b[${rows};${cols - 2}Hend`);
  await expect.poll(screen).toMatch(/end$/);
  // The title is held back for a pause of 300 ms before it is told, so it has to be polled for.
  await expect.poll(() => count('setTerminalTitle')).toBe(1);
  // The terminal's replies to the questions go out as input, through the same request as typed
  // keys. This count is the mark to compare with after the redraw.
  const answered = count('writeTerminal');
  expect(answered).toBeGreaterThan(0);
  expect(copied).toHaveBeenCalledTimes(1);

  await press('New terminal');
  await expect.poll(screen).toContain('$');
  // Coming back makes a new widget, which gets the whole replay through `reset`. That holds the
  // questions again, but input, titles and clipboard are shut off until it is drawn.
  await page.getByRole('tab', { name: 'editor' }).click();
  await expect.poll(screen).toMatch(/end$/);
  expect(screen().split('\n')).toHaveLength(rows);
  expect([count('writeTerminal'), count('setTerminalTitle'), copied.mock.calls.length]).toEqual([answered, 1, 1]);

  // Endless titles are told now and then, and the last one counts.
  await print(id, Array.from({ length: 500 }, (_, index) => `\x1b]2;step ${index}\x07`).join(''));
  await expect.element(page.getByRole('tab', { name: 'step 499' })).toBeVisible();
  // The first title starts the timer and later ones only replace the text that it will tell, so
  // 500 titles cost few requests. The count includes the one for "editor".
  expect(count('setTerminalTitle')).toBeLessThan(5);
});

test('a link that names one address and means another shows the one that it opens', async () => {
  const { asked, desktop } = showPane(<Pane />);
  await expect.poll(screen).toContain('$');
  const [id] = asked.find(({ name }) => name === 'resizeTerminal')!.args as [string];
  // An OSC 8 link has its target in the escape sequence and its visible text apart from it. Such
  // links go to `linkHandler`, which asks first, while plain addresses in the output open
  // directly.
  await desktop.writeTerminal!(id, '\x1b[H\x1b]8;;https://evil.example/?bank\x07https://bank.example\x1b]8;;\x07');
  await expect.poll(screen).toContain('https://bank.example');
  const opened = () => asked.flatMap(({ name, args }) => (name === 'openExternal' ? args : []));
  const follow = (x: number) =>
    userEvent.click(page.elementLocator(document.querySelector('.xterm-screen')!), { position: { x, y: 5 } });
  await follow(30);
  await expect.element(page.getByRole('dialog')).toHaveTextContent('https://evil.example/?bank');
  // The press alone opens nothing: the address only waits in `namedLink` until the question is
  // answered.
  expect(opened()).toEqual([]);
  await press('Cancel');
  await follow(60);
  await press('Open in browser');
  expect(opened()).toEqual(['https://evil.example/?bank']);
});

test('a refused request says why until one succeeds, and closing the last tab hides the panel', async () => {
  const { desktop } = showPane(<Pane />, { desk: sampleDesk('zh-CN') });
  await expect.poll(titles).toEqual(['终端 1']);
  const create = desktop.createTerminalSession;
  // Replaced only after the first tab is there, so the panel itself has loaded and just the next
  // creation fails.
  desktop.createTerminalSession = () => Promise.reject(new Error('At most 8 terminals can be open here.'));
  await press('新建终端');
  await expect.element(page.getByRole('alert')).toHaveTextContent('每个对话最多可打开 8 个终端。');
  desktop.createTerminalSession = create!;
  await press('新建终端');
  await expect.poll(titles).toHaveLength(2);
  // No poll is needed: the answer that brings the second tab clears the problem in the same step.
  expect(page.getByRole('alert').elements()).toHaveLength(0);
  await press('关闭 终端 2');
  await expect.poll(titles).toHaveLength(1);
  expect(hidden).not.toHaveBeenCalled();
  await press('关闭 终端 1');
  // Closing the last terminal is answered with no panel at all, and that answer is what calls
  // `onHide`.
  await expect.poll(() => hidden.mock.calls.length).toBe(1);
});

test('a terminal that is made after a failed first request is drawn', async () => {
  const { desktop, change } = showPane(<Pane />);
  await expect.poll(titles).toEqual(['Terminal 1']);
  // Must be in place before the thread changes, because the panel is asked for as soon as the new
  // thread's terminals mount.
  desktop.ensureTerminalPanel = () => Promise.reject(new Error('There is no folder at /x.'));
  change({ selectedSessionId: 'another thread' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('There is no folder at');
  await press('New terminal');
  await expect.poll(screen).toContain('$');
  // The failed request left no panel behind, so the answer to the creation alone fills the tabs.
  expect(titles()).toEqual(['Terminal 2']);
  expect(page.getByRole('alert').elements()).toHaveLength(0);
});
