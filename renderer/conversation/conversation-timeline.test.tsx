/*
 * Runs a conversation thread in a real browser page and checks its tool rows, forking, redrawing,
 * search, scroll position and pictures. Each test calls `open`, which mounts a thread and keeps it
 * in the shared `shown`; the helpers that read rows and marks go through that variable, so they
 * work only afterwards, and `afterEach` removes the thread. Drawing and measuring take several
 * frames, so many checks poll or wait for frames instead of looking once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ToolItem, TranscriptItem } from '../../common/transcript.ts';
import { frames, message, messages, showThread, type TimelineActions } from './testing/shown-thread.tsx';

let shown: ReturnType<typeof showThread>;
afterEach(() => shown.remove());
const open = (transcript: readonly TranscriptItem[] | undefined, actions?: TimelineActions) => {
  shown = showThread({ id: 'one', transcript, width: 1000, ...(actions && { actions }) });
};

/**
 * `more` is spread last, so a test can override any default, such as the status.
 */
const tool = (id: string, toolName: string, more: Partial<ToolItem>): ToolItem => ({
  kind: 'tool',
  id,
  callId: id,
  toolName,
  status: 'success',
  label: `${toolName} was called`,
  createdAt: '2026-01-01T10:00:00.000Z',
  ...more,
});
/**
 * Gives null for a row that isn't in the page, despite the `!`; the test of the long thread relies
 * on that.
 */
const row = (id: string) => shown.pane.querySelector<HTMLElement>(`[data-message-id="${id}"]`)!;
/**
 * A message is read without the controls around it. Rows without a `.message` inside are read
 * whole.
 */
const text = (id: string) => (row(id).querySelector('.message') ?? row(id)).textContent;

test('tool rows say what was done, what went wrong and what came of it', async () => {
  const opened = vi.fn();
  const changes = vi.fn();
  const revealed = vi.fn();
  const input = { path: 'docs/notes/drafts/brief.md' };
  const diff = '@@ -1 +1 @@\n-old\n+new';
  const url = 'corvelane-file:a:b';
  open(
    [
      tool('edit', 'edit_document', { input, output: { diff } }),
      tool('failed', 'bash', {
        status: 'error',
        input: 'ls',
        output: { content: [{ type: 'text', text: 'No such file' }] },
      }),
      tool('read', 'read_file', { detail: 'hidden', output: '@@ no diff' }),
      tool('silent', 'think', {}),
      tool('made', 'save_result', { output: { outputs: [{ url, name: 'Opinion.docx' }] } }),
      tool('running', 'save_result', { status: 'running', output: { outputs: [{ url, name: 'Opinion.docx' }] } }),
    ],
    { onOpenWorkspaceFile: opened, onViewFileInDiff: changes, onRevealWorkspaceFile: revealed },
  );
  // The label keeps the last three parts of the path, and +1 -1 counts the one added and the one
  // removed line of the diff.
  expect(text('edit')).toContain('Edited notes/drafts/brief.md+1 -1done');
  expect(text('failed')).toBe('bash was calledfailed');
  expect(text('read')).not.toContain('hidden');
  // A call with neither input nor output has nothing to unfold.
  expect(row('silent').querySelector('button')!.disabled).toBe(true);
  expect(text('made')).toContain('Opinion.docxDOCX · Open preview');
  // The output is the same as in the row before, but a call that still runs shows no file yet.
  expect(text('running')).not.toContain('Opinion.docx');

  await userEvent.click(page.getByRole('button', { name: 'View docs/notes/drafts/brief.md in changes' }));
  const openButton = page.getByRole('button', { name: 'Open docs/notes/drafts/brief.md' });
  await userEvent.click(openButton);
  await userEvent.click(openButton, { button: 'right' });
  // Each action gets the full path, not the shortened label, and is called exactly once.
  expect([changes, opened, revealed].map(({ mock }) => mock.calls)).toEqual([
    [[input.path]],
    [[input.path]],
    [[input.path]],
  ]);
  // Pressing the file buttons inside the row must not unfold it.
  expect(row('edit').querySelector('.tool-body')).toBeNull();

  for (const id of ['edit', 'failed', 'read']) await userEvent.click(row(id).querySelector('[aria-expanded]')!);
  expect(row('edit').querySelector('.diff')!.textContent).toBe('@@ -1 +1 @@old1new');
  expect(row('failed').querySelector('pre')!.textContent).toBe('ls\n\nNo such file');
  expect(row('read').querySelector('pre')!.textContent).toBe('@@ no diff');

  // An opened call stays open while others arrive, and is forgotten with its row.
  shown.add(message('more'));
  expect(row('edit').querySelector('.tool-body')).not.toBeNull();
  shown.show({ transcript: [message('other')] });
  // The same id comes back folded, so its open state was dropped when the row left the transcript.
  shown.show({ transcript: [tool('edit', 'edit_document', { input, output: { diff } })] });
  expect(row('edit').querySelector('.tool-body')).toBeNull();
});

