/*
 * Runs the documents workspace in a real browser page against a sample case and checks what a
 * lawyer sees there. `showDocuments` optionally puts a layout into storage, mounts the workspace
 * and returns the bridges, the workspace's operations and a switch that hides the case. Tests then
 * act through those operations, by mouse and keys, or by pushing events through the bridges as if
 * something had happened elsewhere. Results arrive asynchronously, so most expectations poll
 * `panes` or a similar reader of the page until it shows the wanted state.
 */
import { createRef, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Matter } from '../../../common/case.ts';
import { sampleNode } from '../../../common/case-graph/testing/sample-graph.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { showPane } from '../../testing/show.tsx';
import type { DocumentOperations } from '../case-resource.ts';
import { initialView } from '../case-view.ts';
import { initialResourceLayout, openResource, type ResourceLayout } from './resource-layout.ts';
import { ResourceWorkspace } from './resource-workspace.tsx';

/**
 * Must match the key the workspace reads for this workspace and case, or a layout stored by a test
 * goes unnoticed. Copies of edits by window use it as a prefix.
 */
const storageKey = 'corvelane:resources:v2:harbour:matter-harbour';
/**
 * Paths the workspace passed to `onOpenResource`, in order.
 */
const revealed: (string | undefined)[] = [];

// Storage and `revealed` outlive a single test, so what one leaves behind would otherwise open in
// the next.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  revealed.length = 0;
});

/** The workspace of the English sample case, which follows what happens to the case. */
async function showDocuments(stored?: ResourceLayout) {
  // Stored before mounting, so that the workspace finds it when it first reads its layout.
  if (stored) localStorage.setItem(storageKey, JSON.stringify(stored));
  const operations = createRef<DocumentOperations>();
  // Does nothing until `Followed` renders and puts its own setter here, which lets `showCase`
  // reach the component's state from outside.
  let setShown = (_isShown: boolean) => {};
  const Followed = () => {
    const [isShown, setIsShown] = useState(true);
    setShown = setIsShown;
    const { legal } = useRequests();
    const [matter, setMatter] = useState<Matter>();
    // Loads the case once, then takes over each change that is announced. What `onChanged` returns
    // serves as the cleanup of the effect.
    useEffect(() => {
      legal.project('harbour').then(setMatter, () => undefined);
      return legal.onChanged(setMatter);
    }, [legal]);
    // Hiding removes the workspace but not `Followed`, so the case is still followed meanwhile and
    // showing it mounts a fresh workspace.
    if (!matter || !isShown) return null;
    return (
      <div style={{ display: 'flex', width: 900, height: 600 }}>
        <ResourceWorkspace
          ref={operations}
          matter={matter}
          workspaceId="harbour"
          active
          graph={undefined}
          graphActive={false}
          filesActive
          collection={<p>The list</p>}
          legacy={initialView}
          onPrompt={() => undefined}
          onMatter={setMatter}
          onOpenResource={(path) => revealed.push(path)}
        />
      </div>
    );
  };
  // Wider than the 900 pixels of the workspace, so its size is set by the wrapper and not by the
  // window.
  await page.viewport(1200, 800);
  const bridges = showPane(<Followed />);
  // The workspace is mounted only after the case has loaded; before this wait `operations.current`
  // is still null.
  await expect.element(page.getByRole('button', { name: 'Case files ⌄' })).toBeVisible();
  /** False while the lawyer looks at another case. */
  const showCase = (isShown: boolean) => flushSync(() => setShown(isShown));
  // The operations are read once, here; a workspace mounted again by `showCase` isn't reached
  // through them.
  return { bridges, documents: operations.current!, showCase };
}

/** The shown panes from left to right, by the titles of their tabs. */
const panes = () =>
  [...document.querySelectorAll<HTMLElement>('.document-pane:not([hidden])')]
    .toSorted((one, other) => one.offsetLeft - other.offsetLeft)
    .map((pane) => [...pane.querySelectorAll('[role=tab]')].map((one) => one.textContent.replace(/ · .*/, '')));
/**
 * The name matches by part, so 'Lease' is enough for 'Lease 2019.docx' as long as no second tab
 * contains it.
 */
const tab = (name: string) => page.getByRole('tab', { name });

