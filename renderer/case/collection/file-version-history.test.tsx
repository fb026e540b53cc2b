/*
 * Draws the version history in a browser over a sample case and checks its filters, comparison,
 * restoring, undo and the number of requests. `showHistory` prepares the pane and lets a test lay
 * its own fields over the recorded history. A test then replaces single bridge methods before it
 * presses the button that leads to them. The event mocks are shared, so calls pile up wherever
 * `showHistory` does not clear them.
 */
import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { FileHistory, FileHistoryEntry, Matter, RestorePreview } from '../../../common/case.ts';
import { showPane } from '../../testing/show.tsx';
import { FileVersionHistory } from './file-version-history.tsx';

/**
 * Exact, because 'Restore as new version' would otherwise also match 'Confirm restore as new
 * version'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const events = { onOpen: vi.fn(), onCompare: vi.fn(), onMatter: vi.fn() };
const change = { id: 'c', fileId: 'file-0', fromPath: 'a.txt', toPath: 'Old/a.txt', status: 'completed' } as const;
const task: FileHistory['tasks'][number] = {
  id: 't',
  title: 'Sort the letters',
  createdAt: '2026-01-02',
  status: 'completed',
  changes: [change],
};

/** The history of the reply to the landlord, which has two versions. */
async function showHistory(
  history: (matter: Matter) => Partial<FileHistory> = () => ({}),
  fileId: string | undefined = 'file-5',
) {
  // Calls left by an earlier test would break the checks for exactly one call.
  for (const event of Object.values(events)) event.mockClear();
  await page.viewport(1200, 800);
  // This first, empty pane only serves to get the case, which the component needs as a prop from
  // its first draw.
  const bridges = showPane(null);
  const matter = await bridges.legalApp.project('harbour');
  const shown = showPane(<FileVersionHistory matter={matter} {...(fileId && { fileId })} {...events} />);
  await shown.legalApp.project('harbour');
  // Kept before it is replaced, so that the new method can still ask for the recorded answer.
  const recorded = shown.legal.fileHistory!;
  // The overlay replaces whole fields: a test that gives `entries` loses the recorded entries but
  // keeps the recorded tasks.
  shown.legal.fileHistory = async (id) => ({ ...(await recorded(id)), ...history(matter) });
  // Makes the component ask again, now through the replaced method.
  shown.push('onChanged', matter);
  await expect.element(page.getByText('Loading version history…')).not.toBeInTheDocument();
  return { bridges: shown, matter, versions: matter.files!.find(({ id }) => id === 'file-5')!.versions };
}

test('the date counts from midnight in Greenwich; tasks are there whatever is sought', async () => {
  // No version of the file has the id 'gone', which is why the preview button is disabled. The
  // origin has no label either, so it must appear as it is written.
  const entry = (id: string, at: string, more: Partial<FileHistoryEntry> = {}): FileHistoryEntry => ({
    id,
    fileId: 'file-5',
    versionId: 'gone',
    name: 'Reply',
    origin: 'imported by hand',
    kind: 'missing',
    at,
    ...more,
  });
  // One second apart, on both sides of midnight. With the browser's clock at UTC, 2026-03-05
  // begins at 2026-03-05T00:00:00.000Z, so the filter drops the first entry and keeps the second.
  const entries = [
    entry('1', '2026-03-04T23:59:59.000Z'),
    entry('2', '2026-03-05T00:00:00.000Z', { kind: 'restored' }),
  ];
  // The task is still running here, unlike the shared one, so its undo must be disabled.
  await showHistory(() => ({
    entries,
    tasks: [{ ...task, status: 'running', changes: [change] }],
    breaks: ['2026-03-01'],
  }));
  await expect.element(page.getByText('No version of a file is lost', { exact: false })).toBeVisible();
  await expect.element(page.getByText('imported by hand', { exact: false }).first()).toBeVisible();
  await expect.element(button('Open preview').first()).toBeDisabled();
  await page.getByLabelText('Versions since').fill('2026-03-05');
  await expect.element(page.getByText(' · Missing', { exact: false })).not.toBeInTheDocument();
  // Neither entry is of this kind, so the list becomes empty. The tasks do not go through the
  // filters and must still be there.
  await page.getByRole('combobox', { name: 'Change type' }).selectOptions('created');
  await expect.element(page.getByText('No matching versions')).toBeVisible();
  await page.getByText('Organization history · 1').click();
  await expect.element(button('Undo organization')).toBeDisabled();
});

