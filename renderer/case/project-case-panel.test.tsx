/*
 * Drives the whole page in a browser against fake bridges. Each test draws it with showPage, acts
 * through roles and names as a reader would, and waits for what is drawn or for the number of
 * requests. The other side is steered by replacing a method of a bridge, by changing the case or
 * the state, or by pushing an event. Where an answer has to come late, the test keeps the resolve
 * or reject function of a promise and calls it after the step that should overtake it.
 */
import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { HistoricalReference, Matter } from '../../common/case.ts';
import type { FakeBridges } from '../testing/fake-bridges.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { showPage } from '../testing/show.tsx';

const matterId = 'matter-harbour';
/**
 * Matches the bare number or the number followed by document and place, such as "1 Lease 2019.docx
 * · …". Both ends are anchored, so "1" doesn't find "12" as well.
 */
const citation = (number: string) => page.getByRole('button', { name: new RegExp(`^${number}(?: .+ · .+)?$`) });
/** What somebody hears who went to a passage. */
const heard = () => document.activeElement?.closest('blockquote')?.textContent;
/** A reader turns the wheel to a number that is out of sight: a thread at its end stays there whatever else moves it. */
async function press(number: string) {
  const shown = citation(number);
  await expect.element(shown).toBeInTheDocument();
  const element = shown.element();
  element.dispatchEvent(new WheelEvent('wheel', { deltaY: -1, bubbles: true }));
  element.scrollIntoView({ block: 'center' });
  await shown.click();
}
const tab = (name: string) => page.getByRole('tab', { name });
/**
 * In the order on the screen, with the version in the text and ◆ before a pinned tab, so one
 * comparison checks order, version and pin.
 */
const openTabs = () => [...document.querySelectorAll('.document-tab > [role=tab]')].map((one) => one.textContent);
/**
 * Nothing here resets the record, so a test that waits for one more request takes the count
 * beforehand.
 */
const countOf = (bridges: FakeBridges, name: string) => bridges.asked.filter((one) => one.name === name).length;
/**
 * With false the news of the account comes while its owner stays, and typed details have to
 * survive it; with true the open documents have to go.
 */
const pushOwner = (bridges: FakeBridges, ownerChanged: boolean) => bridges.push('onAccountChanged', { ownerChanged });

test('a pressed number opens its passage; of two pressed quickly the second wins', async () => {
  const bridges = await showPage();
  // The first passage is one of another case, whose answer takes its time.
  let answer!: (found: HistoricalReference) => void;
  // Stays open until the test calls answer, so that the second number is pressed while the first
  // is still being looked up.
  bridges.legal.resolveHistoricalReference = () => new Promise((resolve) => (answer = resolve));
  // Without its document in the case, passage 1 has to be looked up as a historical reference.
  bridges.cases.change(matterId, ({ documents }) => ({
    documents: documents.filter(({ name }) => name !== 'Lease 2019.docx'),
  }));
  await press('1');
  // The lookup must be running before the next number is pressed, or there would be no late answer
  // to ignore.
  await expect.poll(() => countOf(bridges, 'resolveHistoricalReference')).toBe(1);
  await press('3');
  await expect.poll(openTabs).toEqual(['Notice 14 April.pdf · Version 1']);
  const ref = { fileId: 'old', versionId: 'old' };
  answer({ matterId: 'other', matterName: 'Old case', fileName: 'Lease.docx', ref });
  // An ignored answer leaves no sign to wait for. The pause gives a wrong tab the time to appear
  // before the last look.
  await new Promise((done) => setTimeout(done, 50));
  expect(openTabs()).toEqual(['Notice 14 April.pdf · Version 1']);
  await expect.element(tab('Files')).toHaveAttribute('aria-selected', 'true');
});