test('what was attached from another folder opens as the paper that the case makes of it', async () => {
  const { bridges, documents } = await showDocuments();
  const { files = [] } = await bridges.legalApp.project('harbour');
  const lease = files.find(({ name }) => name === 'Lease 2019.docx')!;
  // Answers with the lease for whatever path is asked, so the attached path itself need not exist
  // in the sample case.
  bridges.legal.resolveFile = () => ({ fileId: lease.id, versionId: lease.currentVersionId });
  documents.openPath('/home/ann/Downloads/Lease.docx');
  await expect.element(tab('Lease 2019.docx')).toBeVisible();
  // From here on resolving fails, as for a path that the workspace may not read.
  bridges.legal.resolveFile = () => {
    throw new Error('Path escapes workspace');
  };
  documents.openPath('C:\\Users\\Ann\\secret.txt');
  await expect.element(page.getByRole('alert')).toHaveTextContent('outside of the project folder');
  // The refused path added no pane; the one with the lease is still the only one.
  expect(panes()).toHaveLength(1);
});

test('a tab dragged to the edge of a pane gets one of its own; on another tab it takes its place', async () => {
  const { documents } = await showDocuments();
  // Pinned, because an unpinned tab would be replaced by the next path and only the last would
  // remain.
  for (const path of ['Lease 2019.docx', 'Law/Section 146.md', 'Letters/Messages with agent.txt'])
    documents.openPath(path, { pin: true });
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx', '◆ Section 146.md', '◆ Messages with agent.txt']]);
  // Dropped on a tab, the moved one goes before it: Messages ends up in front of Lease.
  await userEvent.dragAndDrop(tab('Messages'), tab('Lease'));
  await expect.poll(panes).toEqual([['◆ Messages with agent.txt', '◆ Lease 2019.docx', '◆ Section 146.md']]);
  // At 880 of 900 pixels the drop is close to the right edge, which makes a new pane there instead
  // of adding to this one.
  await userEvent.dragAndDrop(tab('Messages'), page.getByRole('region', { name: 'Document group 1' }), {
    targetPosition: { x: 880, y: 300 },
  });
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx', '◆ Section 146.md'], ['◆ Messages with agent.txt']]);

  const splitter = page.getByRole('separator', { name: 'Resize document groups' });
  (splitter.element() as HTMLElement).focus();
  // The line is upright, so only the left arrow counts: 0.5 - 0.05 gives 45, and the up arrow is
  // ignored.
  await userEvent.keyboard('{ArrowLeft}{ArrowUp}');
  await expect.element(splitter).toHaveAttribute('aria-valuenow', '45');
  // Panes are numbered in the order of their making. The empty `secondary` pane is number 2 though
  // it isn't drawn, so the one made by the drop is 3. Its tab goes to the end of the first pane.
  await page.getByRole('button', { name: 'Close document pane 3' }).click();
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx', '◆ Section 146.md', '◆ Messages with agent.txt']]);
});

test('the tab of the open paper stays in sight when its pane becomes narrower', async () => {
  const { documents } = await showDocuments();
  for (const path of ['Lease 2019.docx', 'Law/Section 146.md', 'Letters/Messages with agent.txt'])
    documents.openPath(path, { pin: true });
  await expect.element(tab('Messages')).toHaveAttribute('aria-selected', 'true');
  // Splitting halves the room of the first pane while its last tab, Messages, stays the shown one.
  // The document is opened in the new pane too, so the check below looks for classes instead of a
  // tab name that would match twice.
  await page.getByRole('button', { name: 'Split right' }).click();
  // How many pixels the active tab reaches past the right end of its row; zero or less means that
  // end is in sight.
  const hidden = () => {
    const strip = document.querySelector('.document-tabs')!;
    const active = strip.querySelector('.is-active')!;
    return active.getBoundingClientRect().right - strip.getBoundingClientRect().right;
  };
  // One pixel is allowed for rounding.
  await expect.poll(hidden).toBeLessThan(1);
});

test('what pins a tab covers no letter of its name', async () => {
  const { documents } = await showDocuments();
  documents.openPath('Law/Section 146.md', { pin: true });
  documents.openPath('Lease 2019.docx');
  const endOf = (button: Element) => button.getBoundingClientRect().right;
  // Measures the letters themselves by a range around the text, since the element's box may begin
  // before its first letter.
  const startOfName = (name: string) => {
    const shown = tab(name).element().querySelector('.one-line')!;
    const letters = document.createRange();
    letters.selectNodeContents(shown.lastChild!);
    return letters.getBoundingClientRect().left;
  };
  await tab('Lease').hover();
  // Without `exact`, the name would also match a button called 'Unpin Lease 2019.docx'.
  const pin = page.getByRole('button', { name: 'Pin Lease 2019.docx', exact: true });
  await expect.element(pin).toBeVisible();
  expect(endOf(pin.element())).toBeLessThanOrEqual(startOfName('Lease'));
  await tab('Section').hover();
  const unpin = page.getByRole('button', { name: 'Unpin Section 146.md', exact: true });
  await expect.element(unpin).toBeVisible();
  // The unpin button may touch the name by one pixel, unlike the pin button above.
  expect(endOf(unpin.element())).toBeLessThanOrEqual(startOfName('Section') + 1);
});

