/*
 * Starts the real shell once, with a headless browser, and looks at it from both sides: through
 * the `shell` object as the program does, and through puppeteer, attached to the same browser, as
 * a user or a page would. The handlers set in `beforeAll` write what pages report into `heard`,
 * `outside` and `keys`. Before each test these are emptied, the old windows destroyed and a new
 * one opened, so `window` and `page` stand for the same fresh window. Tests share the folder and
 * the browser, and therefore have to run one after another.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Frame, Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startShell } from './start-shell.ts';
import { attachToWindows, openDialog, windowPages } from './testing/attach.ts';
import type { Sender, Shell, ShellPort, ShellWindow } from './types.ts';

/**
 * These two exist only in the page, where the bridge script sets them. They are declared for the
 * functions given to `page.evaluate`, which run there; used directly in a test they would throw.
 */
declare const port: ShellPort;
declare const received: { text: string; sizes: number[] }[];

/**
 * Runs as the body of a function that gets `takeShellPort`. It puts the port on `globalThis`
 * because `page.evaluate` can't reach a local variable. With the constant `mark` from below, each
 * page that loads says 'started here' first.
 */
const bridgeScript = `
  globalThis.port = takeShellPort();
  globalThis.received = [];
  port.onMessage((text, attachments) => received.push({ text, sizes: attachments.map((bytes) => bytes.length) }));
  port.send('started ' + port.constants.mark);
`;
/**
 * The `srcdoc` frame has the page's own origin, so tests can reach into it. It also makes two the
 * usual number of frames.
 */
const pageHtml = `<!doctype html><title>Test</title>
<a id="link" href="https://example.com/link" target="_blank">link</a>
<textarea id="field"></textarea><input type="file" id="file"><iframe srcdoc="<p>frame"></iframe>`;

/** `npm test` has built it. */
const built = (name: string) => readFile(new URL(`../../build/${name}.js`, import.meta.url), 'utf8');

const eventually = { timeout: 30_000 };
/**
 * Replaced by a function that does nothing in `beforeAll`, and watched in `afterAll` to learn when
 * the shell has finished.
 */
const exit = vi.spyOn(process, 'exit');
let folder: string;
let shell: Shell;
let browser: Browser | undefined;
let window: ShellWindow;
let page: Page;
let heard: { sender: Sender; text: string }[] = [];
let outside: string[] = [];
let keys: string[] = [];
let first: { heard: string[]; windows: number };

beforeAll(async () => {
  // The process that runs the tests must outlive the program under test.
  exit.mockImplementation(() => undefined as never);
  folder = await mkdtemp(join(tmpdir(), 'shell-test-'));
  await mkdir(join(folder, 'page'));
  await writeFile(join(folder, 'page', 'index.html'), pageHtml);
  ({ shell } = await startShell({
    applicationName: 'Test',
    userDataDir: join(folder, 'data'),
    pageFolder: join(folder, 'page'),
    windowScript: await built('shell-window'),
    dialogScript: await built('shell-dialog'),
    bridgeScript,
    language: () => 'en',
    headless: true,
    automation: true,
    pageConstants: { mark: 'here' },
    firstWindow: { width: 1000, height: 700 },
  }));
  // The program listens only after its first page has spoken.
  await createWindow();
  // Set once for the whole shell, not for one window: the windows that `beforeEach` opens later
  // rely on the same rule and handlers.
  shell.setKeyRules([{ name: 'new-window', key: 'n', shift: false }]);
  shell.setPageMessageHandlers({
    onMessage: (sender, text) => void heard.push({ sender, text }),
    // Names the kind of sender in the answer, so a test can tell from the page's side how the
    // program saw it.
    onSyncMessage: (sender, text) => `${sender.isMainFrame ? 'page' : 'frame'} asked ${text}`,
    onKey: (_window, name) => void keys.push(name),
    onOutsideAddress: (_window, address) => void outside.push(address),
  });
  browser = await vi.waitUntil(() => attachToWindows(join(folder, 'data')), eventually);
  // Kept now, because `beforeEach` empties `heard` and replaces this window before the first test
  // can look.
  first = { heard: heard.map(({ text }) => text), windows: (await pages()).length };
});

/**
 * Puts the new window into the shared `window` and returns once its page has loaded. It doesn't
 * set `page`, which needs the attached browser.
 */
