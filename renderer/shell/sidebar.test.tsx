/*
 * Browser tests that mount the page over sample data and work it with mouse, keyboard and drags.
 * showPage returns the bridges, through which a test reads the state, sees which requests were
 * sent, changes a session from outside or replaces a request by one that fails. Elements are
 * looked up anew at each use, so the helpers still hold after the page has redrawn. Outcomes that
 * arrive later are polled for.
 */
import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { sampleDesk, session, workspace } from '../testing/sample-cases.ts';
import { showPage } from '../testing/show.tsx';

/**
 * The exclamation mark only satisfies the type checker: without a match this gives null, which the
 * test with hundreds of projects relies on.
 */
const row = (id: string) => document.querySelector<HTMLElement>(`[data-session-id="${id}"]`)!;
const header = (id: string) => document.querySelector<HTMLElement>(`[data-workspace-id="${id}"]`)!;
const item = (name: string) => page.getByRole('menuitem', { name, exact: true });

/** Presses one element and lets go over another, as a mouse does; `isOver` tells that the page has noticed. */
async function drag(from: HTMLElement, to: HTMLElement, isOver?: () => boolean): Promise<void> {
  from.scrollIntoView({ block: 'center' });
  // A point 40 px from the left edge and at half the height; the nudge shifts it on both axes.
  const at = (element: HTMLElement, nudge = 0) => {
    const box = element.getBoundingClientRect();
    return { clientX: box.left + 40 + nudge, clientY: box.top + box.height / 2 + nudge };
  };
  // Waits 40 ms after the event, so that the page can draw and measure before the next one comes.
  const send = async (target: EventTarget, type: string, place: { clientX: number; clientY: number }) => {
    const more = { bubbles: true, cancelable: true, isPrimary: true, button: 0, buttons: 1, pointerId: 1 };
    target.dispatchEvent(new PointerEvent(type, { ...more, ...place }));
    await new Promise((resolve) => setTimeout(resolve, 40));
  };
  await send(from, 'pointerdown', at(from));
  // The moves and the release go to the document and carry only coordinates, so the page itself
  // has to work out what lies beneath.
  await send(document, 'pointermove', at(from, 8));
  await send(document, 'pointermove', at(to));
  // Moves again and again until the page shows that it has noticed the target. The random part of
  // a pixel gives the events different places; letting go too early would drop the thread on
  // nothing.
  if (isOver) {
    await expect
      .poll(async () => {
        await send(document, 'pointermove', at(to, Math.random()));
        return isOver();
      })
      .toBe(true);
  }
  await send(document, 'pointerup', at(to));
}

// The drop is made only once the header is marked as the target. Afterwards the thread is selected
// under its new project, so the selection has to follow both ids.
test('a thread dropped on another project moves there, and the outcome is told', async () => {
  const bridges = await showPage();
  await drag(row('dilapidations').querySelector('button')!, header('osei'), () =>
    header('osei').classList.contains('is-target'),
  );
  await expect.element(page.getByText('Moved “Schedule of dilapidations” to Estate of M. Osei.')).toBeInTheDocument();
  expect(bridges.getState()).toMatchObject({ selectedWorkspaceId: 'osei', selectedSessionId: 'dilapidations' });
});

test('dropped anywhere else, or while it works, it stays', async () => {
  const bridges = await showPage({ desk: sampleDesk('zh-CN') });
  // Emptied so that requests from the loading of the page don't count.
  bridges.asked.length = 0;
  // Three drops that must not lead to a move: on another thread's row and on two project headers.
  // None of them waits for a mark, as no target is expected to accept.
  await drag(row('defence').querySelector('button')!, row('resolution'));
  await drag(row('defence').querySelector('button')!, header('jiangbei'));
  await drag(row('termination').querySelector('button')!, header('wangchuan'));
  expect(bridges.asked.map(({ name }) => name)).not.toContain('moveConversation');
});

test('projects change places at once; a refusal takes back the order and nothing newer', async () => {
  const bridges = await showPage();
  // Does nothing until the page has sent its request; then the promise below, which stays open,
  // puts its own reject here. The test thus decides when the refusal arrives.
  let refuse = () => {};
  bridges.desktop.reorderWorkspaces = () => new Promise((_, reject) => (refuse = () => reject(new Error('no'))));
  const order = () =>
    [...document.querySelectorAll<HTMLElement>('.project-row')].map((one) => one.dataset['workspaceId']);
  const first = header('harbour').parentElement!;
  // The project in the first place gets an inline transform when it makes room, which shows that
  // the drag has reached it.
  await drag(header('osei').querySelectorAll('button')[1]!, header('harbour'), () => first.style.transform !== '');
  await expect.poll(order).toEqual(['osei', 'harbour', 'pellworth']);
  // Arrives between the request and its refusal. Going back to a whole copy of the earlier state
  // would lose this title, so only the order may be restored.
  bridges.changeSession({ workspaceId: 'harbour', sessionId: 'forfeit' }, { title: 'Renamed meanwhile' });
  refuse();
  await expect.poll(order).toEqual(['harbour', 'pellworth', 'osei']);
  expect(row('forfeit').textContent).toContain('Renamed meanwhile');
});

