/*
 * Runs the whole page in a browser, with the bridges from showPage on its other side. A test sets
 * the state with change, sends an event with push, and acts by roles and keys as a user would;
 * what the page asks for in return is collected in asked. The page answers with a delay, so
 * expectations are polled. Before something is expected to be absent, a test often waits for a
 * sign that the page has caught up.
 */
import axe from 'axe-core';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createEmptyDesktopAppState, type SessionRecord } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import { sampleDesk, session, workspace } from '../testing/sample-cases.ts';
import { showPage } from '../testing/show.tsx';

/**
 * The exact match concerns names given as text; a pattern is matched as it is written.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const names = (asked: readonly { name: string }[]) => asked.map(({ name }) => name);
/**
 * Leaves out reads, subscriptions and the like, so that what remains is the request a key has
 * caused. The beginning of a name is enough to exclude it.
 */
const noAnswer = (name: string) => !/^(get|on|bootstrap|project|list|beginOpening|endOpening)/.test(name);

test('the shown thread follows the selection; an answer to a thread left behind is never shown', async () => {
  const bridges = await showPage();
  await expect.element(page.getByText('Not on this notice.')).toBeVisible();
  // The heading is awaited before the push below. Otherwise the first thread might still be shown,
  // and the answer wouldn't be a late one.
  bridges.change({ selectedSessionId: 'dilapidations' });
  await expect.element(page.getByRole('heading', { name: 'Schedule of dilapidations' })).toBeVisible();
  bridges.push('onSelectedTranscriptChanged', { workspaceId: 'harbour', sessionId: 'forfeit', transcript: [] });
  await expect.element(page.getByText('Not on this notice.')).not.toBeInTheDocument();
});

test('a mail that was attached from another folder is opened by way of the case, one of the project by itself', async () => {
  const bridges = await showPage();
  // Both names are nine characters long, so the end of the path is the name: "offer.eml" and
  // "reply.eml".
  const file = (fsPath: string) =>
    ({ kind: 'file', name: fsPath.slice(-9), mimeType: 'message/rfc822', fsPath }) as const;
  const { path } = bridges.getState().workspaces.find(({ id }) => id === 'harbour')!;
  const attachments = [file('/home/ann/Downloads/offer.eml'), file(`${path}/reply.eml`)];
  const item = { kind: 'message', id: 'm', role: 'user', text: 'Read these', createdAt: '', attachments } as const;
  bridges.push('onSelectedTranscriptChanged', { workspaceId: 'harbour', sessionId: 'forfeit', transcript: [item] });
  // A recognisable id: when it turns up in the call to openFile, the mail from outside went
  // through the case first. The reply lies under the project's own path and is asked for with
  // openWorkspaceFile instead.
  bridges.legal.resolveFile = () => ({ fileId: 'taken', versionId: '1' });
  await button(/offer\.eml/).click();
  await expect
    .poll(() => bridges.asked.find(({ name }) => name === 'openFile')?.args[1])
    .toMatchObject({ fileId: 'taken' });
  await button(/reply\.eml/).click();
  await expect.poll(() => names(bridges.asked)).toContain('openWorkspaceFile');
});

test('a notice that was dismissed stays away from its thread alone', async () => {
  const bridges = await showPage();
  const notice = page.getByText('written by a newer version', { exact: false });
  // Each call sends the schema notice again, so a dismissal has to outlast a new transcript for
  // the same thread.
  const show = (sessionId: string) => {
    bridges.change({ activeView: 'threads', selectedSessionId: sessionId });
    const schemaInfo = { schemaVersion: 9, writtenByNewerRuntime: true };
    bridges.push('onSelectedTranscriptChanged', { workspaceId: 'harbour', sessionId, transcript: [], schemaInfo });
  };
  show('forfeit');
  await button('Dismiss notice').click();
  // The settings take the place of the threads, so the dismissal must also survive that the thread
  // is gone from the page for a while.
  bridges.change({ activeView: 'settings' });
  show('forfeit');
  // The notice would also be missing while nothing is drawn, so the thread's heading is awaited
  // first.
  await expect.element(page.getByRole('heading', { name: 'Can the landlord forfeit?' })).toBeVisible();
  await expect.element(notice).not.toBeInTheDocument();
  show('dilapidations');
  await expect.element(notice).toBeVisible();
});

