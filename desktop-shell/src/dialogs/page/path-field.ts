/*
 * An input for a path, with a menu of completions that the program finds. Each input event starts
 * a search, and its result replaces the offers unless a newer search or a closed menu has made it
 * stale. Taking an offered folder searches again inside it, so a path can be built step by step.
 * Enter without a highlighted offer has the program resolve the text and hands the place to
 * `onOpen`.
 */
import type { FolderEntry } from '../folders.ts';
import { ask, run } from './ask.ts';
import { element, icon } from './elements.ts';
import { byName } from './folder-list.ts';
import type { FileSettings } from './settings.ts';

/** What a typed path names: a folder, or a file in it. */
export interface TypedPlace {
  folder: string;
  /**
   * The full path of the file; absent when the text names a folder.
   */
  select?: string;
}

export interface PathEvents {
  /** The folder that is shown: what is typed may begin there. */
  folder(): string;
  /**
   * Also called when an offer is taken, since setting the value fires no input event.
   */
  onTyped(): void;
  onOpen(place: TypedPlace): Promise<void>;
  onProblem(text: string): void;
  /** Tab, when nothing is left to complete. */
  onLeave(): void;
}

/** The path, which can be typed; below it stands what it could become. */
export function createPathField({ texts, purpose }: FileSettings, events: PathEvents) {
  const path = element('input', {
    class: 'field',
    'aria-label': texts.path,
    role: 'combobox',
    'aria-expanded': 'false',
    'aria-controls': 'completions',
    autocomplete: 'off',
    spellcheck: 'false',
  });
  const completions = element('div', { class: 'menu', role: 'listbox', id: 'completions', hidden: true });

  let offered: readonly FolderEntry[] = [];
  // The highlighted one of `offered`, or -1 for none.
  let offer = -1;
  // Number of the latest search. Closing the menu raises it too.
  let asked = 0;
  /** The search for what is typed now: until it ends, the offers shown belong to a shorter text. */
  let search: Promise<void> | undefined;

  function drawOffers() {
    completions.hidden = offered.length === 0;
    path.setAttribute('aria-expanded', String(offered.length > 0));
    path.setAttribute('aria-activedescendant', offer < 0 ? '' : `completion-${offer}`);
    completions.replaceChildren(
      ...offered.map((entry, index) =>
        element(
          'div',
          {
            class: index === offer ? 'menu-row is-active' : 'menu-row',
            role: 'option',
            id: `completion-${index}`,
            'aria-selected': index === offer ? 'true' : 'false',
            onmousedown: (event: Event) => {
              // Keeps the focus in the input. Otherwise its blur would close the menu while the
              // offer is being taken.
              event.preventDefault();
              run(take(entry));
            },
          },
          icon(entry.isFolder ? 'folder' : 'file'),
          element('span', { class: 'one-line' }, entry.name),
        ),
      ),
    );
    completions.children[offer]?.scrollIntoView({ block: 'nearest' });
  }
  const closeOffers = () => {
    // Makes a search under way stale, or its result would open the menu again.
    asked++;
    search = undefined;
    offered = [];
    offer = -1;
    drawOffers();
  };
  async function findOffers() {
    const own = ++asked;
    const found = (await ask('complete', { text: path.value, folder: events.folder() })) as FolderEntry[];
    // If search 1 answers after search 2 has begun, `own` is 1 and `asked` is 2, and the late
    // result is dropped.
    if (own !== asked) return;
    offered = found.filter((entry) => entry.isFolder || purpose === 'files').toSorted(byName);
    offer = -1;
    drawOffers();
  }
  async function take(entry: FolderEntry) {
    const separator = entry.path.includes('\\') ? '\\' : '/';
    // Ends a folder in exactly one separator, so that the next search looks inside it: '/home'
    // becomes '/home/', and '/' stays '/'.
    path.value = entry.isFolder ? `${entry.path.replace(/[\\/]$/, '')}${separator}` : entry.path;
    events.onTyped();
    if (!entry.isFolder) return closeOffers();
    search = findOffers();
    return search;
  }
  async function takeFirst(found: Promise<void>) {
    // Tab may come faster than the answer. Waiting makes it complete the text as typed now.
    await found;
    const entry = offered[Math.max(0, offer)];
    if (entry) await take(entry);
    else events.onLeave();
  }
  /** The place that is typed, or nothing, once the user was told why. */
  async function findTyped(): Promise<TypedPlace | undefined> {
    const place = (await ask('resolve', { text: path.value, folder: events.folder() })) as
      | TypedPlace
      | { problem: string };
    if (!('problem' in place)) return place;
    events.onProblem(place.problem);
    return undefined;
  }
  async function openTyped() {
    const place = await findTyped();
    if (!place) return;
    // Only after the place is known: when resolving fails, the offers stay.
    closeOffers();
    await events.onOpen(place);
  }

  path.addEventListener('input', () => {
    events.onTyped();
    search = findOffers();
    run(search);
  });
  path.addEventListener('blur', closeOffers);
  path.addEventListener('keydown', (event) => {
    const chosen = offered[offer];
    if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && offered.length > 0) {
      // Wraps at both ends. With three offers, down from 2 gives 3 % 3 = 0, and up from 0 gives 2
      // % 3 = 2.
      offer = (offer + (event.key === 'ArrowDown' ? 1 : -1) + offered.length) % offered.length;
      drawOffers();
    } else if (event.key === 'Enter' && chosen) run(take(chosen));
    else if (event.key === 'Tab' && !event.shiftKey && search) run(takeFirst(search));
    else if (event.key === 'Enter') run(openTyped());
    else if (event.key === 'Escape' && offered.length > 0) {
      // Escape closes just the menu here; the dialog's own listener on the window would cancel
      // everything.
      event.stopPropagation();
      closeOffers();
    } else return;
    event.preventDefault();
  });

  return { path, field: element('div', { class: 'file-dialog-path' }, path, completions), findTyped };
}
