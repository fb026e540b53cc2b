/*
 * Drives the whole page in a browser against fake bridges, and checks what is asked of the program
 * when a thread is started and where unsent words are afterwards. A test opens the page with a
 * prepared desk, acts through roles and names as a user would, and then reads the recorded
 * requests, the state or the fields. Where timing matters, a bridge method is replaced by one that
 * waits until the test calls a function, which holds open the moment between request and answer.
 * State pushed with bridges.change stands for news from the program.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopAppState } from '../../../common/state.ts';
import type { FakeBridges } from '../../testing/fake-bridges.ts';
import { sampleDesk, workspace } from '../../testing/sample-cases.ts';
import { showPage } from '../../testing/show.tsx';

const field = () => page.getByRole('textbox', { name: 'New conversation prompt' });
/**
 * Exact, because a name would otherwise also match as part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * The inputs of the startThread requests, in the order they were made. A request counts even while
 * a test has replaced the method: the first test expects two, one of them refused.
 */
const started = (bridges: FakeBridges) =>
  bridges.asked.filter(({ name }) => name === 'startThread').map(({ args }) => args[0]);

/**
 * The changes are spread last, so a test can override the view as well and begin in another one.
 */
function deskWith(changes: Partial<DesktopAppState>) {
  const desk = sampleDesk();
  return { ...desk, state: { ...desk.state, activeView: 'new-thread' as const, ...changes } };
}

test('a thread starts once, with what was chosen; a refusal keeps the words, and so does writing on', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await expect.element(field()).toHaveFocus();
  // Spaces alone are no input, so Enter asks for nothing. The starter that follows replaces them,
  // which is why the expected prompt begins with its first word.
  await userEvent.keyboard('  {Enter}');
  expect(started(bridges)).toEqual([]);
  await button('Organize the evidence').click();
  // The instruction is in the text by now, so this click leaves the prompt as it is.
  await button('Organize the evidence').click();
  await button('Separate copy').click();
  await button('medium').click();
  await page.getByRole('menuitemradio', { name: /^High/ }).click();

  const { startThread } = bridges.desktop;
  // A refusal is an answer whose state has lastError. The controller shows it and returns before
  // it takes the sent words out of the draft.
  bridges.desktop.startThread = () => bridges.change({ lastError: 'No space left' });
  // The menu had the focus last, and Enter has to reach the composer.
  await field().click();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('No space left');

  let proceed = () => {};
  // Holds the start open until proceed is called, then lets the original method answer.
  bridges.desktop.startThread = async (input) => {
    await new Promise<void>((resolve) => (proceed = resolve));
    return startThread!(input);
  };
  // The second Enter meets the ref that the controller sets before its first wait, and starts
  // nothing.
  await userEvent.keyboard('{Enter}{Enter}');
  await expect.element(button('Start conversation')).toBeDisabled();
  // The new text does not begin with the prompt that was sent, so it counts as a draft of its own
  // and stays with the project instead of moving into the thread.
  await field().fill('And another thing');
  // The refusal is still in the state, and the controller takes any lastError in the answer for a
  // failure of this start.
  bridges.change({ lastError: undefined as never });
  proceed();
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toBeVisible();
  const prompt = expect.stringMatching(/^Organize the case evidence(?!.*Organize)/);
  // Expected of both requests, since the refusal left prompt, environment and thinking level as
  // they were.
  const input = {
    rootWorkspaceId: 'harbour',
    environment: 'worktree',
    prompt,
    attachments: [],
    thinkingLevel: 'high',
  };
  // No model was chosen, and the program knows the project's own: this page may not have read it yet.
  expect(started(bridges)).toEqual([input, input]);
  bridges.change({ activeView: 'new-thread' });
  await expect.element(field()).toHaveValue('And another thing');
});

test('a separate copy is made once the user trusts the folder, and words wait for that', async () => {
  const desk = deskWith({});
  // The question of trust is put for a separate copy, so the mark is set on the projects that have
  // git.
  const workspaces = desk.state.workspaces.map((one) => (one.hasGit ? { ...one, gitNeedsTrust: true } : one));
  const bridges = await showPage({ desk: { ...desk, state: { ...desk.state, workspaces } }, pace: 60_000 });
  await field().fill('What is owed?');
  await button('Separate copy').click();
  await button('Start conversation').click();
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('can start programs on this computer');
  // Without trust the controller returns before startThread, and the draft has not been touched by
  // then.
  await button('Cancel').click();
  expect(started(bridges)).toEqual([]);
  await expect.element(field()).toHaveValue('What is owed?');
  await button('Start conversation').click();
  await button('Trust this folder').click();
  await vi.waitFor(() => expect(started(bridges)).toMatchObject([{ environment: 'worktree' }]));
  // Requests are recorded in the order they were made, so positions can be compared.
  const names = bridges.asked.map(({ name }) => name);
  expect(names.indexOf('setProjectTrust')).toBeLessThan(names.indexOf('startThread'));
});