test('the settings replace the page and lead back to the thread that was being written', async () => {
  const bridges = await showPage();
  await button('New conversation').click();
  await page.getByRole('textbox', { name: 'New conversation prompt' }).fill('Half a sentence');
  await button(/^Settings/).click();
  await button('Back to app').click();
  await expect.element(page.getByRole('textbox', { name: 'New conversation prompt' })).toHaveValue('Half a sentence');
  // The way back leads to the view that was left, not to the list of threads, and the words typed
  // there are kept.
  expect(bridges.getState().activeView).toBe('new-thread');
});

test('a project without threads opens for writing the first one, once', async () => {
  const desk = sampleDesk();
  const empty = workspace('empty', 'Empty', []);
  const state = { ...desk.state, workspaces: [empty], selectedWorkspaceId: 'empty', selectedSessionId: '' };
  const bridges = await showPage({ desk: { ...desk, state } });
  await expect.poll(() => bridges.getState().activeView).toBe('new-thread');
  // The project still has no sessions, yet this time its empty page stays and writing isn't
  // started a second time.
  bridges.change({ activeView: 'threads', workspaces: [{ ...empty, kind: 'worktree' }] });
  await expect.element(page.getByText('Start a conversation about this folder', { exact: false })).toBeVisible();
  // There is no composer on this page to show the failure, so it needs an alert here. The file
  // names inside the sentence have to come through whole.
  bridges.change({
    lastError:
      'This copy holds changes that the project does not have, so it was kept: a.md, b.md. Save what you need elsewhere, delete the rest and remove the copy again. It lies in /copies/a',
  });
  await expect.element(page.getByRole('alert')).toHaveTextContent('kept: a.md, b.md. Save what you need elsewhere');
});

test.each([
  ['{Control>},{/Control}', 'setActiveView'],
  ['{Meta>}b{/Meta}', 'setSidebarCollapsed'],
  ['{Control>}{Shift>}O{/Shift}{/Control}', 'setActiveView'],
  ['{Control>}{Shift>}F{/Shift}{/Control}', undefined],
])('%s asks for %s', async (keys, request) => {
  const bridges = await showPage();
  // Emptied in place, so that the bridges go on writing to the same list and the calls made at the
  // start aren't taken for the answer to a key.
  bridges.asked.length = 0;
  await userEvent.keyboard(keys);
  await expect.poll(() => names(bridges.asked).find(noAnswer)).toBe(request);
});

test('keys pressed in the terminal are its own, but for the one that closes it', async () => {
  const bridges = await showPage();
  bridges.push('onCommand', 'toggle-terminal');
  const terminal = page.getByRole('region', { name: 'Terminal' });
  // Once it is drawn it takes the focus.
  await expect.poll(() => document.activeElement?.closest('.xterm')).toBeTruthy();
  // The terminal reports its size once it is drawn. Waiting for that keeps the call out of the
  // list that is emptied below.
  await expect.poll(() => names(bridges.asked)).toContain('resizeTerminal');
  // The focus moves from the terminal's text to a button of its frame: the keys must belong to the
  // terminal from there too.
  terminal.getByRole('button', { name: 'Maximize terminal' }).element().focus();
  bridges.asked.length = 0;
  await userEvent.keyboard('{Control>}b{/Control}{Control>}f{/Control}');
  // Elsewhere the first of these keys would fold the sidebar and ask for setSidebarCollapsed; here
  // neither may ask for anything.
  expect(names(bridges.asked)).toEqual([]);
  expect(page.getByRole('searchbox').elements()).toHaveLength(0);
  await userEvent.keyboard('{Control>}j{/Control}');
  await expect.element(terminal).not.toBeInTheDocument();
  // With the terminal gone its focus would be lost, so the composer has to receive it.
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toHaveFocus();
});

// At 900 the sidebar loses its own room as soon as the workbench opens, since that limit is 1100.
// The shortcut then opens the drawer and leaves the stored setting at false.
test('in a narrow window the sidebar is a drawer, and the stored choice stays', async () => {
  const bridges = await showPage({ width: 900 });
  await button('Workbench').click();
  await expect.element(button('New conversation')).not.toBeInTheDocument();
  await userEvent.keyboard('{Control>}b{/Control}');
  await expect.element(button('New conversation')).toBeVisible();
  expect(bridges.getState().sidebarCollapsed).toBe(false);
  // The main part is 900 wide, less than the 920 the assistant needs beside the workbench, so by
  // itself it stays hidden.
  await expect.element(button('Agent assistant')).toHaveAttribute('aria-pressed', 'false');
});

