import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopAppState } from '../../../common/state.ts';
import type { FakeBridges } from '../../testing/fake-bridges.ts';
import { sampleDesk, workspace } from '../../testing/sample-cases.ts';
import { showPage } from '../../testing/show.tsx';
import { loadGraphRestartDraft, restoredDraftAttachments, saveGraphRestartDraft } from './graph-restart-drafts.ts';

const field = () => page.getByRole('textbox', { name: 'New conversation prompt' });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const started = (bridges: FakeBridges) =>
  bridges.asked.filter(({ name }) => name === 'startThread').map(({ args }) => args[0]);

function deskWith(changes: Partial<DesktopAppState>) {
  const desk = sampleDesk();
  return { ...desk, state: { ...desk.state, activeView: 'new-thread' as const, ...changes } };
}

test('a thread starts once, with what was chosen; a refusal keeps the words, and so does writing on', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await expect.element(field()).toHaveFocus();
  await userEvent.keyboard('  {Enter}');
  expect(started(bridges)).toEqual([]);
  await button('Organize the evidence').click();
  await button('Organize the evidence').click();
  await button('Separate copy').click();
  await button('medium').click();
  await page.getByRole('menuitemradio', { name: /^High/ }).click();

  const { startThread } = bridges.desktop;
  bridges.desktop.startThread = () => bridges.change({ lastError: 'No space left' });
  await field().click();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('No space left');

  let proceed = () => {};
  bridges.desktop.startThread = async (input) => {
    await new Promise<void>((resolve) => (proceed = resolve));
    return startThread!(input);
  };
  await userEvent.keyboard('{Enter}{Enter}');
  await expect.element(button('Start conversation')).toBeDisabled();
  await field().fill('And another thing');
  bridges.change({ lastError: undefined as never });
  proceed();
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toBeVisible();
  const prompt = expect.stringMatching(/^Organize the case evidence(?!.*Organize)/);
  const input = { rootWorkspaceId: 'harbour', environment: 'worktree', prompt, attachments: [] };
  const chosen = { provider: 'lumen', modelId: 'lumen-3', thinkingLevel: 'high' };
  expect(started(bridges)).toEqual([
    { ...input, ...chosen },
    { ...input, ...chosen },
  ]);
  bridges.change({ activeView: 'new-thread' });
  await expect.element(field()).toHaveValue('And another thing');
});

test('from an empty start the notice leads to what is missing; then a folder becomes the project', async () => {
  const empty = workspace('new', 'New case', []);
  const bridges = await showPage({
    desk: deskWith({ workspaces: [], runtimeByWorkspace: {}, selectedWorkspaceId: '' }),
  });
  await expect.element(page.getByText('Choose a project before sending')).toBeVisible();
  await expect.element(button('Start conversation')).toBeDisabled();
  bridges.push('onWorkspacePicked', 'new');
  bridges.change({ workspaces: [empty] });
  await expect.element(page.getByText('New case', { exact: true }).first()).toBeVisible();
  await button('Connect a model').click();
  expect(bridges.getState().activeView).toBe('settings');
  await expect.element(page.getByRole('heading', { name: 'Providers' }).first()).toBeVisible();
});

test('words for a new thread are there again after a look into another one', async () => {
  const bridges = await showPage({ desk: deskWith({}), pace: 60_000 });
  await field().fill('Half a thought');
  bridges.change({ activeView: 'threads' });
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
  await page.getByRole('combobox', { name: 'Project folder' }).selectOptions('pellworth');
  await expect.element(button('lumen:lumen-3')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() =>
    expect(started(bridges)).toMatchObject([{ rootWorkspaceId: 'pellworth', prompt: 'Which deadlines run?' }]),
  );
});

const row = (id: string, more: object = {}) => ({
  id,
  ownerId: 'local',
  workspaceId: 'harbour',
  selectedWorkspaceId: 'harbour',
  selectedSessionId: 'forfeit',
  prompt: id,
  attachments: [],
  environment: 'local' as const,
  returnToNewThread: true,
  initiator: false,
  ready: true,
  savedAt: 1,
  ...more,
});

async function emptyDrafts() {
  await new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase('corvelane-graph-restart-drafts');
    request.onsuccess = resolve;
    request.onerror = reject;
  });
}

test('of the drafts saved before a restart the right one is taken', async () => {
  await emptyDrafts();
  const rows = [
    row('older'),
    row('newest', { savedAt: 3 }),
    row('initiator', { initiator: true }),
    row('restored', { initiator: true, savedAt: 9, restoredAt: 9 }),
    row('not ready', { initiator: true, savedAt: 9, ready: false }),
    row('somebody else', { initiator: true, savedAt: 9, ownerId: 'account:1' }),
    row('another project', { initiator: true, savedAt: 9, workspaceId: 'gone' }),
    row('broken', { initiator: true, savedAt: 9, prompt: 7 as never }),
  ];
  for (const one of rows) await saveGraphRestartDraft(one);
  expect((await loadGraphRestartDraft('local', ['harbour']))?.id).toBe('initiator');
  await saveGraphRestartDraft(row('initiator', { restoredAt: 2 }));
  expect((await loadGraphRestartDraft('local', ['harbour']))?.id).toBe('newest');
  await emptyDrafts();
});

test('a restored draft keeps the attachments that can still be used, and names the others', () => {
  const image = { id: '1', kind: 'image', name: 'door.png', mimeType: 'image/png', data: 'AQID' };
  const file = { id: '2', kind: 'file', name: 'lease.pdf', mimeType: 'application/pdf', fsPath: '/lease.pdf' };
  const given = [image, { ...image, data: '' }, { ...image, data: '%' }, file, { ...file, fsPath: ' ' }, null];
  expect(restoredDraftAttachments(given)).toEqual({
    attachments: [image, file],
    unavailable: ['door.png', 'door.png', 'lease.pdf', 'Unknown attachment'],
  });
});

test('the words for a new thread survive the restart that the case graph needs, once', async () => {
  await emptyDrafts();
  const before = await showPage({ desk: deskWith({}) });
  before.legal.getGraphActivationStatus = () => ({
    ownerId: 'local',
    enabled: true,
    needsRestart: true,
    canEnable: true,
  });
  await field().fill('Half a thought');
  await before.requestDraftFlush();
  await field().fill('');

  const after = await showPage({ desk: deskWith({}) });
  await expect.element(field().last()).toHaveValue('Half a thought');
  await vi.waitFor(async () => expect(await loadGraphRestartDraft('local', ['harbour'])).toBeUndefined());
  expect(after.getState().activeView).toBe('new-thread');
  await emptyDrafts();
});

test('after that restart one window comes back: with the words of another, when it had none itself', async () => {
  await emptyDrafts();
  await saveGraphRestartDraft(row('asked', { initiator: true, prompt: '', returnToNewThread: false }));
  await saveGraphRestartDraft(row('Words in a second window'));
  const { legal, getState } = await showPage({ desk: deskWith({}) });
  legal.getGraphActivationStatus = () => ({ ownerId: 'local', enabled: true, needsRestart: false, canEnable: false });
  await vi.waitFor(async () => expect(await loadGraphRestartDraft('local', ['harbour'])).toBeUndefined());
  expect(getState()).toMatchObject({ selectedSessionId: 'forfeit' });
  await page.getByRole('button', { name: 'New conversation' }).first().click();
  await expect.element(field().last()).toHaveValue('Words in a second window');
  await emptyDrafts();
});