test('whoever types on while the program takes the question goes on in the thread', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  const { changeHalfWritten, startThread } = bridges.desktop;
  let proceed = () => {};
  // Each call stores its own resolve in proceed, so proceed lets go of the latest wait.
  const waits = () => new Promise<void>((resolve) => (proceed = resolve));
  await field().fill('What is owed?');
  // The controller flushes the draft before it asks for the thread, and this keeps it at that
  // step.
  bridges.desktop.changeHalfWritten = async (...args) => {
    await waits();
    return changeHalfWritten!(...args);
  };
  // The prompt was read before the flush, so "And " is not part of what is sent although the same
  // field holds it.
  await userEvent.keyboard('{Enter}And ');
  bridges.desktop.changeHalfWritten = changeHalfWritten!;
  // Put in place before the first wait ends, so that the start is held a second time as soon as it
  // asks.
  bridges.desktop.startThread = async (input) => {
    await waits();
    return startThread!(input);
  };
  proceed();
  await vi.waitFor(() => expect(started(bridges)).toMatchObject([{ prompt: 'What is owed?' }]));
  // The draft still begins with the sent prompt. That tells the controller that the user has gone
  // on, and the rest, "And since ", is written into the composer of the new thread.
  await userEvent.keyboard('since ');
  proceed();
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toHaveFocus();
  await userEvent.keyboard('when?');
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toHaveValue('And since when?');
  bridges.change({ activeView: 'new-thread' });
  // Once the thread has taken the words, the controller clears them here, or they would stand in
  // both places.
  await expect.element(field()).toHaveValue('');
});

test('a new conversation is there for the next key, whatever the program tells before it answers', async () => {
  const bridges = await showPage({ desk: deskWith({ activeView: 'threads' }), pace: 60_000 });
  const { setActiveView } = bridges.desktop;
  let proceed = () => {};
  // The program is slow to confirm the view, while the page is expected to show it at once.
  bridges.desktop.setActiveView = async (view) => {
    await new Promise<void>((resolve) => (proceed = resolve));
    return setActiveView!(view);
  };
  await button('New conversation').click();
  // This news comes while the program still holds the old view. It must take neither the page back
  // nor the typed words away.
  bridges.change({ composerDraft: 'written in another window' });
  await userEvent.keyboard('What is owed?');
  await expect.element(field()).toHaveValue('What is owed?');
  proceed();
  await vi.waitFor(() => expect(bridges.getState().activeView).toBe('new-thread'));
  await expect.element(field()).toHaveValue('What is owed?');
});

test('from an empty start the notice leads to what is missing; then a folder becomes the project', async () => {
  const empty = workspace('new', 'New case', []);
  const bridges = await showPage({
    desk: deskWith({ workspaces: [], runtimeByWorkspace: {}, selectedWorkspaceId: '' }),
  });
  await expect.element(page.getByText('Choose a project before sending')).toBeVisible();
  await expect.element(button('Start conversation')).toBeDisabled();
  // The pick is told before the project is in the list. The controller remembers such an id and
  // takes it up when the workspaces arrive.
  bridges.push('onWorkspacePicked', 'new');
  bridges.change({ workspaces: [empty] });
  await expect.element(page.getByText('New case', { exact: true }).first()).toBeVisible();
  // The notice is drawn only with a project, so it can be used from here on.
  await button('Connect a model').click();
  expect(bridges.getState().activeView).toBe('settings');
  await expect.element(page.getByRole('heading', { name: 'Providers' }).first()).toBeVisible();
});

test('a model that is connected already can be seen and chosen before there is a project', async () => {
  // A runtime borrowed from a sample project, given as the user's own, so that there are models
  // although no project exists.
  const userRuntime = sampleDesk().state.runtimeByWorkspace['harbour']!;
  const bridges = await showPage({
    desk: deskWith({ workspaces: [], runtimeByWorkspace: {}, selectedWorkspaceId: '', userRuntime }),
  });
  await button('lumen:lumen-3').click();
  await page.getByRole('button', { name: 'Northgate · North 2' }).click();
  await expect.element(button('northgate:north-2')).toBeVisible();
  await expect.element(page.getByText('Choose a project before sending')).toBeVisible();
  expect(bridges.asked.filter(({ name }) => name === 'startThread')).toEqual([]);
});

test('words for a new thread are there again after a look into another one', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await field().fill('Half a thought');
  bridges.change({ activeView: 'threads' });
  // Waits until the old field is gone; otherwise the last check could be met by it without any
  // return to the page.
  await expect.element(field()).not.toBeInTheDocument();
  await button('New conversation').click();
  await expect.element(field()).toHaveValue('Half a thought');
});