test('in a narrow window the keyboard is never under a pane that floats', async () => {
  await showPage({ width: 900 });
  const composer = page.getByRole('textbox', { name: 'Composer' });
  const drawer = button('New conversation');
  await button('Workbench').click();
  // Asked for by hand, the assistant floats over the workbench and takes the focus into its
  // composer.
  await button('Agent assistant').click();
  await expect.element(composer).toHaveFocus();
  await userEvent.keyboard('{Control>}b{/Control}');
  await expect.element(drawer).toHaveFocus();
  // Escape closes the drawer and returns the focus to where it was before, here the composer.
  await userEvent.keyboard('{Escape}');
  await expect.element(drawer).not.toBeInTheDocument();
  await expect.element(composer).toHaveFocus();
  await userEvent.keyboard('{Control>}b{/Control}');
  await expect.element(drawer).toHaveFocus();
  // A step backwards from the drawer's first button leaves the drawer, which must close it and not
  // let the focus go on beneath it.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(drawer).not.toBeInTheDocument();
  // The same for the assistant: the focus is put on the workbench's bar, and when Tab reaches the
  // next button there, the pane that could cover it has to be gone.
  button('Workbench modules').element().focus();
  await userEvent.keyboard('{Tab}');
  await expect.element(button('File tree')).toHaveFocus();
  await expect.element(composer).not.toBeInTheDocument();
});

test('a folder tree that floats gives way to a press on what it covers', async () => {
  // With the initial pane widths 1280 - 320 - 420 leaves 540 for the workbench. Below 760 the tree
  // floats, which this test depends on.
  await showPage({ width: 1280 });
  const tree = page.getByRole('tree');
  await button('Workbench').click();
  await button('File tree').click();
  await expect.element(tree).toBeVisible();
  await button('Workspace layout').click();
  await expect.element(tree).not.toBeInTheDocument();
  await button('File tree').click();
  // The second press goes to a tab and not to the bar, because both lie outside the tree and both
  // must close it.
  await page.getByRole('tab', { name: 'Materials' }).click();
  await expect.element(tree).not.toBeInTheDocument();
});

test('a paper pressed twice in a floating tree opens once, and not also in the pane beneath', async () => {
  // With the initial widths 740 remain for the workbench, just under the 760 at which the tree
  // would get a place of its own.
  await showPage({ width: 1480 });
  const paper = (name: string) => page.getByRole('treeitem', { name });
  await button('Workbench').click();
  await button('File tree').click();
  await paper('Lease 2019.docx').click();
  await button('Split right').click();
  await button('File tree').click();
  await paper('Law').click();
  // The first press may already close the tree, and the second would then fall on the pane
  // beneath. Two panes are open so that a second copy would have somewhere to appear.
  await paper('Section 146.md').dblClick();
  // Seven characters are enough to tell the papers apart, and "◆ Secti" is exactly that long.
  const tabs = () => [...document.querySelectorAll('.document-tab')].map((tab) => tab.textContent.slice(0, 7));
  await expect.poll(tabs).toContain('◆ Secti');
  expect(tabs().filter((name) => name.includes('Secti'))).toHaveLength(1);
});

test('the workbench opens again as it was left, and gives the focus back', async () => {
  await showPage();
  await button('Workbench modules').click();
  await page.getByRole('menuitem', { name: 'Changes' }).click();
  await expect.element(page.getByRole('tab', { name: 'Changes' })).toHaveAttribute('aria-selected', 'true');
  // The menu closes after the choice, and the focus has to return to the button that opened it.
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Workbench modules');
  (page.getByRole('tab', { name: 'Changes' }).element() as HTMLElement).focus();
  // An arrow key moves along the tabs and selects the next one at once, without Enter.
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('tab', { name: 'Case graph' })).toHaveAttribute('aria-selected', 'true');
  // The button that was pressed disappears with the assistant, so the focus goes to the toggle
  // that can bring it back.
  await button('Close assistant').click();
  expect(document.activeElement?.id).toBe('workbench-assistant-toggle');
});