test('a workpaper has its history in the place of the notes, for as long as it is asked for', async () => {
  const bridges = await showPage();
  // The panel lists workpapers by role, so one file of the sample gets that role and the others
  // pass through unchanged.
  bridges.cases.change(matterId, ({ files = [] }) => ({
    files: files.map((file) => (file.id === 'file-5' ? { ...file, role: 'workpaper' } : file)),
  }));
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  await tab('Results').click();
  await page.getByRole('button', { name: 'Workpapers', exact: true }).click();
  const history = page.getByRole('heading', { name: 'History of Reply to landlord.md' });
  await page.getByRole('button', { name: 'Version history: Reply to landlord.md' }).click();
  await expect.element(history).toBeVisible();
  // The same button takes the history away again, and the notes of the case come back into its
  // place.
  await page.getByRole('button', { name: 'Version history: Reply to landlord.md' }).click();
  await expect.element(page.getByRole('region', { name: 'Workpapers' })).toBeVisible();
  await expect.element(history).not.toBeInTheDocument();
});

test('in a narrow window the passage isn’t covered by the conversation that asked for it', async () => {
  await showPage({ width: 800, height: 600 });
  await press('1');
  await expect.element(tab('Lease 2019.docx')).toBeVisible();
  await page.getByRole('button', { name: 'Agent assistant' }).click();
  await press('3');
  // The number goes out of the page together with the conversation, which at this width would lie
  // over the passage.
  await expect.element(citation('3')).not.toBeInTheDocument();
  await expect.element(tab('Notice 14 April.pdf')).toBeVisible();
});

test('a window enlarged to 300 % is filled by what is read, and scrolls to its bars', async () => {
  // A window of 1280 by 720 at 300 % has about 427 by 240 CSS pixels.
  await showPage({ width: 427, height: 240 });
  await press('1');
  // The height of the sheets that is inside the window. Sheets from -50 to 400 in a window 240
  // high give 240 - 0 = 240. While there are none, both edges count as 0, the result is 0 and the
  // poll goes on.
  const shown = () => {
    const { top = 0, bottom = 0 } = document.querySelector('.word-sheets')?.getBoundingClientRect() ?? {};
    return Math.min(bottom, innerHeight) - Math.max(top, 0);
  };
  await expect.poll(shown).toBeGreaterThan(200);
  // From the very top the button must be in sight as a whole, since a ratio of 1 allows no part of
  // it to be cut off.
  document.querySelector('.shell')!.scrollTo(0, 0);
  await expect.element(page.getByRole('button', { name: 'Agent assistant' })).toBeInViewport({ ratio: 1 });
});

