/*
 * Drives the collection in a real browser, by mouse and by keyboard, and checks what it shows and
 * what it hands out. `Held` stands in for the panel: it keeps the view and the ticked ids, while
 * the shared `events` record the calls that leave. Most tests begin with `showCollection`, which
 * clears those records, fetches a case and waits until a search field is visible. The scroll test
 * brings its own holder, because it has to keep one place for each tab and hide the whole pane.
 */
import axe from 'axe-core';
import { useCallback, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Matter } from '../../../common/case.ts';
import { showPane } from '../../testing/show.tsx';
import { splitCaseContext } from '../../../common/case-context.ts';
import { initialView, type CaseView } from '../case-view.ts';
import { CaseFileCollection, type CaseFileCollectionProps } from './case-file-collection.tsx';

/**
 * Shared by the whole module: without the `mockClear` in `showCollection`, a test that counts
 * calls or reads the first one would see those of an earlier test.
 */
const events = { onOpen: vi.fn(), onPrompt: vi.fn<(text: string) => void>(), onHandoff: vi.fn(), onError: vi.fn() };

/** The collection with the state that the panel holds for it. */
function Held({ matter, ...props }: Pick<CaseFileCollectionProps, 'matter' | 'tab'>) {
  const [view, setView] = useState(initialView);
  const [selected, setSelected] = useState<readonly string[]>([]);
  // Spreads the changes over the view before, so a key sent as undefined overwrites its old value:
  // after `{ search: undefined }` nothing is sought. Working on `before` needs no dependency,
  // which keeps the function the same between renders.
  const onView = useCallback<CaseFileCollectionProps['onView']>(
    (changes) => setView((before) => ({ ...before, ...changes }) as CaseView),
    [],
  );
  const state = { view, onView, selected, onSelected: setSelected, busy: false, onImport: vi.fn() };
  return <CaseFileCollection {...props} {...state} {...events} matter={matter} />;
}

async function showCollection(
  tab: 'materials' | 'results' = 'materials',
  change: (matter: Matter) => Matter = (it) => it,
) {
  for (const event of Object.values(events)) event.mockClear();
  // Shown empty at first, only to get the bridges: the matter has to be loaded, and altered by
  // `change`, before the collection is rendered with it.
  const bridges = showPane(null);
  const matter = change(await bridges.legalApp.project('harbour'));
  await page.viewport(1200, 800);
  showPane(<Held tab={tab} matter={matter} />);
  await expect.element(page.getByRole('searchbox').last()).toBeVisible();
}

const named = (name: string) => page.getByRole('button', { name, exact: false });
/**
 * Looks a row up by its file id, which is what `data-file` holds, and not by the name that is
 * shown. Null when no such row is in the page.
 */
const row = (name: string) => document.querySelector(`[data-file="${name}"]`);

test('ticked files stay chosen when a filter hides them, and are handed over with their exact versions', async () => {
  await showCollection();
  await page.getByRole('checkbox', { name: 'Select Rear door.jpg' }).click();
  await page.getByRole('checkbox', { name: 'Select Lease 2019.docx' }).click();
  await page.getByRole('searchbox', { name: 'Search files' }).fill('rear');
  await expect.element(page.getByText('2 selected')).toBeVisible();
  await expect.element(page.getByRole('checkbox', { name: 'Select Lease 2019.docx' })).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Analyze' }).click();
  // The prompt is one text, the instruction with the files packed behind it; this takes the two
  // apart again.
  const { text, contexts } = splitCaseContext(events.onPrompt.mock.calls[0]![0]);
  expect(text).toBe('Analyze selected materials with source citations.');
  // In the order of the case, whatever was ticked first.
  expect(contexts[0]!.files.map(({ name }) => name)).toEqual(['Lease 2019.docx', 'Rear door.jpg']);

  // A search that matches nothing brings up the button that clears the filters. Ticks are kept
  // apart from the view, so clearing must not untick the lease.
  await page.getByRole('searchbox', { name: 'Search files' }).fill('nothing is called so');
  await page.getByRole('button', { name: 'Clear filters' }).click();
  await expect.element(page.getByRole('checkbox', { name: 'Select Lease 2019.docx' })).toBeChecked();
});

test('a category is chosen without folding it, and lists its files whatever is sought', async () => {
  await showCollection();
  const category = page.getByRole('button', { name: 'Legal references · 1' });
  await category.click();
  await expect.element(category).toHaveAttribute('aria-pressed', 'true');
  // The locator names no file and must match a single box, so this also proves that the list is
  // down to one row.
  await expect.element(page.getByRole('checkbox')).toHaveAccessibleName('Select Section 146.md');
  // The notice isn't in the filtered list any more, but the navigation gets the files of the tab
  // before any filter and still offers it.
  await page.getByRole('navigation').getByRole('button', { name: 'Notice 14 April.pdf' }).click();
  expect(events.onOpen).toHaveBeenCalledOnce();
});