test('long names that begin alike show in their tabs what tells them apart', async () => {
  const { bridges, documents } = await showDocuments();
  const contract = 'Lease of the ground floor premises at 4 Harbour Row (engrossment, signed by both parties)';
  documents.openPath('Lease 2019.docx', { pin: true });
  documents.openPath('Letters/Notice 14 April.pdf', { pin: true });
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx', '◆ Notice 14 April.pdf']]);
  // Renamed while open, so the tabs must work out anew where the two names part. Both begin with
  // the same long text and differ only after it.
  bridges.cases.changeFile('matter-harbour', 'file-0', () => ({ name: `${contract}.docx` }));
  bridges.cases.changeFile('matter-harbour', 'file-1', () => ({ name: `${contract}-working copy.docx` }));
  // Counts only endings that fit their box; one that is cut off is left out and makes the
  // expectation fail.
  const shownEnds = () =>
    [...document.querySelectorAll<HTMLElement>('.own-end')]
      .filter(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)
      .map(({ textContent }) => textContent);
  await expect.poll(shownEnds).toEqual(['.docx', '-working copy.docx']);
});

test('what is being edited comes back after a restart and cannot be closed', async () => {
  const resource = { kind: 'workspace-file', workspaceId: 'harbour', path: 'a.txt', title: 'a.txt' } as const;
  const layout = openResource(initialResourceLayout(), resource);
  // Reading states are keyed by tab id, which is random, so it is taken from the layout just
  // built.
  const reading = { [layout.groups[0]!.tabs[0]!.id]: { editing: true, replacement: 'better words' } };
  const { bridges, documents } = await showDocuments({ ...layout, reading });
  // Tab `a.txt` isn't pinned and would normally give way to `b.txt`; its unfinished edit keeps it.
  documents.openPath('b.txt');
  await expect.poll(panes).toEqual([['a.txt ●', 'b.txt']]);
  // The refusal shows a message, and the list further down proves that the tab is still there
  // while `b.txt` closes normally.
  await page.getByRole('button', { name: 'Close a.txt' }).click();
  await expect.element(page.getByText('Save or cancel this edit before closing the document.')).toBeVisible();
  await page.getByRole('button', { name: 'Close b.txt' }).click();
  await expect.poll(panes).toEqual([['a.txt ●']]);
  // Besides the layout, the edit is kept in a store of half-written words for this case, together
  // with the resource it belongs to.
  await expect
    .poll(async () => Object.values((await bridges.corvelaneApp.readHalfWritten('replacements:matter-harbour')).words))
    .toEqual([{ resource, reading: { editing: true, replacement: 'better words' } }]);
});

test('a passage that another window replaces opens with its words, follows them, and is given up with them', async () => {
  const place = 'replacements:matter-harbour';
  const ref = { fileId: 'file-0', versionId: '00000000-0000-4000-8000-000000000001' };
  const resource = { kind: 'file', ref, title: 'Lease 2019.docx' } as const;
  const layout = openResource(initialResourceLayout(), resource);
  const begun = {
    editing: true,
    replacement: 'better',
    replacementOf: 'To pay',
    selection: { text: 'To pay', location: '' },
  };
  // The layout lies under the key of a window that is gone, and nothing under the main key, so the
  // edit can come only from there.
  localStorage.setItem(
    `${storageKey}:edits:closed-window`,
    JSON.stringify({ ...layout, reading: { [layout.groups[0]!.tabs[0]!.id]: begun } }),
  );
  const { bridges } = await showDocuments();
  const words = page.getByRole('textbox', { name: 'Replacement text' });
  await expect.element(words).toHaveValue('better');
  // The entry of the closed window is used up once its edit is taken over, so it isn't begun a
  // second time.
  expect(Object.keys(localStorage).filter((key) => key.includes(':edits:'))).toEqual([]);
  await words.fill('better words');

  const kept = async () => Object.entries((await bridges.corvelaneApp.readHalfWritten(place)).words);
  await expect.poll(kept).toMatchObject([[expect.any(String), { reading: { replacement: 'better words' } }]]);
  // The entry's name isn't known beforehand; it is read back so that `tell` changes this very edit
  // instead of adding another.
  const [[name, edit]] = (await kept()) as [[string, object]];
  // Plays the other window: the store is changed first, then the news of it is pushed to this one.
  // A null value gives the edit up.
  const tell = async (value: object | null) => {
    const news = await bridges.corvelaneApp.changeHalfWritten(place, { [name]: value }, 1000);
    bridges.push('onHalfWrittenChanged', { place, news });
  };
  await tell({ ...edit, reading: { ...begun, replacement: 'the best words' } });
  await expect.element(words).toHaveValue('the best words');
  // With the entry gone the edit ends here too, and its text box disappears.
  await tell(null);
  await expect.element(words).not.toBeInTheDocument();
});