test('another project keeps the words and drops the model that was chosen for the first', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await field().fill('Which deadlines run?');
  await button('lumen:lumen-3').click();
  await page.getByRole('button', { name: 'Northgate · North 2' }).click();
  await expect.element(button('northgate:north-2')).toBeVisible();
  // The controller moves the words to the other project but leaves provider, model and thinking
  // level behind.
  await page.getByRole('combobox', { name: 'Project folder' }).selectOptions('pellworth');
  await expect.element(button('lumen:lumen-3')).toBeVisible();
  // Nothing is clicked first: choosing a project gives the focus back to the composer, and Enter
  // depends on that.
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() =>
    expect(started(bridges)).toMatchObject([{ rootWorkspaceId: 'pellworth', prompt: 'Which deadlines run?' }]),
  );
});

test('each client has words of its own, which go along only to a project that is chosen for them', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await field().fill('For the harbour');
  // Arriving with another project selected sets the project without moving words, unlike a choice
  // from the list.
  bridges.change({ activeView: 'threads', selectedWorkspaceId: 'pellworth', selectedSessionId: '' });
  await button('New conversation').click();
  await expect.element(page.getByRole('combobox', { name: 'Project folder' })).toHaveValue('pellworth');
  await expect.element(field()).toHaveValue('');
  await field().fill('For Pellworth');
  // Harbour has words already, so those for Pellworth are not carried over and are still there at
  // the end.
  await page.getByRole('combobox', { name: 'Project folder' }).selectOptions('harbour');
  await expect.element(field()).toHaveValue('For the harbour');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() =>
    expect(started(bridges)).toMatchObject([{ rootWorkspaceId: 'harbour', prompt: 'For the harbour' }]),
  );
  bridges.change({ activeView: 'new-thread', selectedWorkspaceId: 'pellworth' });
  await expect.element(field()).toHaveValue('For Pellworth');
});

test('a photograph that is still being read goes along with the words to the project that is chosen for them', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  let finish = () => {};
  // Reading the picture lasts until finish is called, so the project can be changed in the
  // meantime.
  bridges.desktop.keepImage = async () => {
    await new Promise<void>((resolve) => (finish = resolve));
    return { id: 'door', kind: 'image', name: 'door.png', mimeType: 'image/png', data: 'AA==' };
  };
  await field().fill('What does it show?');
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File(['x'], 'door.png', { type: 'image/png' }));
  // The event is built by hand to carry a file, and bubbles so that handlers above the field hear
  // it too.
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  // The reading has to be under way before the project changes, or the test would miss the case it
  // is about.
  await vi.waitFor(() => expect(bridges.asked.map(({ name }) => name)).toContain('keepImage'));
  await page.getByRole('combobox', { name: 'Project folder' }).selectOptions('pellworth');
  await expect.element(field()).toHaveValue('What does it show?');
  finish();
  // Asks the program, not the page: the picture has to arrive in the draft of the project chosen
  // last, under a key made of "file:" and its id.
  const kept = async () => (await bridges.corvelaneApp.readHalfWritten('new-thread:pellworth')).words;
  await vi.waitFor(async () => expect(await kept()).toHaveProperty('file:door'));
});

test('a project that is chosen for some words keeps its own, also those of an earlier day', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  // Written straight to the program, past the page. The controller waits until both drafts are
  // read before it moves any words, finds this one and leaves it alone.
  await bridges.corvelaneApp.changeHalfWritten('new-thread:pellworth', { prompt: 'For Pellworth' }, 0);
  await field().fill('For the harbour');
  const project = page.getByRole('combobox', { name: 'Project folder' });
  await project.selectOptions('pellworth');
  await expect.element(field()).toHaveValue('For Pellworth');
  await project.selectOptions('harbour');
  await expect.element(field()).toHaveValue('For the harbour');
});

test('what the browser still holds of an earlier version is taken over once', async () => {
  const bridges = await showPage({ desk: deskWith({ activeView: 'threads' }), pace: 60_000 });
  const file = { id: 'f', kind: 'file', name: 'lease.pdf', mimeType: 'application/pdf', fsPath: '/lease.pdf' };
  const kept = { rootWorkspaceId: 'pellworth', environment: 'local', prompt: 'Half a thought', attachments: [file] };
  // The key has to begin with the prefix in kept-draft.ts to be found, and is set before the view
  // opens. The record has no savedAt, which counts as 0 when drafts are sorted.
  localStorage.setItem('corvelane:new-conversation:v1:1', JSON.stringify(kept));
  bridges.change({ activeView: 'new-thread', selectedWorkspaceId: 'pellworth' });
  await expect.element(field()).toHaveValue('Half a thought');
  await expect.element(page.getByText('lease.pdf')).toBeVisible();
  // The old entry has to go, or a later window would find the same draft again.
  await vi.waitFor(() => expect(localStorage.getItem('corvelane:new-conversation:v1:1')).toBeNull());
  // The words are now held by the program under the place of the project, no longer by the
  // browser.
  const { words } = await bridges.corvelaneApp.readHalfWritten('new-thread:pellworth');
  expect(words).toMatchObject({ prompt: 'Half a thought' });
});