test('a thread is renamed in its row, by the menu or the keyboard', async () => {
  const bridges = await showPage();
  await userEvent.keyboard('{Control>}{Shift>}R{/Shift}{/Control}');
  const field = page.getByRole('textbox', { name: /^Rename conversation/ });
  await field.fill('  Can the landlord forfeit?  ');
  // Enter is pressed with nothing but this name, blanks around it, in the field, and must send no
  // request at all.
  bridges.asked.length = 0;
  await userEvent.keyboard('{Enter}');
  await expect.element(field).not.toBeInTheDocument();
  expect(bridges.asked).toEqual([]);
  // After the shortcut the focus ends in a text area; after the menu, further down, it ends in the
  // thread's own row.
  expect(document.activeElement?.tagName).toBe('TEXTAREA');

  await userEvent.click(row('dilapidations'), { button: 'right' });
  await expect.element(item('Mark as read')).toBeVisible();
  await page.getByRole('menuitem', { name: /^Rename conversation/ }).click();
  await field.fill('Repairs');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => row('dilapidations').textContent).toContain('Repairs');
  expect(row('dilapidations').contains(document.activeElement)).toBe(true);
});

test('a long title gives way to what stands at the end of its row', async () => {
  const bridges = await showPage();
  // 14 characters taken 9 times make a title of 126, which can't fit beside the age.
  bridges.changeSession(
    { workspaceId: 'harbour', sessionId: 'forfeit' },
    { title: '违约金是否过分高于造成的损失'.repeat(9) },
  );
  await expect.poll(() => row('forfeit').textContent).toContain('违约金');
  const [title, age] = ['.one-line', 'time'].map((part) => row('forfeit').querySelector(part)!.getBoundingClientRect());
  // Compares the edges of the boxes: the title has to end before the age begins, however much of
  // it is cut off.
  expect(title!.right).toBeLessThanOrEqual(age!.left);
});

test('the menu of a project asks before it removes, and closes either way', async () => {
  const bridges = await showPage();
  const question = page.getByRole('alertdialog', {
    name: 'Remove Pellworth share purchase from Corvelane?',
  });
  const projects = () => document.querySelectorAll('.project-row').length;
  // Waits for the menu to close before it looks for the question, so that the key pressed next
  // reaches the dialog.
  const ask = async () => {
    await userEvent.click(header('pellworth'), { button: 'right' });
    await item('Remove').click();
    await expect.element(item('Remove')).not.toBeInTheDocument();
    await expect.element(question).toBeVisible();
  };
  await ask();
  // Enter right after opening has to close the question without removing: three projects remain,
  // and the focus returns to the header from which the menu was opened.
  await userEvent.keyboard('{Enter}');
  await expect.element(question).not.toBeInTheDocument();
  await expect.poll(() => header('pellworth').contains(document.activeElement)).toBe(true);
  expect(projects()).toBe(3);
  // Without its folder the project can't be opened again, nor can its conversations.
  bridges.desktop.listWorkspaceDirectory = () => Promise.reject(new Error('ENOENT'));
  await ask();
  await expect.element(question).toHaveTextContent('drag them onto another project first');
  await question.getByRole('button', { name: 'Remove' }).click();
  await expect.poll(projects).toBe(2);
  // The project has left the list, yet the state still holds its workspace: three there, two on
  // the page.
  expect(bridges.getState().workspaces).toHaveLength(3);
});

test('what is folded away is shared by all windows and survives them', async () => {
  await showPage();
  const key = 'corvelane:sidebar-collapse:v1';
  const projects = page.getByRole('button', { name: 'Projects' });
  // Another window has folded the recent threads; its event has not arrived yet.
  localStorage.setItem(key, JSON.stringify({ recent: true, pinned: 'true', workspaces: { harbour: true, odd: 1 } }));
  // Folding has to read the storage again before it writes. The other window's recent fold
  // survives, while values that aren't booleans are dropped: the text 'true' for pinned becomes
  // false, and odd with its 1 disappears.
  await projects.click();
  expect(JSON.parse(localStorage.getItem(key)!)).toEqual({
    recent: true,
    pinned: false,
    cases: true,
    workspaces: { harbour: true },
  });
  await expect.element(page.getByRole('button', { name: 'Recent' })).toHaveAttribute('aria-expanded', 'false');
  // Browsers send the storage event only to other windows, so the test sends it by hand. A null
  // key is what clear() reports; here the storage is still full, so the fold stays.
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  await expect.element(projects).toHaveAttribute('aria-expanded', 'false');
  localStorage.clear();
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  await expect.element(projects).toHaveAttribute('aria-expanded', 'true');
});