async function createWindow(): Promise<void> {
  window = await shell.createWindow({
    width: 1000,
    height: 700,
    minWidth: 560,
    minHeight: 600,
    backgroundColor: '#ffffff',
    title: 'Test',
  });
  await new Promise<void>((resolve) => window.page.on('loaded', resolve));
}

beforeEach(async () => {
  // Emptied before the new window opens, so that `heard` begins with that window's own 'started
  // here'. Several tests count from there. The handlers read the variables at each call and so
  // fill the new arrays.
  heard = [];
  outside = [];
  keys = [];
  for (const old of shell.windows) old.destroy();
  // Until then the last page in the list could be one that is just going.
  await vi.waitUntil(async () => (await pages()).length === 0, eventually);
  await createWindow();
  page = await vi.waitUntil(async () => (await pages())[0], eventually);
  page.setDefaultTimeout(30_000);
});

afterAll(async () => {
  // Drops only the connection of the tests; ending the shell is left to `shell.exit`.
  await browser?.disconnect();
  shell.exit(0);
  // The folder holds the browser's data, so it is removed only after the shell has asked for the
  // process to end.
  await vi.waitUntil(() => exit.mock.calls.length > 0, { timeout: 30_000 });
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

const pages = async () => (browser ? windowPages(browser) : []);

test('the window that opens with the browser is the first one, and what its page says waits to be heard', () => {
  expect(first).toEqual({ heard: ['started here'], windows: 1 });
});

test('messages arrive in order, whatever they carry', async () => {
  // 800,000 characters, more than the 500,000 up to which `deliver` in page-receiver.ts sends a
  // text directly. As UTF-8 it has 2,400,000 bytes, which fit into a single body.
  const long = '案件'.repeat(400_000);
  // Not awaited one by one: the three are under way together, and the short last one must not
  // overtake the long one that the page has to fetch. The attachment without bytes must arrive
  // too, as a size of 0.
  const sent = [
    window.page.send('first', [new Uint8Array(3), new Uint8Array(0)]),
    window.page.send(long),
    window.page.send('last'),
  ];
  await vi.waitFor(async () => expect(await page.evaluate(() => received.length)).toBe(3), eventually);
  await Promise.all(sent);
  expect(await page.evaluate(() => received.map(({ text, sizes }) => [text.length, text.slice(0, 5), sizes]))).toEqual([
    [5, 'first', [3, 0]],
    [long.length, long.slice(0, 5), []],
    [4, 'last', []],
  ]);
  await page.evaluate(() => ['a', 'b', 'c'].forEach((text) => port.send(text)));
  await vi.waitFor(() => expect(heard.map(({ text }) => text)).toEqual(['started here', 'a', 'b', 'c']), eventually);
});

// Who sends is found out from the frame id of the paused request, which the page can't choose.
// Nothing that a page writes into its message changes it.
test('the browser tells who sends, and frames get no connection', async () => {
  expect(heard[0]?.sender).toMatchObject({ isMainFrame: true, frameAddress: page.url() });
  expect(await page.evaluate(() => port.sendSync('问题'))).toBe('page asked 问题');
  const seen = await page.evaluate(() => {
    const frame = document.querySelector('iframe')?.contentWindow as unknown as typeof globalThis;
    // Taken from the frame's own window, so that the browser counts the request as the frame's.
    // The constructor of the outer page would make it one of the main frame.
    const request = new frame.XMLHttpRequest();
    request.open('POST', `${location.origin}/.shell/sync`, false);
    request.send('x');
    const names = [globalThis, frame].flatMap((scope) => Object.getOwnPropertyNames(scope));
    // The handle under which the page's script waits has 'Shell' in its name, and `take` deletes
    // it when it fetches the script. A name left over would let a page reach the script.
    return { answer: request.responseText, left: names.filter((name) => name.includes('Shell')) };
  });
  expect(seen).toEqual({ answer: 'frame asked x', left: [] });
});

test('keys reach the program, the page or nobody, but not the browser', async () => {
  const prevented = (key: string) =>
    page.evaluate((name) => {
      const event = new KeyboardEvent('keydown', { key: name, ctrlKey: true, bubbles: true, cancelable: true });
      // `dispatchEvent` answers false when a listener prevented the event, so the negation is true
      // for a key that was taken.
      return !document.querySelector('#field')?.dispatchEvent(event);
    }, key);
  // Stops the event at the field, so a listener further up that waits for it to bubble would hear
  // nothing. The shell must notice the keys all the same.
  await page.evaluate(() =>
    document.querySelector('#field')?.addEventListener('keydown', (event) => event.stopPropagation()),
  );
  expect(await prevented('n')).toBe(true);
  await vi.waitFor(() => expect(keys).toEqual(['new-window']), eventually);
  // The field keeps its keys to itself without taking them: the browser must still not print or reload.
  for (const key of ['p', 'r', 't', 'j']) expect(await prevented(key), key).toBe(true);
  // Copying, pasting, selecting all and undoing must go on working in a field, so these are left
  // alone.
  for (const key of ['c', 'v', 'a', 'z', '+', 'w']) expect(await prevented(key), key).toBe(false);
  // Reaches the page with a delay, so the first tries below may still report the key. That is why
  // `keys` is emptied at each try.
  shell.setTerminalFocused(window.page, true);
  await vi.waitFor(async () => {
    keys = [];
    await prevented('n');
    // A whole round trip to the program gives a report of the key time to arrive before `keys` is
    // checked.
    await page.evaluate(() => port.sendSync(''));
    expect(keys).toEqual([]);
  }, eventually);
});

test('a page stays where it is, and other addresses are reported', async () => {
  await page.click('#link');
  await vi.waitFor(() => expect(outside).toEqual(['https://example.com/link']), eventually);
  await page.evaluate(() => globalThis.open('https://example.com/opened'));
  // Unlike the two before, this would replace the page itself. It arrives as a request for a
  // document, which `answer` in page-requests.ts aborts and reports.
  await page.evaluate(() => location.assign('https://example.com/assigned'));
  await vi.waitFor(
    () => expect(outside.slice(1)).toEqual(['https://example.com/opened', 'https://example.com/assigned']),
    eventually,
  );
  // Joined into one string: no message was delivered, and the address is still the window's.
  expect(await page.evaluate(() => received.length + location.href)).toBe(`0${window.page.address}`);
  // A link with `_blank` and `open` would each have made another page.
  expect(await pages()).toHaveLength(1);
});

test('a document in whose frame nothing may run is part of the window too', async () => {
  const prevented = await page.evaluate(async () => {
    const frame = document.createElement('iframe');
    // Without `allow-scripts` nothing runs in the frame, but `allow-same-origin` lets the outer
    // page reach its document. Keys and clicks in there can therefore be handled only from
    // outside.
    frame.setAttribute('sandbox', 'allow-same-origin');
    frame.srcdoc = '<a href="https://example.com/cited">cited</a>';
    document.body.append(frame);
    // Until it has loaded, the frame holds an empty first document without the link.
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const link = frame.contentDocument?.querySelector('a');
    const press = (key: string) =>
      !link?.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }));
    link?.click();
    return [press('n'), press('t'), press('c')];
  });
  // 'n' has a rule of the program, 't' is kept from the browser, and 'c' stays free for copying.
  expect(prevented).toEqual([true, true, false]);
  await vi.waitFor(() => expect([keys, outside]).toEqual([['new-window'], ['https://example.com/cited']]), eventually);
});

