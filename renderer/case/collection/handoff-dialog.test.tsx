/*
 * Runs the handoff dialog in a real browser page against the bridges that showPane returns, and
 * checks which file references reach exportHandoff. Each test takes the matter "harbour" from a
 * first showPane(null), mounts the dialog with a second call, and drives it through its accessible
 * names. The later tests change a structuredClone of the matter, so the object that project gave
 * stays as it was. Covered are the order of ticking, a new version arriving while the dialog is
 * open, and the review label of a version.
 */
import axe from 'axe-core';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Matter } from '../../../common/case.ts';
import { showPane } from '../../testing/show.tsx';
import { HandoffDialog } from './handoff-dialog.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const tick = (name: string) => page.getByRole('checkbox', { name, exact: false }).click();

test('the package has the ticked versions in the order of ticking, and a cancelled dialog of the system loses nothing', async () => {
  await page.viewport(1000, 900);
  const matter = await showPane(null).legalApp.project('harbour');
  const events = { onClose: vi.fn(), onSaved: vi.fn() };
  const bridges = showPane(<HandoffDialog matter={matter} initial={['file-1', 'unknown', 'file-0']} {...events} />);
  await expect.element(button('Close')).toHaveFocus();
  const { violations } = await axe.run();
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);

  // Both files start out ticked, so these two clicks untick them and leave nothing to save.
  // Ticking Notice first and Lease second then reverses their order in the case, which shows that
  // the package follows the ticks.
  await tick('Lease 2019.docx');
  await tick('Notice 14 April.pdf');
  await expect.element(button('Save handoff package')).toBeDisabled();
  await tick('Notice 14 April.pdf');
  await tick('Lease 2019.docx');
  const [lease, notice] = matter.files!;
  // Choosing a version for a file that is already ticked must not move it: Lease stays second in
  // the refs expected below.
  await page.getByRole('combobox', { name: 'Version for Lease 2019.docx' }).selectOptions(lease!.versions[0]!.id);
  // A null answer stands for a system dialog that was closed: no callback, no alert, and the same
  // choice can be saved again.
  bridges.legal.exportHandoff = () => null;
  await button('Save handoff package').click();
  await expect.element(button('Save handoff package')).toBeEnabled();
  expect(events.onClose).not.toHaveBeenCalled();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();

  bridges.legal.exportHandoff = () => '/home/ann/package.zip';
  await button('Save handoff package').click();
  // The dialog calls onSaved before onClose, so once onClose has been seen, onSaved can be checked
  // without waiting.
  await expect.poll(() => events.onClose.mock.calls.length).toBe(1);
  expect(events.onSaved).toHaveBeenCalledOnce();
  expect(bridges.asked.at(-1)?.args[1]).toEqual([
    { fileId: notice!.id },
    { fileId: lease!.id, versionId: lease!.versions[0]!.id },
  ]);
});

test('a correction that is saved while the dialog is open goes into the package, unless an earlier version was chosen', async () => {
  const matter = structuredClone(await showPane(null).legalApp.project('harbour')) as Matter;
  // Holds the state setter of Open once it has rendered, so that the test can hand the mounted
  // dialog a new matter without remounting it, which would lose the choice.
  let correct: (matter: Matter) => void = () => undefined;
  const Open = () => {
    const [shown, setShown] = useState(matter);
    correct = setShown;
    return <HandoffDialog matter={shown} initial={['file-0', 'file-1']} onClose={vi.fn()} onSaved={vi.fn()} />;
  };
  const bridges = showPane(<Open />);
  const [lease, notice] = matter.files!;
  const earlier = lease!.versions[0]!.id;
  await page.getByRole('combobox', { name: 'Version for Lease 2019.docx' }).selectOptions(earlier);

  // A fresh clone is needed: React skips a state update with the same object, and the dialog
  // recomputes its rows only for a new files array.
  const corrected = structuredClone(matter);
  for (const file of corrected.files!) {
    file.currentVersionId = `${file.id}-corrected`;
    file.versions.push({ ...file.versions.at(-1)!, id: file.currentVersionId });
  }
  correct(corrected);
  await expect
    .element(page.getByRole('combobox', { name: 'Version for Notice 14 April.pdf' }))
    .toHaveValue(`${notice!.id}-corrected`);
  // Lease was pinned to its earlier version and keeps that versionId. Notice was only ticked, so
  // its ref names no version, although its row already shows the corrected one.
  await button('Save handoff package').click();
  await expect
    .poll(() => bridges.asked.find(({ name }) => name === 'exportHandoff')?.args[1])
    .toEqual([{ fileId: lease!.id, versionId: earlier }, { fileId: notice!.id }]);
});

test('a version that rests on a replaced paper is not called reviewed', async () => {
  const matter = structuredClone(await showPane(null).legalApp.project('harbour')) as Matter;
  const [paper, result] = matter.files!;
  const [first] = paper!.versions;
  const newer = { ...first!, id: 'newer', documentId: 'newer', hash: 'other', createdAt: '2099-01-01' };
  paper!.versions.push(newer);
  paper!.currentVersionId = newer.id;
  // Both versions cite the first document of the paper, which is replaced at 2099-01-01. They
  // differ in the review date: 2098-01-01 lies before the replacement, 2099-02-01 after it.
  const reviewed = { ...result!.versions[0]!, reviewedAt: '2098-01-01', sources: [`${first!.documentId}-1`] };
  result!.versions = [reviewed, { ...reviewed, id: 'checked', reviewedAt: '2099-02-01' }];
  showPane(<HandoffDialog matter={matter} initial={[]} onClose={vi.fn()} onSaved={vi.fn()} />);
  const versions = page.getByRole('combobox', { name: `Version for ${result!.name}` });
  // The text of neighbouring options runs together without a separator, hence "changedVersion".
  await expect.element(versions).toHaveTextContent('Version 1 · Evidence changedVersion 2 · Reviewed');
});