test('of hundreds of projects a window draws first what it can show, then their names, and threads where one looks', async () => {
  const projects = Array.from({ length: 200 }, (_, n) =>
    workspace(`p${n}`, `Project ${n}`, [session(`s${n}`, `Thread ${n}`, n), session(`t${n}`, `Other ${n}`, n)]),
  );
  const counts: number[] = [];
  // Notes the number of project rows whenever it changes, starting before the page is shown so
  // that the first drawing is caught. The first count must lie below 60, the last must be 200.
  const observer = new MutationObserver(() => {
    const drawn = document.querySelectorAll('.project-row').length;
    if (drawn && drawn !== counts.at(-1)) counts.push(drawn);
  });
  observer.observe(document, { childList: true, subtree: true });
  onTestFinished(() => observer.disconnect());
  const { state, transcripts } = sampleDesk();
  const selection = { selectedWorkspaceId: 'p150', selectedSessionId: 's150' };
  await showPage({ desk: { transcripts, state: { ...state, workspaces: projects, ...selection } } });
  // Checked twice, as the rows that are added later above the selected thread must not push it out
  // of the window.
  const isInView = () => {
    const { top, bottom } = row('s150').getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  };
  expect(isInView()).toBe(true);
  await expect.poll(() => counts.at(-1)).toBe(200);
  expect(counts[0]).toBeLessThan(60);
  expect(isInView()).toBe(true);
  // The projects hold 400 threads, two in each of 200. Their names are drawn by now, but the
  // threads of one far from view, such as p80, wait until it is scrolled to.
  expect(document.querySelectorAll('[data-session-id]').length).toBeLessThan(120);
  expect(row('s80')).toBeNull();
  document.querySelector('[data-workspace-id=p80]')?.scrollIntoView();
  await expect.poll(() => row('s80')).not.toBeNull();
});

test('a menu, a new name and a folded list draw only the project that they are in', async () => {
  // Collects the ids of projects whose path has been read. The getter below thus serves as a probe
  // for drawing, as long as drawing a project reads its path.
  const drawn = new Set<string>();
  const workspaces = ['first', 'second', 'third'].map((id) =>
    Object.defineProperty(workspace(id, id, [session(`${id}-thread`, 'Thread', 0)]), 'path', {
      enumerable: true,
      get: () => {
        drawn.add(id);
        return `/${id}`;
      },
    }),
  );
  const { state, transcripts } = sampleDesk();
  const selection = { selectedWorkspaceId: 'first', selectedSessionId: 'first-thread' };
  await showPage({ desk: { transcripts, state: { ...state, workspaces, ...selection } } });
  await expect.element(header('second')).toBeVisible();
  const steps: (() => Promise<unknown>)[] = [
    async () => header('second').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })),
    () => item('Edit name').click(),
    () => userEvent.keyboard('New{Escape}'),
    async () => header('second').querySelector('button')!.click(),
  ];
  // Cleared before the step, so that the first drawing and earlier steps don't count. Waiting for
  // one entry first keeps a step that draws nothing from passing.
  for (const step of steps) {
    drawn.clear();
    await step();
    await expect.poll(() => drawn.size).toBeGreaterThan(0);
    expect([...drawn]).toEqual(['second']);
  }
});

test('the history of thousands of threads draws a hundred, and more where one scrolls', async () => {
  const sessions = Array.from({ length: 500 }, (_, n) => session(`s${n}`, `Thread ${n}`, n));
  const { state, transcripts } = sampleDesk();
  const selection = { selectedWorkspaceId: 'old', selectedSessionId: 's0' };
  await showPage({
    desk: { transcripts, state: { ...state, workspaces: [workspace('old', 'Old', sessions)], ...selection } },
  });
  await page.getByRole('button', { name: 'Earlier conversations' }).click();
  const list = () => document.querySelector('.session-history-list')!;
  await expect.poll(() => list().childElementCount).toBe(100);
  // Reaching the end of the list adds the next hundred, from 100 to 200 of the 500.
  list().scrollTo(0, list().scrollHeight);
  await expect.poll(() => list().childElementCount).toBe(200);
  // The age grows with n, which makes this the oldest thread; the search has to cover more than
  // the rows drawn so far.
  await page.getByRole('searchbox').fill('Thread 499');
  await expect.poll(() => list().textContent).toContain('Thread 499');
});