test('a version is compared with the one before it, and comes back only after a look at what changes', async () => {
  const { bridges, matter, versions } = await showHistory();
  const [first, second] = versions.map(({ id }) => ({ fileId: 'file-5', versionId: id }));
  await button('Compare with previous').click();
  // The older version comes first.
  expect(events.onCompare).toHaveBeenCalledExactlyOnceWith(first, second);

  const items = [{ fileId: 'file-5', name: 'Reply to landlord.md', toPath: 'Letters/Reply to landlord.md' }];
  const preview: RestorePreview = { token: 'token', kind: 'file', title: 'Restore version 1', expiresAt: '', items };
  bridges.legal.previewFileRestore = () => preview;
  // Nothing completed and one conflict, so that the notice and the alert have to stand side by
  // side.
  bridges.legal.applyFileRestore = () => ({
    completedFileIds: [],
    conflicts: [{ fileId: 'file-5', message: '整理任务仍在执行，请等待结束或取消后再撤销' }],
  });
  // Entries run from new to old, so the last button belongs to the oldest version.
  await button('Restore as new version').last().click();
  const region = page.getByRole('region', { name: 'Restore preview' });
  await expect.element(region).toHaveFocus();
  await button('Confirm restore as new version').click();
  await expect.element(page.getByRole('status')).toHaveTextContent('Completed 0 items');
  // The bridge reports the conflict in Chinese; the alert must show its translation.
  await expect.element(page.getByRole('alert')).toHaveTextContent(/still being moved/);
  await expect.element(region).not.toBeInTheDocument();
  expect(events.onMatter).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: matter.id }));
  // The token has to be the one from the preview, together with the files that were left chosen.
  expect(bridges.asked.findLast(({ name }) => name === 'applyFileRestore')?.args).toEqual([
    matter.id,
    'token',
    ['file-5'],
  ]);
});

// Does not use `showHistory`, since here the case itself is altered and not the answer about its
// history.
test('a version that was kept beside the file is in its history, and is not what the next one is compared with', async () => {
  const bridges = showPane(null);
  const sample = await bridges.legalApp.project('harbour');
  // The candidate is put between the two versions. A comparison by position alone would take it
  // for the predecessor of the second.
  const files = sample.files!.map((file) => {
    if (file.id !== 'file-5') return file;
    const [first, second] = file.versions;
    return {
      ...file,
      versions: [first!, { ...first!, id: 'beside', origin: 'agent' as const, conflict: true as const }, second!],
    };
  });
  showPane(<FileVersionHistory matter={{ ...sample, files }} fileId="file-5" {...events} />);
  await expect.element(page.getByText('Conflict candidate')).toBeVisible();
  // The badge follows the origin without a space in the text content, hence 'AgentConflict
  // candidate' in the pattern.
  const told = [...document.querySelectorAll('.history-entry')].map((entry) => entry.textContent);
  expect(told).toContainEqual(expect.stringMatching(/· AgentConflict candidate/));
  await button('Compare with previous').first().click();
  const [first, second] = sample.files!.find(({ id }) => id === 'file-5')!.versions;
  // Looks at the last call only, as the mocks were not cleared for this test.
  expect(events.onCompare).toHaveBeenLastCalledWith(
    { fileId: 'file-5', versionId: first!.id },
    { fileId: 'file-5', versionId: second!.id },
  );
});

test('what is in the way of an undo can not be chosen; an expired preview stays to be read', async () => {
  const { bridges } = await showHistory(() => ({ tasks: [task] }));
  const item = (fileId: string, conflict?: string) => ({
    fileId,
    name: fileId,
    fromPath: 'b',
    toPath: 'a',
    ...(conflict && { conflict }),
  });
  bridges.legal.previewOrganizationUndo = () => ({
    token: 't',
    kind: 'task',
    title: 'Undo',
    expiresAt: '',
    items: [item('free'), item('taken', 'Something is there.')],
  });
  // Throws at once instead of rejecting. The component calls it inside an async action, so both
  // end in the same catch.
  bridges.legal.applyFileRestore = () => {
    throw new Error('恢复预览已过期，请重新预览');
  };
  await page.getByText('Organization history · 1').click();
  await button('Undo organization').click();
  await expect.element(page.getByRole('checkbox', { name: 'taken' })).toBeDisabled();
  const { violations } = await axe.run();
  // Lesser findings do not fail the test.
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
  // Two items are listed, but the one with a conflict does not count, so the button speaks of one.
  await button('Undo 1 selected item').click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  // Failure must leave the preview in place and end the busy state.
  await expect.element(button('Undo 1 selected item')).toBeEnabled();
});

test('however often the case changes, one request runs and one waits', async () => {
  const { bridges, matter } = await showHistory();
  // Holds one resolver for each request, so its length is the number of requests and the test
  // decides when each is answered.
  const answers: (() => void)[] = [];
  bridges.legal.fileHistory = () => new Promise((resolve) => answers.push(() => resolve({ entries: [], tasks: [] })));
  // Twenty changes while the first request is unanswered must start no second one.
  for (let change = 0; change < 20; change++) bridges.push('onChanged', matter);
  await expect.poll(() => answers.length).toBe(1);
  // The answer frees the way for the one request that waited on behalf of the other changes.
  answers[0]!();
  await expect.poll(() => answers.length).toBe(2);
  answers[1]!();
  await expect.element(page.getByText('No matching versions')).toBeVisible();
  // A third request would mean that the changes had been queued one by one.
  expect(answers).toHaveLength(2);
});