test('an answer can be forked by its place among the messages', async () => {
  const fork = vi.fn();
  const transcript = [
    message('p', 'user'),
    tool('t', 'read', {}),
    message('a', 'assistant', 'One'),
    tool('u', 'read', {}),
  ];
  open([...transcript, message('b', 'assistant', 'Two')], { onForkFromMessage: fork });
  const buttons = page.getByRole('button', { name: 'Fork conversation from this point' });
  expect(buttons.elements()).toHaveLength(2);
  await userEvent.click(buttons.nth(1));
  // Tool rows aren't counted: p is 0, a is 1 and b is 2, although b is the fifth item. The user's
  // message offers no fork, hence two buttons.
  expect(fork).toHaveBeenCalledWith(2, 'Two');
  shown.show({ actions: {} });
  expect(buttons.elements()).toHaveLength(0);
});

test('only what changed is drawn again when an answer grows', async () => {
  open([...messages(60), message('last')]);
  // The first drawing has to settle before the observer starts, or its changes would be counted
  // too.
  await frames(20);
  const changed = new Set<string>();
  const observer = new MutationObserver((records) => {
    for (const { target } of records) {
      const element = target instanceof Element ? target : target.parentElement!;
      // A change outside of any row is recorded by its class name, so it fails the test as well.
      changed.add(element.closest('[data-message-id]')?.getAttribute('data-message-id') ?? element.className);
    }
  });
  observer.observe(shown.pane, { subtree: true, childList: true, characterData: true, attributes: true });
  shown.write(' and so on');
  await frames(10);
  observer.disconnect();
  expect([...changed]).toEqual(['last']);
});

test('a thread that loads and an empty one say so, and one prompt needs no rail', () => {
  open(undefined);
  expect(shown.pane.textContent).toBe('Loading transcript…');
  shown.show({ transcript: [] });
  expect(shown.pane.textContent).toContain('Start the conversation');
  shown.show({ transcript: [message('p', 'user')] });
  expect(document.querySelector('.prompt-rail')).toBeNull();
  shown.add(message('q', 'user'));
  expect(document.querySelector('.prompt-rail ol')!.textContent).toMatch(/^1p .*2q/);
});

test('a long thread can be drawn as a whole for those who can’t scroll in it', async () => {
  open(messages(200));
  // Before the list is virtualized the first row may still be in the page, and its absence is
  // checked below.
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-virtualized')).not.toBeNull(), 10_000);
  const whole = page.getByRole('button', { name: 'Show the whole conversation' });
  const placeOfLast = () => row('m199').getBoundingClientRect().top;
  const place = placeOfLast();
  (whole.element() as HTMLElement).focus();
  expect(row('m0')).toBeNull();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(text('m0')).toContain('The notice'), 10_000);
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-waiting')).toBeNull(), 10_000);
  await expect.element(whole).toHaveFocus();
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(placeOfLast()).toBeCloseTo(place, -1);
  // Another thread begins as always.
  shown.show({ transcript: messages(90, 'n') });
  // The request is remembered by the id of the first row, so it doesn't carry over to a thread
  // that starts with another.
  await expect.element(whole).toHaveAttribute('aria-pressed', 'false');
});

/**
 * A locator looks the element up when it is used, so it can be made before the find bar exists.
 */
const field = page.getByRole('textbox', { name: 'Search conversation…' });
const found = () => document.querySelector('.thread-search-count')!.textContent;
const marked = () =>
  [...shown.pane.querySelectorAll('.thread-find-match, .thread-find-active')].map((one) => one.textContent);