test('a page of the browser’s own is closed at once', async () => {
  const client = await browser!.target().createCDPSession();
  const { targetId } = await client.send('Target.createTarget', { url: 'chrome://version' });
  // The target exists for a moment before the shell closes it, so the list is asked again until it
  // is gone.
  await vi.waitFor(async () => {
    const { targetInfos } = await client.send('Target.getTargets');
    expect(targetInfos.map((target) => target.targetId)).not.toContain(targetId);
  }, eventually);
});

test('a window closes only when the program lets it', async () => {
  let held = true;
  let closed = false;
  window.on('close', (event) => held && event.preventDefault());
  window.on('closed', () => (closed = true));
  // With `runBeforeUnload` puppeteer asks the page to close and doesn't wait for it, so the call
  // returns even while the window is held.
  await page.close({ runBeforeUnload: true });
  // Sent after the attempt to close: that it arrives shows that page and connection outlived it.
  await page.evaluate(() => port.send('still here'));
  await vi.waitFor(() => expect(heard.at(-1)?.text).toBe('still here'), eventually);
  expect(closed).toBe(false);
  held = false;
  await page.close({ runBeforeUnload: true });
  await vi.waitFor(() => expect([closed, shell.windows.length]).toEqual([true, 0]), eventually);
});

test('a chosen file tells its path, a made one has none', async () => {
  const file = join(folder, '证据 1.txt');
  await writeFile(file, 'x');
  // The cast names the one method needed, because the selector gives no type that has it.
  const input = await page.waitForSelector('input[type=file]');
  await (input as unknown as { uploadFile(path: string): Promise<void> }).uploadFile(file);
  const paths = await page.evaluate(async () => {
    const [chosen] = document.querySelector<HTMLInputElement>('#file')?.files ?? [];
    // The second file exists only in the page's memory, so there is no path to find and the answer
    // is an empty text.
    return [chosen && (await port.getPathForFile(chosen)), await port.getPathForFile(new File(['x'], 'made.txt'))];
  });
  expect(paths).toEqual([file, '']);
});