test('by keyboard one goes from a number to its passage and back, among the tabs and to their menu', async () => {
  await showPage();
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  await tab('Files').click();
  const pressByKey = async (number: string) => {
    // The browser draws a focus ring only for those who use the keyboard.
    await userEvent.keyboard('{Shift}');
    (citation(number).element() as HTMLElement).focus();
    await userEvent.keyboard('{Enter}');
  };
  await expect.element(citation('1')).toHaveAccessibleName(/^1 Lease 2019.docx · /);
  await pressByKey('1');
  await expect.poll(() => heard() ?? '').toContain('fourteen days');
  // Escape has to give the focus back to the number that opened the passage. The Enter that
  // follows relies on it, as it goes to whatever has the focus.
  await userEvent.keyboard('{Escape}');
  await expect.element(citation('1')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => heard() ?? '').toContain('fourteen days');
  (tab('Lease 2019.docx').element() as HTMLElement).focus();
  // One step of the Tab key from the tab reaches a control whose Enter pins it, which the ◆ in the
  // next check shows.
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.poll(openTabs).toEqual(['◆ Lease 2019.docx · Version 2']);
  // The lease is pinned, so the notice gets a tab of its own to its right, and the left arrow
  // below has somewhere to go.
  await pressByKey('3');
  await expect.poll(() => heard() ?? '').toContain('Notice of breach');
  (tab('Notice 14 April.pdf').element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(tab('Lease 2019.docx')).toHaveFocus();
  await expect.element(tab('Lease 2019.docx')).toHaveAttribute('aria-selected', 'true');
  // Shift+F10 is the usual key for a context menu. The entry reads "Unpin tab" because the tab was
  // pinned above.
  await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  await expect.element(page.getByRole('menuitem', { name: 'Unpin tab' })).toHaveFocus();
  // End jumps to the last entry, which closes the lease. The focus must then go to the tab that is
  // left and not be lost with the closed one.
  await userEvent.keyboard('{End}{Enter}');
  await expect.poll(openTabs).toEqual(['Notice 14 April.pdf · Version 1']);
  await expect.element(tab('Notice 14 April.pdf')).toHaveFocus();
});

test('a document stands where it was left, also behind another tab and after a look at the lists', async () => {
  const bridges = await showPage({ height: 420 });
  const frame = () => document.querySelector('iframe')?.contentWindow;
  await press('1');
  // Until the cited passage is in the frame there may be nothing to scroll.
  await expect.poll(() => frame()?.document.querySelector('[data-citation]')).toBeTruthy();
  // Pinned, so that passage 3 opens beside the lease and doesn't take over its tab.
  await tab('Lease 2019.docx').dblClick();
  frame()!.scrollTo(0, 150);
  // Gives the page time to notice the new position before another document comes to the front.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await press('3');
  await expect.poll(() => document.querySelector('.pdf-page canvas')).not.toBeNull();
  // Taken once both documents are drawn: a higher count at the end would mean that going back had
  // loaded one of them again.
  const loaded = countOf(bridges, 'previewFile');
  await tab('Materials').click();
  await tab('Files').click();
  await tab('Lease 2019.docx').click();
  await expect.poll(() => frame()?.scrollY).toBe(150);
  // The test knows only how the key begins, with the project in it, and finds the rest by looking.
  const stored = Object.keys(localStorage).find((key) => key.startsWith('corvelane:resources:v2:harbour'));
  await expect.poll(() => localStorage.getItem(stored!)).toContain('"position":150');
  expect(countOf(bridges, 'previewFile')).toBe(loaded);
});

test('a double click in the list pins the file, whatever lies under the pointer by then', async () => {
  await showPage();
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  await tab('Materials').click();
  const file = page.getByRole('button', { name: /^Messages with agent\.txt/ }).first();
  // The first click already opens the document, which may lie where the list was. The second half
  // must still count for the file and not for what has come under the pointer.
  await file.dblClick();
  await expect.poll(openTabs).toEqual(['◆ Messages with agent.txt · Version 1']);
  await tab('Materials').click();
  await page
    .getByRole('button', { name: /^Lease 2019\.docx/ })
    .first()
    .click();
  // A single click opens the lease without ◆, and the pinned file keeps its tab.
  await expect.poll(openTabs).toEqual(['◆ Messages with agent.txt · Version 1', 'Lease 2019.docx · Version 2']);
});

test('details that were begun outlive a file that is looked up, the agent, a prompt and another project', async () => {
  const bridges = await showPage();
  await press('1');
  const details = page.getByRole('button', { name: 'Harbour Row lease dispute ⌄' });
  const parties = page.getByRole('textbox', { name: 'Parties' });
  await details.click();
  await parties.fill('Harbour Row Books');
  // From here on the form meets what might empty it: another passage, a change to the case and
  // news of the account with the same owner.
  await press('3');
  bridges.cases.change(matterId, () => ({ objective: 'Keep the shop' }));
  pushOwner(bridges, false);
  await expect.element(parties).toHaveValue('Harbour Row Books');
  // With the other project the form leaves the page, so its text can come back only from what is
  // kept by case outside the form.
  bridges.change({ selectedWorkspaceId: 'pellworth', selectedSessionId: 'earn-out' });
  await expect.element(parties).not.toBeInTheDocument();
  bridges.change({ selectedWorkspaceId: 'harbour', selectedSessionId: 'forfeit' });
  await expect.element(parties).toHaveValue('Harbour Row Books');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => countOf(bridges, 'updateProject')).toBe(1);
  // Closed and opened again, the form follows the record.
  await details.click();
  // The form is closed at this moment, and closing it has dropped what was typed, so the value of
  // the record shows when it opens.
  bridges.cases.change(matterId, () => ({ parties: 'Corrected by the agent' }));
  await details.click();
  await expect.element(parties).toHaveValue('Corrected by the agent');
});