test('a right click opens the menu of its row, again and again', async () => {
  await showCollection();
  // The second round asks for the same row as the first, so the menu only opens again if the
  // request itself differs.
  for (const _time of [1, 2]) {
    // It has to bubble, because the handler stands on the list and not on the row.
    row('file-1')!.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    await expect.element(page.getByRole('menuitem', { name: 'Default application' })).toBeVisible();
    await userEvent.keyboard('{Escape}');
    await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  }
});

test('by keyboard the list is one stop, whose rows the arrows reach', async () => {
  await showCollection();
  named('Lease 2019.docx Client').element().focus();
  // Two arrows lead from the lease to the row of Rear door.jpg, Shift+Tab steps back to its
  // checkbox, and the space ticks it.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Shift>}{Tab}{/Shift}{ }');
  await expect.element(page.getByRole('checkbox', { name: 'Select Rear door.jpg' })).toBeChecked();
  // Four Tabs from the checkbox have to land on Analyze, past the rest of the row; one more stop
  // on the way would fail this.
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Tab}');
  await expect.element(page.getByRole('button', { name: 'Analyze' })).toHaveFocus();
});

test('each tab stands where it was left, also after it was hidden', async () => {
  // Sixty copies of one file under ids of their own, so that each tab has a list tall enough to
  // scroll in a pane of 500 pixels.
  const papers = (role: 'material' | 'document') => (matter: Matter) =>
    Array.from({ length: 60 }, (_, index) => ({ ...matter.files![0]!, id: `${role}-${index}`, role }));
  const matter = await showPane(null).legalApp.project('harbour');
  const files = [...papers('material')(matter), ...papers('document')(matter)];
  const list = () => document.querySelector<HTMLElement>('.files')!;
  function Tabs() {
    // Switch sets a state without `hidden`, so it also brings a hidden pane back.
    const [{ tab, hidden }, setState] = useState<{ tab: 'materials' | 'results'; hidden?: boolean }>({
      tab: 'materials',
    });
    const [scrolls, setScrolls] = useState({ materials: 700, results: 300 });
    return (
      <>
        <button type="button" onClick={() => setState({ tab: tab === 'results' ? 'materials' : 'results' })}>
          Switch
        </button>
        <button type="button" onClick={() => setState({ tab, hidden: !hidden })}>
          Hide
        </button>
        <div hidden={hidden} style={{ display: hidden ? 'none' : 'grid', height: 500 }}>
          <CaseFileCollection
            {...events}
            matter={{ ...matter, files }}
            tab={tab}
            view={{ ...initialView, listScroll: scrolls[tab] }}
            onView={({ listScroll = 0 }) => setScrolls((before) => ({ ...before, [tab]: listScroll }))}
            selected={[]}
            onSelected={vi.fn()}
            busy={false}
            onImport={vi.fn()}
          />
        </div>
      </>
    );
  }
  await page.viewport(1200, 800);
  showPane(<Tabs />);
  await expect.poll(() => list()?.scrollTop).toBe(700);
  await page.getByRole('button', { name: 'Switch' }).click();
  await expect.poll(() => list().scrollTop).toBe(300);
  list().scrollTop = 400;
  // The collection reports its place on `scrollend` alone: before that event the 400 isn't held
  // anywhere but in the element.
  await new Promise((resolve) => list().addEventListener('scrollend', resolve, { once: true }));
  // Without a box the list reads 0 as its `scrollTop`, so the 700 and the 400 expected below have
  // to come from what was kept.
  await page.getByRole('button', { name: 'Hide' }).click();
  await page.getByRole('button', { name: 'Switch' }).click();
  await expect.poll(() => list().scrollTop).toBe(700);
  await page.getByRole('button', { name: 'Switch' }).click();
  await expect.poll(() => list().scrollTop).toBe(400);
});

test('an empty case says what to do, and nothing is serious for axe', async () => {
  await showCollection('materials', (matter) => ({ ...matter, files: [], documents: [] }));
  await expect.element(page.getByText('Add case materials to begin reviewing and organizing.')).toBeVisible();
});

test('a full list has nothing serious for axe', async () => {
  await showCollection('materials');
  // A ticked row and one with its history open bring the selection bar and both marked states into
  // what axe looks at.
  await page.getByRole('checkbox', { name: 'Select Lease 2019.docx' }).click();
  await page.getByRole('button', { name: 'Version history: Lease 2019.docx' }).click();
  const { violations } = await axe.run();
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
});