test('find marks every occurrence in the whole thread and leaves the text as it was', async () => {
  // Four occurrences: one in bold, two run together and one in capitals. The row stands before 200
  // others, so the search has to reach rows far from the end.
  const needle = message('needle', 'assistant', 'A **Clause**, clauseclause and CLAUSE.');
  open([needle, ...messages(200)]);
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-virtualized')).not.toBeNull(), 10_000);
  await userEvent.click(page.getByRole('button', { name: 'Find' }));
  await expect.element(field).toHaveFocus();
  // Collects every count shown on the way, so that a brief wrong "0 results" is noticed too.
  const said = new Set<string | null>();
  const observer = new MutationObserver(() => said.add(found()));
  observer.observe(shown.pane, { subtree: true, childList: true, characterData: true });
  await userEvent.keyboard('clause');
  // "claus" is found as often as "clause", so the count alone doesn't tell that the last letter has arrived.
  await vi.waitFor(() => expect(marked()).toEqual(['Clause', 'clause', 'clause', 'CLAUSE']), 10_000);
  // The marks stand in the page before the count is drawn.
  await vi.waitFor(() => expect(found()).toBe('1 / 4'), 10_000);
  observer.disconnect();
  expect([...said], 'while the rows are drawn nobody knows').not.toContain('0 results');
  await vi.waitFor(() => {
    const match = shown.pane.querySelector('.thread-find-active')!.getBoundingClientRect();
    expect(match.top).toBeGreaterThan(shown.pane.getBoundingClientRect().top);
  }, 10_000);
  // Going back from the first match wraps round to the fourth, and going on from there returns to
  // the first.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  await vi.waitFor(() => expect(found()).toBe('4 / 4'), 10_000);
  expect(shown.pane.querySelectorAll('.thread-find-active')).toHaveLength(1);
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(found()).toBe('1 / 4'), 10_000);
  // Spaces alone count as no query, so the old marks must go as well.
  await userEvent.fill(field, '  ');
  await vi.waitFor(() => expect([found(), marked()]).toEqual(['0 results', []]), 10_000);
  await userEvent.keyboard('{Escape}');
  // An open search needs all rows; closing it lets the list be virtualized again.
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-virtualized')).not.toBeNull(), 10_000);
});

test('the find bar takes its room without moving the text, and gives the focus back', async () => {
  open(messages(40));
  await frames(20);
  // Setting `scrollTop` sends no wheel event, so an upward one first tells the pane that the
  // reader is leaving the end.
  shown.pane.dispatchEvent(new WheelEvent('wheel', { deltaY: -1, bubbles: true }));
  shown.pane.scrollTop = 600;
  await frames(3);
  const top = () => Math.round(row('m20').getBoundingClientRect().top);
  const before = top();
  const opener = page.getByRole('button', { name: 'Find' });
  await userEvent.click(opener);
  await expect.element(field).toHaveFocus();
  expect(top()).toBe(before);
  await userEvent.keyboard('{Escape}');
  await expect.element(opener).toHaveFocus();
  expect(top()).toBe(before);
});

test('an answer that grows under the marks of a search stays whole', async () => {
  open([message('a', 'assistant', 'The notice **names** no door. The notice')]);
  await userEvent.click(page.getByRole('button', { name: 'Find' }));
  await userEvent.keyboard('notice');
  await vi.waitFor(() => expect(found()).toBe('1 / 2'), 10_000);
  shown.write(' fails, and this notice too');
  // Checked without waiting: the new text must be there at once, even before the marks are
  // renewed.
  expect(text('a')).toContain('no door. The notice fails, and this notice too');
  await vi.waitFor(() => expect(found()).toBe('1 / 3'), 10_000);
  expect(text('a')).toBe('The notice names no door. The notice fails, and this notice too');
  await userEvent.keyboard('{Escape}');
  expect(row('a').querySelector('mark')).toBeNull();
  // Writes once more after the marks are gone, since text nodes left split or replaced by them
  // could lose or double what follows.
  shown.write('.');
  expect(text('a')).toBe('The notice names no door. The notice fails, and this notice too.');
});

test('a wide picture in a question is shown whole', async () => {
  // Wider than the thread, which `open` makes 1000 pixels wide, so the picture fits only if it is
  // scaled down.
  const canvas = Object.assign(document.createElement('canvas'), { width: 1400, height: 100 });
  const picture = {
    kind: 'image' as const,
    id: 'p',
    name: 'sum.png',
    mimeType: 'image/png',
    data: canvas.toDataURL().split(',')[1]!,
  };
  open([{ ...message('asked', 'user', 'How much?'), attachments: [picture] } as TranscriptItem]);
  const shownPicture = () => row('asked').querySelector('img')!;
  // The natural width is 0 until the picture has loaded, and its box means nothing before that.
  await expect.poll(() => shownPicture().naturalWidth).toBe(1400);
  const bubble = shownPicture().closest('.message-user')!.getBoundingClientRect();
  expect(shownPicture().getBoundingClientRect().right).toBeLessThan(bubble.right);
});