test('another owner’s case replaces what is shown', async () => {
  const bridges = await showPage();
  await press('1');
  await expect.poll(() => openTabs().length).toBe(1);
  const before = countOf(bridges, 'project');
  // The new owner's case can't be read either. The old documents have to go although nothing comes
  // in their place.
  bridges.legal.project = () => {
    throw new Error('案件账号已切换，请重新操作');
  };
  pushOwner(bridges, true);
  await expect.poll(() => countOf(bridges, 'project')).toBe(before + 1);
  await expect.poll(openTabs).toEqual([]);
});

test('a case that cannot be read says so, and is read when asked again or when the window is used', async () => {
  const bridges = await showPage();
  const { project } = bridges.legal;
  // The first project must have got as far as its sync before reading is made to fail, or the
  // failure could hit that project too.
  await expect.poll(() => countOf(bridges, 'syncFiles')).toBeGreaterThan(0);
  bridges.legal.project = () => {
    throw new Error('The disk is gone.');
  };
  bridges.change({ selectedWorkspaceId: 'pellworth', selectedSessionId: 'earn-out' });
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  const alert = page.getByText('The disk is gone.');
  await expect.element(alert).toBeVisible();
  // The fault still lasts, so asking again must not leave the panel without its message.
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect.element(alert).toBeVisible();
  bridges.legal.project = project!;
  // The window's focus alone makes the panel read again; Retry isn't pressed a second time.
  window.dispatchEvent(new Event('focus'));
  await expect.element(alert).not.toBeInTheDocument();
  await expect.element(page.getByText('Document pane 1')).toBeVisible();
});

test('a dismissed notice stays away until it says something else, and one that is settled goes by itself', async () => {
  const bridges = await showPage();
  const { syncFiles } = bridges.legal;
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  let notice = 'Too many files.';
  // The text is read at each call, so assigning another one to notice changes the next failure
  // without a new fake.
  bridges.legal.syncFiles = () => {
    throw new Error(notice);
  };
  const focus = () => window.dispatchEvent(new Event('focus'));
  focus();
  await expect.element(page.getByText(notice)).toBeVisible();
  await page.getByRole('alert').getByRole('button', { name: 'Dismiss' }).click();
  const before = countOf(bridges, 'syncFiles');
  focus();
  // Waiting for the request matters: without it the check below would pass merely because the same
  // failure hadn't come back yet.
  await expect.poll(() => countOf(bridges, 'syncFiles')).toBe(before + 1);
  await expect.element(page.getByText(notice)).not.toBeInTheDocument();
  notice = 'The folder is gone.';
  focus();
  await expect.element(page.getByText(notice)).toBeVisible();
  // Once a sync succeeds the message goes without anybody dismissing it.
  bridges.legal.syncFiles = syncFiles!;
  focus();
  await expect.element(page.getByText(notice)).not.toBeInTheDocument();
});

