/*
 * Shows a folder's entries and keeps which are chosen. `show` filters and sorts them into `shown`,
 * and the row numbers on the elements, `active` and `anchor` are positions in that array. The
 * choice is kept as paths instead, and may be empty while a row is active, as not every entry can
 * be chosen. Mouse and keys change this state and then call `mark`, which updates the existing
 * rows and reports through `onChosen`.
 */
import type { FolderEntry } from '../folders.ts';
import { element, icon } from './elements.ts';
import type { FileSettings } from './settings.ts';

/**
 * Limits the rows drawn, not the entries kept in `shown`.
 */
const mostRows = 1000;
const pageOfRows = 10;
const { lang } = document.documentElement;
/**
 * Numeric order puts 'file2' before 'file10'.
 */
const order = new Intl.Collator(lang, { numeric: true });
const date = new Intl.DateTimeFormat(lang, { dateStyle: 'medium' });

export const byName = (one: FolderEntry, other: FolderEntry) => order.compare(one.name, other.name);

/**
 * Anything below 1,000 bytes counts as one kilobyte, even an empty file. 2,540,000 bytes becomes
 * 2.5 megabytes.
 */
function sizeText(size: number): string {
  const unit = size < 1e6 ? 'kilobyte' : size < 1e9 ? 'megabyte' : 'gigabyte';
  const maximumFractionDigits = size < 1e6 ? 0 : 1;
  return new Intl.NumberFormat(lang, { style: 'unit', unit, maximumFractionDigits }).format(
    Math.max(1e3, size) / (size < 1e6 ? 1e3 : size < 1e9 ? 1e6 : 1e9),
  );
}

/** What the user does in the list beside choosing rows. */
export interface ListEvents {
  /** Other rows are chosen, or none. */
  onChosen(): void;
  /**
   * A plain click on a row, after it was made active. Clicks that extend or toggle a multiple
   * choice don't come here.
   */
  onClick(entry: FolderEntry): void;
  onOpen(entry: FolderEntry): void;
  /** Enter, while no row is chosen. */
  onAccept(): void;
  /**
   * Backspace, or Alt with the up arrow.
   */
  onUp(): void;
  /** A letter, which filters the list. */
  onType(): void;
}