test('who cannot see an answer grow hears when it begins and ends, and nothing of a thread that is only opened', async () => {
  const bridges = await showPage();
  // The text of the live region, which is what a screen reader reads out.
  const news = () => document.querySelector('.thread > [role=status]')?.textContent;
  const { workspaces, selectedSessionId } = bridges.getState();
  // Gives the selected session another status and keeps every other session object as it is. It
  // starts from the workspaces read at the beginning, so each call replaces the status set before.
  const turn = (status: SessionRecord['status']) =>
    bridges.change({
      workspaces: workspaces.map((one) => ({
        ...one,
        sessions: one.sessions.map((each) => (each.id === selectedSessionId ? { ...each, status } : each)),
      })),
    });
  // Opening a thread says nothing, whatever it already contains.
  expect(news()).toBe('');
  turn('running');
  await expect.poll(news).toBe('The agent is working');
  const { selectedWorkspaceId: workspaceId } = bridges.getState();
  // The activity and the answer share this id, so the second takes the place of the first and
  // doesn't stand below it.
  const row = { id: 'row', createdAt: new Date().toISOString() };
  const show = (last: TranscriptItem) =>
    bridges.push('onSelectedTranscriptChanged', { workspaceId, sessionId: selectedSessionId, transcript: [last] });
  show({ ...row, kind: 'activity', label: 'Trying again in 8 s.' });
  await expect.poll(news).toBe('Trying again in 8 s.');
  // The answer's own words are not announced. The news goes back to saying that work goes on,
  // until the status turns idle.
  show({ ...row, kind: 'message', role: 'assistant', text: 'Yes.' });
  await expect.poll(news).toBe('The agent is working');
  turn('idle');
  await expect.poll(news).toBe('The agent has answered');
  // The next question makes the old news stale, so the region is emptied.
  show({ ...row, id: 'next', kind: 'message', role: 'user', text: 'And then?' });
  await expect.poll(news).toBe('');
  bridges.change({ selectedSessionId: workspaces[0]!.sessions.find(({ id }) => id !== selectedSessionId)!.id });
  await expect.poll(news).toBe('');
});