test('an answer that took its time takes back nothing that has changed since', async () => {
  const bridges = await showPage();
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  const permission = page.getByRole('combobox', { name: 'What the agent may do in this case' });
  await expect.element(permission).toHaveValue('read-only');
  // The case as it is before the permission changes; it serves below as the answer that comes too
  // late.
  const old = await window.legalApp!.get(matterId);
  let answer!: (matter: Matter) => void;
  bridges.legal.syncFiles = () => new Promise((resolve) => (answer = resolve));
  window.dispatchEvent(new Event('focus'));
  // The sync has to be under way before the change is pushed, otherwise its answer wouldn't be an
  // overtaken one.
  await vi.waitFor(() => expect(answer).toBeDefined());
  const executionPolicy = { mode: 'yolo', commandPermission: 'any', revision: 2 } as const;
  // The time of the change is what decides: a held case with a later updatedAt isn't replaced by
  // an older answer.
  bridges.push('onChanged', { ...old, executionPolicy, updatedAt: new Date().toISOString() });
  await expect.element(permission).toHaveValue('any');
  answer(old);
  // The second frame begins after the first one was drawn, so a permission that was wrongly taken
  // back would be visible by now.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  await expect.element(permission).toHaveValue('any');
});

test('files that could not be imported are named, also to who was at another project meanwhile', async () => {
  const bridges = await showPage();
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  await tab('Materials').click();
  let fail!: (reason: Error) => void;
  bridges.legal.importFiles = () => new Promise((_resolve, reject) => (fail = reject));
  await page.getByRole('button', { name: /＋$/ }).click();
  await page.getByRole('menuitem', { name: 'Import materials' }).click();
  await vi.waitFor(() => expect(countOf(bridges, 'importFiles')).toBe(1));
  // The reader leaves while the import is still running, so its failure arrives at another
  // project.
  bridges.change({ selectedWorkspaceId: 'pellworth', selectedSessionId: 'earn-out' });
  await expect.element(page.getByRole('heading', { name: 'Earn-out calculation' })).toBeVisible();
  fail(new Error('a.pdf：locked\nb.pdf：empty'));
  // The failure is filed under its own case, and this project must not show it.
  await expect.element(page.getByText('a.pdf', { exact: false })).not.toBeInTheDocument();
  bridges.change({ selectedWorkspaceId: 'harbour', selectedSessionId: 'forfeit' });
  // The banner makes a paragraph of each line, so each file is found by itself. The pattern leaves
  // open what stands between name and reason.
  await expect.element(page.getByText(/^a\.pdf.*locked$/)).toBeVisible();
  await expect.element(page.getByText(/^b\.pdf.*empty$/)).toBeVisible();
});

// The name of the tab has to be in the language of its row, because the tab is found by what is on
// the screen.
test.each([
  ['Materials', 'en', 'light'],
  ['成果', 'zh-CN', 'dark'],
  ['Files', 'en', 'dark'],
  ['文件', 'zh-CN', 'light'],
] as const)('%s has no serious obstacle for assistive technology (%s, %s)', async (name, language, theme) => {
  await showPage({ desk: sampleDesk(language), theme });
  await press('1');
  await expect.poll(() => document.querySelector('.document-panel iframe')).not.toBeNull();
  await tab(name).click();
  // Lets the view come to rest, so that it isn't measured halfway through a change.
  await new Promise((resolve) => setTimeout(resolve, 500));
  // "Versions" is the button of a file's "Version history".
  const rules = { 'label-content-name-mismatch': { enabled: false } };
  // The document inside the frame is left out; what is judged is the workbench around it.
  const { violations } = await axe.run({ include: '.workbench', exclude: 'iframe' }, { rules });
  const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  // Turned into text with rule and element, so that a failure says what to look for and where.
  expect(serious.map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target).join(' | ')}`)).toEqual([]);
});

test('papers that can not be read are named below the materials', async () => {
  const bridges = await showPage();
  // Two of the four are counted. The lease is a paper of the case, "notes" has no extension, and
  // "Mails/Re rent.eml" is named without its folder.
  const names = ['Lease 2019.docx', 'Mails/Re rent.eml', 'Statement.rtf', 'notes'];
  bridges.desktop.listWorkspaceFiles = () => Promise.resolve(names);
  await page.getByRole('button', { name: 'Workbench', exact: true }).click();
  await tab('Materials').click();
  await expect
    .element(page.getByText("2 other files in the folder can't be searched or cited: Re rent.eml, Statement.rtf"))
    .toBeVisible();
});