test('a page that loads anew or dies comes back with its connection and the focus', async () => {
  window.page.reload();
  // One greeting from the first load and one from the second: the bridge script ran again and got
  // a connection.
  await vi.waitFor(() => expect(heard).toHaveLength(2), eventually);
  const client = await page.createCDPSession();
  // Not awaited, since a page that crashes may never answer the command that crashed it.
  client.send('Page.crash').catch(() => undefined);
  // The crashed state passes, so it has to be seen before the test waits for the recovery.
  await vi.waitFor(() => expect(window.page.isCrashed()).toBe(true), eventually);
  await vi.waitFor(() => expect([window.page.isCrashed(), heard.length]).toEqual([false, 3]), eventually);
  await window.page.send('again');
  const [reloaded] = await pages();
  // The page that came back has a new `received`, so only 'again' is in it.
  expect(await reloaded?.evaluate(() => received.length)).toBe(1);
  await vi.waitFor(async () => expect(await reloaded?.evaluate(() => document.hasFocus())).toBe(true), eventually);
});

/**
 * A dialog with a parent is a frame within that window's page, not a page of its own. Its keys go
 * through `page.keyboard`, which types wherever the focus is.
 */
const dialogOf = (of: Page): Promise<Frame> => vi.waitUntil(() => openDialog(of), eventually);

test('saving proposes a name, keeps its ending, and asks before it replaces a file', async () => {
  await writeFile(join(folder, 'report.pdf'), 'old');
  const chosen = shell.chooseSavePath({
    title: 'Export',
    parent: window,
    defaultPath: join(folder, 'report.pdf'),
    extension: 'pdf',
  });
  const dialog = await dialogOf(page);
  // Accepts the proposed name. A file of that name was just written, so a question must appear,
  // and Escape takes back only the question, not the dialog.
  await page.keyboard.press('Enter');
  await dialog.waitForSelector('[role=alertdialog]');
  await page.keyboard.press('Escape');
  await dialog.waitForSelector('[role=alertdialog]', { hidden: true });
  // Only the name is selected, not its ending.
  await page.keyboard.type('答辩状');
  await page.keyboard.press('Enter');
  expect(await chosen).toBe(join(folder, '答辩状.pdf'));
  // Choosing a path writes nothing.
  expect(await readFile(join(folder, 'report.pdf'), 'utf8')).toBe('old');
  // The page and its `srcdoc` frame remain; a third one would be the dialog.
  await vi.waitFor(() => expect(page.frames()).toHaveLength(2), eventually);
});

test('files are found by typing and chosen with the keyboard', async () => {
  await mkdir(join(folder, 'case', 'evidence'), { recursive: true });
  // Written out of order, so that the result at the end shows that the dialog sorts them.
  for (const name of ['b.pdf', 'a.pdf', 'note.txt']) await writeFile(join(folder, 'case', 'evidence', name), 'x');
  const chosen = shell.chooseFiles({ title: 'Attach', parent: window, multiple: true, defaultPath: folder });
  const dialog = await dialogOf(page);
  // Three clicks select the whole address, so that typing replaces it.
  await (await dialog.$('[role=combobox]'))?.click({ count: 3 });
  await page.keyboard.type(join(folder, 'ca'));
  await dialog.waitForSelector('#completions [role=option]');
  // Completes 'ca' to 'case' and offers what lies in there, which is only 'evidence'. The next Tab
  // goes one folder deeper, to the three files.
  await page.keyboard.press('Tab');
  await dialog.waitForFunction(() => document.querySelector('#completions')?.textContent === 'evidence');
  await page.keyboard.press('Tab');
  await dialog.waitForFunction(() => document.querySelector('#completions')?.children.length === 3);
  await page.keyboard.press('Enter');
  await dialog.waitForFunction(() => document.querySelectorAll('[data-index]').length === 3);
  // Typed into the list it narrows the three files to the two whose names contain it.
  await page.keyboard.type('pdf');
  await dialog.waitForFunction(() => document.querySelectorAll('[data-index]').length === 2);
  await page.keyboard.down('Shift');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.up('Shift');
  await page.keyboard.press('Enter');
  expect(await chosen).toEqual(['a.pdf', 'b.pdf'].map((name) => join(folder, 'case', 'evidence', name)));
});