/** The entries of a folder, of which one or several are chosen with the mouse or the keyboard. */
export function createFolderList(settings: FileSettings, events: ListEvents) {
  const { texts, purpose, multiple } = settings;
  let shown: readonly FolderEntry[] = [];
  // The row the keyboard stands on, or -1 for none.
  let active = -1;
  let selected: ReadonlySet<string> = new Set();
  /** Where a range begins that is chosen with Shift. */
  let anchor = 0;

  const list = element('div', {
    class: 'file-dialog-list',
    role: 'listbox',
    tabindex: '0',
    'aria-label': settings.title,
    'aria-multiselectable': multiple ? 'true' : 'false',
  });
  // Entries that fail this can still be active, opened and clicked, but never enter `selected`.
  const canChoose = (entry: FolderEntry) =>
    entry.isFolder ? purpose === 'folder' || settings.folders : purpose === 'files';

  /** Puts the entries in order, folders first, and shows those that match the filter. */
  function show(entries: readonly FolderEntry[], filter: string, select?: string) {
    // Names that begin with a dot show up only when the filter does too: 'git' doesn't find
    // '.gitignore', '.git' does.
    const wanted = filter.trim().toLowerCase();
    shown = entries
      .filter(({ name }) => name.toLowerCase().includes(wanted) && (wanted.startsWith('.') || !name.startsWith('.')))
      .toSorted((one, other) => Number(other.isFolder) - Number(one.isFolder) || byName(one, other));
    active = shown.findIndex((entry) => entry.path === select);
    // While filtering, the first match becomes active, so that Enter opens it. With no match,
    // `selectOnly` finds no entry and chooses nothing.
    if (active < 0 && wanted) active = 0;
    selected = new Set();
    if (active >= 0) selectOnly(active);

    const rows = shown.slice(0, mostRows).map(drawRow);
    // Of 1,200 matches, 1,000 are drawn and the hint below them counts the other 200.
    const hidden = shown.length - rows.length;
    list.replaceChildren(...rows);
    if (shown.length === 0) list.append(element('p', { class: 'empty' }, filter ? texts.noMatch : texts.emptyFolder));
    if (hidden > 0) list.append(element('p', { class: 'hint' }, texts.more.replace('{count}', String(hidden))));
    mark();
  }

  // `index` is the place in `shown`, since the drawn rows are cut from its start. `indexAt` reads
  // it back from the row.
  const drawRow = (entry: FolderEntry, index: number) =>
    element(
      'div',
      {
        class: 'row',
        role: 'option',
        id: `entry-${index}`,
        'data-index': String(index),
        'aria-disabled': !entry.isFolder && purpose !== 'files' ? 'true' : undefined,
      },
      icon(entry.isFolder ? 'folder' : 'file'),
      element('span', { class: 'one-line', title: entry.name }, entry.name),
      element('span', { class: 'row-end' }, entry.isFolder || entry.size === undefined ? '' : sizeText(entry.size)),
      element(
        'span',
        { class: 'row-end file-dialog-date' },
        entry.changed === undefined ? '' : date.format(entry.changed),
      ),
    );

  /** Shows what is chosen on the rows that are there: a double click is lost when its row is replaced between. */
  function mark() {
    for (const row of list.querySelectorAll<HTMLElement>('[data-index]')) {
      const index = Number(row.dataset['index']);
      row.classList.toggle('is-active', index === active);
      row.setAttribute('aria-selected', String(selected.has(shown[index]?.path ?? '')));
      if (index === active) row.scrollIntoView({ block: 'nearest' });
    }
    if (active >= 0) list.setAttribute('aria-activedescendant', `entry-${active}`);
    else list.removeAttribute('aria-activedescendant');
    // Runs at every update, even when the choice is the same. A listener that called `show` or
    // `chooseNone` here would loop.
    events.onChosen();
  }

  // Also sets where a later Shift range begins, even if the row can't be chosen.
  const selectOnly = (index: number) => {
    const entry = shown[index];
    anchor = index;
    selected = new Set(entry && canChoose(entry) ? [entry.path] : []);
  };
  // Replaces the choice by the rows between anchor and index, in either direction: anchor 5 and
  // index 2 give rows 2 to 5. The anchor stays, so the range can shrink again.
  const extendTo = (index: number) => {
    const range = shown.slice(Math.min(anchor, index), Math.max(anchor, index) + 1);
    selected = new Set(range.filter(canChoose).map((entry) => entry.path));
  };
  const moveTo = (index: number, extend: boolean) => {
    if (shown.length === 0) return;
    // Keeps the target among the drawn rows. With three entries, 13 becomes 2 and -2 becomes 0, so
    // callers may pass any step.
    active = Math.max(0, Math.min(index, Math.min(shown.length, mostRows) - 1));
    if (extend && multiple) extendTo(active);
    else selectOnly(active);
    mark();
  };
  const open = (index: number) => {
    const entry = shown[index];
    if (entry) events.onOpen(entry);
  };
  const indexAt = (event: Event) => {
    // The target may be the SVG icon, which is an Element but no HTMLElement. Outside the rows the
    // result is -1, for which `shown` has no entry.
    const row = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-index]') : null;
    return row ? Number(row.dataset['index']) : -1;
  };

  list.addEventListener('click', (event) => {
    const index = indexAt(event);
    const entry = shown[index];
    if (!entry) return;
    if (multiple && event.shiftKey) return moveTo(index, true);
    if (multiple && (event.ctrlKey || event.metaKey)) {
      // Toggles one entry. With a and b chosen, a click on b leaves one of two, so b goes; a click
      // on c leaves both, so c is added.
      const rest = [...selected].filter((one) => one !== entry.path);
      if (canChoose(entry)) selected = new Set(rest.length < selected.size ? rest : [...selected, entry.path]);
      active = anchor = index;
      return mark();
    }
    moveTo(index, false);
    events.onClick(entry);
  });
  list.addEventListener('dblclick', (event) => open(indexAt(event)));
  list.addEventListener('keydown', (event) => {
    // May point past either end; `moveTo` limits them.
    const steps: Record<string, number> = {
      ArrowDown: active + 1,
      ArrowUp: active - 1,
      PageDown: active + pageOfRows,
      PageUp: active - pageOfRows,
      Home: 0,
      End: shown.length - 1,
    };
    const step = steps[event.key];
    // Comes before the steps, where the up arrow alone would move the row.
    if (event.altKey && event.key === 'ArrowUp') events.onUp();
    else if (step !== undefined) moveTo(step, event.shiftKey);
    else if (event.key === 'Enter' && active < 0) events.onAccept();
    else if (event.key === 'Enter') open(active);
    else if (event.key === 'Backspace') events.onUp();
    else if ((event.ctrlKey || event.metaKey) && event.key === 'a' && multiple) {
      // Takes from `shown`, so entries beyond the drawn rows are included.
      selected = new Set(shown.filter(canChoose).map((entry) => entry.path));
      mark();
    } else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey) {
      // The letter itself arrives in the field that takes the focus.
      events.onType();
      return;
    } else return;
    event.preventDefault();
  });

  return {
    list,
    show,
    chooseNone() {
      active = -1;
      selected = new Set();
      mark();
    },
    // In the order of the list, not in the order of clicking.
    chosen: () => shown.filter((entry) => selected.has(entry.path)),
    /** Moves up or down from the row that is chosen. */
    move: (step: number, extend: boolean) => moveTo(active + step, extend),
    openChosen: () => open(active),
  };
}