test('what another window has saved meanwhile is not begun again by who comes back to the case', async () => {
  const resource = { kind: 'workspace-file', workspaceId: 'harbour', path: 'a.txt', title: 'a.txt' } as const;
  const layout = openResource(initialResourceLayout(), resource);
  const reading = { [layout.groups[0]!.tabs[0]!.id]: { editing: true, replacement: 'better words' } };
  const { bridges, showCase } = await showDocuments({ ...layout, reading });
  const place = 'replacements:matter-harbour';
  const kept = async () => Object.keys((await bridges.corvelaneApp.readHalfWritten(place)).words);
  // Waits until the edit has reached the store, as its name is needed to remove it.
  await expect.poll(kept).toHaveLength(1);
  const [name] = await kept();
  // The workspace is unmounted before the edit is removed, so it can't hear the news and must find
  // out when it is mounted again.
  showCase(false);
  const news = await bridges.corvelaneApp.changeHalfWritten(place, { [name!]: null }, 1000);
  bridges.push('onHalfWrittenChanged', { place, news });
  showCase(true);
  // The document is still open from the stored layout, but without the ● of an edit.
  await expect.poll(panes).toEqual([['a.txt']]);
});

test('open documents follow files that are renamed or moved', async () => {
  const { bridges, documents } = await showDocuments();
  // A full path inside the project folder is reduced to 'Notes/call.txt', as the list at the end
  // shows.
  documents.openPath('/home/ann/Cases/Harbour Row lease dispute/Notes/call.txt', { pin: true });
  documents.openPath('Lease 2019.docx');
  await expect.poll(panes).toEqual([['◆ call.txt', 'Lease 2019.docx']]);
  bridges.cases.changeFile('matter-harbour', 'file-0', () => ({
    name: 'Lease.docx',
    relativePath: 'Lease/Lease.docx',
  }));
  // Moves the folder and not the file, so the open path must be rewritten by its beginning:
  // 'Notes/call.txt' becomes 'Calls/2025/call.txt'.
  const move = { workspaceId: 'harbour', matterId: 'matter-harbour', fromPath: 'Notes', toPath: 'Calls/2025' };
  bridges.push('onProjectEntryMoved', move);
  // Belongs to another case, yet its `fromPath` fits the new place of the file. If the case
  // weren't compared, the file would move on to 'Gone'.
  bridges.push('onProjectEntryMoved', { ...move, matterId: 'another', fromPath: 'Calls', toPath: 'Gone' });
  await expect.poll(panes).toEqual([['◆ call.txt', 'Lease.docx']]);
  await tab('call.txt').click();
  await expect.element(page.getByText('Calls/2025/call.txt').first()).toBeInTheDocument();
  // The third entry comes from the lease moving while it was shown. Clicking the tab of `call.txt`
  // adds none.
  expect(revealed).toEqual(['Notes/call.txt', 'Lease 2019.docx', 'Lease/Lease.docx']);
});