test('a question ends with its window', async () => {
  const answer = shell.askText({ parent: window, message: 'Code?' });
  // The dialog must be open first, or the test would only cover a question that was never shown.
  await dialogOf(page);
  window.destroy();
  expect(await answer).toBeUndefined();
});

test('a message can be read where there is no window yet', async () => {
  window.destroy();
  const answer = shell.showMessage({ message: 'It could not start.', buttons: ['Try again', 'End'] });
  const isDialog = (one: Page) => one.url().includes('/dialog/');
  const alone = await vi.waitUntil(async () => (await pages()).find(isDialog), eventually);
  await alone.waitForSelector('[data-corvelane-ready]');
  // The window is gone before the key is up again.
  await alone.keyboard.press('Escape').catch(() => undefined);
  // The index of 'End': Escape chose the second of the two buttons.
  expect(await answer).toBe(1);
});

test('a notification outlives the page that was shown when it came', async () => {
  const client = await browser!.target().createCDPSession();
  const hiddenPage = () =>
    vi.waitUntil(async () => {
      // Looks for `emptyPath`, the address of an empty page that belongs to no window.
      const { targetInfos } = await client.send('Target.getTargets');
      return targetInfos.find(({ url }) => url.endsWith('/empty'))?.targetId;
    }, eventually);
  const told: string[] = [];
  const show = (title: string) =>
    shell.showNotification({
      title,
      body: 'Finished',
      onClick: () => told.push(`${title} clicked`),
      onClose: () => told.push(`${title} closed`),
    });
  // Hides the outer `first` within this test.
  const first = show('one');
  show('two');
  const targetId = await hiddenPage();
  // Notifications tied to this window's page would now be lost. That 'one' still reports its end
  // shows that they hang on the hidden page.
  window.destroy();
  first.close();
  await vi.waitFor(() => expect(told).toEqual(['one closed']), eventually);
  // Without its page nothing could be told any more; the next one gets a new page.
  await client.send('Target.closeTarget', { targetId });
  await vi.waitFor(() => expect(told).toEqual(['one closed', 'two closed']), eventually);
  show('three').close();
  await vi.waitFor(() => expect(told.at(-1)).toBe('three closed'), eventually);
});

test('a document is printed without being run', async () => {
  const pdf = await shell.printToPdf('<h1>Report</h1><script>document.body.innerHTML = "<p>".repeat(5000)</script>');
  // Latin-1 turns each byte into one character, so the binary parts of the file can't disturb the
  // search.
  const text = Buffer.from(pdf).toString('latin1');
  expect(text.startsWith('%PDF')).toBe(true);
  // Had the script run, 5000 paragraphs would fill many pages. The `\b` keeps `/Pages`, the node
  // above the pages, from being counted.
  expect(text.match(/\/Type \/Page\b/g)).toHaveLength(1);
  // Whoever gets the paper reads in its properties what made it, and on which system.
  expect(text).toContain('/Creator (Corvelane)');
});

test('called back from the Dock without a window, the program is asked for one', async () => {
  const called = vi.fn();
  shell.onSecondInstance(called);
  // As on macOS, where the browser opens a page of its own then.
  const openOwnPage = async () => {
    const session = await browser!.target().createCDPSession();
    const opened = await session.send('Target.createTarget', { url: 'chrome://version/' });
    // The shell has closed it: `browser` may not even have heard of it by then.
    await vi.waitUntil(async () => {
      const { targetInfos } = await session.send('Target.getTargets');
      return targetInfos.every(({ targetId }) => targetId !== opened.targetId);
    }, eventually);
  };
  // A window is open here, so the page is closed without a call to the program.
  await openOwnPage();
  expect(called).not.toHaveBeenCalled();
  // Listens before the window is destroyed, so that the event can't be missed.
  const closed = new Promise<void>((resolve) => shell.onAllWindowsClosed(resolve));
  window.destroy();
  await closed;
  await openOwnPage();
  await vi.waitFor(() => expect(called).toHaveBeenCalledOnce(), eventually);
});