test('a failure that the thread tells is no news when the next question stands below it', async () => {
  const bridges = await showPage();
  const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = bridges.getState();
  const createdAt = new Date().toISOString();
  const failure = { kind: 'activity', id: 'f', createdAt, label: 'Overloaded', tone: 'error' } as const;
  const question = { kind: 'message', id: 'q', createdAt, role: 'user', text: 'And then?' } as const;
  bridges.push('onSelectedTranscriptChanged', { workspaceId, sessionId, transcript: [failure] });
  // The same words as the label in the thread, by which the composer can tell that the failure is
  // already shown.
  bridges.change({ lastError: 'Overloaded' });
  await expect.element(page.getByText('Overloaded')).toBeVisible();
  // The failure is no longer the last item. Looking at the end of the transcript alone would bring
  // it up again at the composer.
  bridges.push('onSelectedTranscriptChanged', { workspaceId, sessionId, transcript: [failure, question] });
  await expect.element(page.getByText('And then?').first()).toBeVisible();
  expect(document.querySelector('.composer-error')).toBeNull();
  // Other words are not told by the thread, so this failure has to appear.
  bridges.change({ lastError: 'Not saved' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not saved');
});

test('below a failure stands what helps, whatever its words are', async () => {
  const bridges = await showPage();
  const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = bridges.getState();
  const failure = { kind: 'activity', createdAt: new Date().toISOString(), tone: 'error' } as const;
  // The help field decides which advice follows. The first label speaks of settings and must still
  // get the advice to try again, and the fourth has no help and gets none.
  const transcript = [
    { ...failure, id: '1', label: 'Busy. It says: "Check the settings"', help: 'again' },
    { ...failure, id: '2', label: 'Disk full', help: 'cause' },
    { ...failure, id: '3', label: 'No key', help: 'providers' },
    { ...failure, id: '4', label: 'Too long' },
  ] as const;
  bridges.push('onSelectedTranscriptChanged', { workspaceId, sessionId, transcript });
  await expect.element(page.getByText('Too long')).toBeVisible();
  // Label and advice are separate elements, so their texts follow each other here without a space.
  expect(Array.from(document.querySelectorAll('.activity.is-error'), (row) => row.textContent)).toEqual([
    'Busy. It says: "Check the settings"Send the message again, or choose another model.',
    'Disk fullOnce that is solved, send the message again.',
    'No keyOpen provider settings',
    'Too long',
  ]);
});

test('a file that cannot be opened says why', async () => {
  const bridges = await showPage();
  // Throws at once instead of returning a rejected promise; the page has to turn this into a
  // message too.
  bridges.desktop.openWorkspaceInFinder = () => {
    throw new Error('no desktop');
  };
  await button('New conversation').click();
  await button('Show in file manager').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not open project in file manager');
});

test('the session history finds threads of all projects and keeps the keyboard', async () => {
  await showPage({ desk: sampleDesk('zh-CN') });
  await button('历史会话').click();
  const history = page.getByRole('dialog', { name: '历史会话' });
  await history.getByRole('combobox').selectOptions('全部项目');
  await history.getByRole('searchbox').fill('望川');
  // Counts every button in the dialog. Polling waits until the list has been narrowed down to the
  // search.
  await expect.poll(() => history.getByRole('button').elements().length).toBe(3);
  // Two steps back from the search field must stay inside the dialog, and they end on a thread
  // that was found.
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}');
  expect(document.activeElement?.textContent).toContain('股东会决议效力');
  await userEvent.keyboard('{Escape}');
  expect(document.activeElement?.id).toBe('agent-history-toggle');
});

test('a streamed answer draws no row of the sidebar again, and a changed thread only its own', async () => {
  let drawn = 0;
  /** Only a row reads the preview. React's own tools read what is enumerable. */
  const counted = (record: SessionRecord): SessionRecord =>
    Object.defineProperty({ ...record }, 'preview', {
      enumerable: false,
      get: () => {
        drawn++;
        return 'preview';
      },
    });
  // 40 projects with 8 threads each make 320 records, enough for a needless redraw to show up
  // clearly in the count.
  const workspaces = Array.from({ length: 40 }, (_, project) =>
    workspace(
      `w${project}`,
      `Case ${project}`,
      Array.from({ length: 8 }, (__, index) => counted(session(`s${project}-${index}`, `Thread ${index}`, index))),
    ),
  );
  const state = {
    ...createEmptyDesktopAppState(),
    revision: 1,
    workspaces,
    selectedWorkspaceId: 'w0',
    selectedSessionId: 's0-0',
  };
  const bridges = await showPage({ desk: { state, transcripts: {} } });
  await expect.poll(() => document.querySelectorAll('.project-row').length).toBe(40);
  const shown = { workspaceId: 'w0', sessionId: 's0-0' };
  // The callback comes before the browser paints and the timeout after it, so the drawing caused
  // by a change is finished when this resolves.
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  await nextFrame();

  // The first drawing has read the previews, so the counting begins anew here.
  drawn = 0;
  // Waiting for a frame after each piece keeps the twenty changes from being drawn together as
  // one.
  for (let piece = 0; piece < 20; piece++) {
    const text = 'word '.repeat(piece + 1);
    bridges.changeTranscript(shown, () => [{ kind: 'message', id: 'a', role: 'assistant', createdAt: '', text }]);
    await nextFrame();
  }
  expect(drawn).toBe(0);

  // This changes the app state but not the workspaces, so no row has a reason to be drawn.
  bridges.change({ composerDraft: 'typed' });
  await nextFrame();
  expect(drawn).toBe(0);

  const [first, ...others] = bridges.getState().workspaces;
  // A new array with one new record: the other sessions and projects keep their objects, by which
  // their rows can tell that nothing has changed for them.
  const sessions = first!.sessions.with(0, counted(session(shown.sessionId, 'Another title', 0)));
  bridges.change({ workspaces: [{ ...first!, sessions }, ...others] });
  await expect.element(page.getByRole('heading', { name: 'Another title' })).toBeVisible();
  // Strict mode draws everything twice.
  expect(drawn).toBe(2);
});

test.each([
  ['threads', 'en', 'light'],
  ['threads', 'zh-CN', 'dark'],
  ['new-thread', 'zh-CN', 'light'],
] as const)('%s has no serious obstacle for assistive technology (%s, %s)', async (activeView, language, theme) => {
  const bridges = await showPage({ desk: sampleDesk(language), theme });
  bridges.change({ activeView });
  // The workbench and its menu are opened so that they are examined as well.
  await button(language === 'en' ? 'Workbench' : '工作台').click();
  await button(language === 'en' ? 'Workbench modules' : '工作台模块').click();
  // The check judges the page as it stands at that moment, so what was just opened gets time to
  // settle.
  await new Promise((resolve) => setTimeout(resolve, 300));
  const { violations } = await axe.run({ include: '#root', exclude: '.timeline' });
  const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  // Comparing readable lines with an empty list makes a failure print the rule and the elements
  // that break it.
  expect(serious.map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target).join(' | ')}`)).toEqual([]);
});