test('a node of the graph shows its paper where it is open already', async () => {
  const { bridges, documents } = await showDocuments();
  for (const path of ['Lease 2019.docx', 'Law/Section 146.md']) documents.openPath(path, { pin: true });
  // Puts Section into a pane of its own and makes that pane active, so the lease is open in the
  // pane that isn't.
  await userEvent.dragAndDrop(tab('Section'), page.getByRole('region', { name: 'Document group 1' }), {
    targetPosition: { x: 880, y: 300 },
  });
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx'], ['◆ Section 146.md']]);
  const { files = [] } = await bridges.legalApp.project('harbour');
  const lease = files.find(({ name }) => name === 'Lease 2019.docx')!;
  const file = { fileId: lease.id, versionId: lease.currentVersionId };
  // The node names the version that is open already, so the first pane becomes active and neither
  // pane gains a tab.
  documents.openNode(sampleNode('lease', 'material', 0, { title: 'The lease', file }));
  const shown = () => document.querySelector('.document-pane.is-active [aria-selected=true]')?.textContent;
  await expect.poll(shown).toContain('Lease 2019.docx');
  expect(panes()).toEqual([['◆ Lease 2019.docx'], ['◆ Section 146.md']]);
});

test('two versions are compared side by side until something else is read', async () => {
  const { documents } = await showDocuments();
  // One unavailable version is enough for an error instead of a comparison. The second reference
  // names no version.
  documents.openComparison({ fileId: 'file-0', versionId: 'gone' }, { fileId: 'file-0' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('The requested file version is unavailable.');
  const [older, newer] = ['00000000-0000-4000-8000-000000000000', '00000000-0000-4000-8000-000000000001'];
  documents.openComparison({ fileId: 'file-0', versionId: older }, { fileId: 'file-0', versionId: newer });
  // Both versions carry the file's name, so the two panes look alike by their titles.
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx'], ['◆ Lease 2019.docx']]);
  // Goes by the class of the second child: anything other than plain 'documents-body' is taken as
  // comparing.
  const isCompared = () => document.querySelector('.documents > :nth-child(2)')?.className !== 'documents-body';
  await expect.poll(isCompared).toBe(true);
  // Opening any other document ends the comparison, without a separate step to close it.
  documents.openPath('Law/Section 146.md');
  await expect.poll(isCompared).toBe(false);
});

test('where two panes have no room one document is shown, until the lawyer asks for both', async () => {
  const { documents } = await showDocuments();
  documents.openPath('Lease 2019.docx', { pin: true });
  // Opened in the second pane and focused, which decides who is seen once the room runs out.
  documents.openFile({ fileId: 'file-4' }, { groupId: 'secondary', focus: true });
  await expect.poll(panes).toEqual([['◆ Lease 2019.docx'], ['Section 146.md']]);
  const area = document.querySelector<HTMLElement>('.documents')!;
  // Also leaves out panels hidden through `visibility`, which still have a size; a plain check of
  // their width would count them.
  const seen = () =>
    [...document.querySelectorAll<HTMLElement>('.document-panel')]
      .filter((one) => one.checkVisibility({ visibilityProperty: true }))
      .map((one) => `${one.getAttribute('aria-label')} ${one.clientWidth}`);
  // At 700 pixels the two panes no longer fit by themselves, and the active one gets the full
  // width.
  area.style.maxWidth = '700px';
  await expect.poll(seen).toEqual(['Section 146.md 700']);
  const behind = document.querySelector('.document-panel[aria-label^=Lease]')!;
  const size = () => [behind.clientWidth, behind.clientHeight];
  const sizeBehind = size();
  await tab('Lease').click();
  await expect.poll(seen).toEqual(['Lease 2019.docx 700']);
  // The hidden panel had its full size all along, so coming into sight doesn't change its
  // measures.
  expect(size()).toEqual(sizeBehind);
  // The row of tabs is the same, so whoever goes through it by keys stays in it.
  await userEvent.keyboard('{ArrowRight}');
  await expect.poll(seen).toEqual(['Section 146.md 700']);
  await expect.element(tab('Section')).toHaveFocus();

  // With a pane hidden, the button doesn't make a third one: `putBeside` brings the hidden one
  // back and both get half of the 700 pixels.
  await page.getByRole('button', { name: 'Split right' }).click();
  await expect.poll(seen).toEqual(['Lease 2019.docx 350', 'Section 146.md 350']);
  // This empties the second pane, so the lease gets the whole width again.
  await page.getByRole('button', { name: 'Close Section 146.md' }).click();
  await expect.poll(seen).toEqual(['Lease 2019.docx 700']);
  documents.openFile({ fileId: 'file-4' }, { groupId: 'secondary', focus: true });
  // Narrower still; the other pane is now reached by a button with its number instead of its tab.
  area.style.maxWidth = '400px';
  await expect.poll(seen).toEqual(['Section 146.md 400']);
  await page.getByRole('button', { name: 'Pane 1' }).click();
  await expect.poll(seen).toEqual(['Lease 2019.docx 400']);
});
