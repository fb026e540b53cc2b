/*
 * Builds the dialog for picking folders, picking files or naming a file to save, and reports to
 * the program through `ask`. `go` fetches a folder into `listing`, `arrange` filters and sorts it
 * into `shown`, `draw` makes the rows, and `mark` paints `active` and `selected` on them. Clicks
 * and keys change those two and call `mark`; `choose` sends the result and handles a refusal. The
 * path field keeps its own offers and joins in again at `go`. Row indexes are positions in `shown`
 * and hold until the next `arrange`, while `selected` keeps paths.
 */
import type { FolderEntry, Listing, Place } from './folders.ts';
import type { Ask, PageElements } from './page-elements.ts';
import type { DialogTexts } from './texts.ts';

export interface FileSettings {
  title: string;
  /**
   * Decides which entries can be chosen, whether the name field and the button for a new folder
   * are in the page, and what `choose` sends.
   */
  purpose: 'folder' | 'files' | 'save';
  multiple: boolean;
  /** Folders can be chosen beside files. */
  folders: boolean;
  folder: string;
  /**
   * Goes into the name field once the first folder has loaded; that field is in the page just for
   * 'save'.
   */
  name: string;
  places: readonly Place[];
  texts: DialogTexts;
  language: string;
}

/** What the program answers when something is chosen: nothing when that ends the dialog. */
export type Refusal = { problem: string } | { replace: string };

/** Choosing files and folders. Runs in the dialog's page, as text. */
export function runFilePage(settings: FileSettings, ask: Ask, { element, icon, run }: PageElements) {
  // Because the function is carried over as text, it can use its parameters and what a page
  // offers, but no helper or constant declared outside it. The imports above are types and vanish.
  const { texts, purpose } = settings;
  // `draw` makes at most this many rows and `moveTo` stops at the last of them, so the active
  // entry has a row to scroll to. Sorting and filtering still work on the whole folder.
  const mostRows = 1000;
  // `numeric` compares digits as numbers, so "2.txt" stands before "10.txt".
  const order = new Intl.Collator(settings.language, { numeric: true });
  const date = new Intl.DateTimeFormat(settings.language, { dateStyle: 'medium' });

  let listing: Listing = { path: settings.folder, entries: [] };
  let shown: readonly FolderEntry[] = [];
  // Index in `shown` of the entry the keys act on, or -1 for none. It can rest on an entry that
  // can't be chosen, such as a folder while files are wanted, so it is kept apart from `selected`.
  let active = -1;
  let selected: ReadonlySet<string> = new Set();
  /** Where a range begins that is chosen with Shift. */
  let anchor = 0;

  // For 'save' no file passes, and a folder passes only with `settings.folders`. Clicking a file
  // there fills the name field instead of selecting it.
  const canChoose = (entry: FolderEntry) =>
    entry.isFolder ? purpose === 'folder' || settings.folders : purpose === 'files';
  // Units are decimal, and anything under 1000 bytes counts as 1000: 300 bytes read as 1 kilobyte,
  // not 0. 1,500,000 bytes are over the first limit, are divided by 1e6 and read as 1.5 megabytes.
  const sizeText = (size: number) =>
    new Intl.NumberFormat(settings.language, {
      style: 'unit',
      unit: size < 1e6 ? 'kilobyte' : size < 1e9 ? 'megabyte' : 'gigabyte',
      maximumFractionDigits: size < 1e6 ? 0 : 1,
    }).format(Math.max(1e3, size) / (size < 1e6 ? 1e3 : size < 1e9 ? 1e6 : 1e9));

  // ---- Elements ---------------------------------------------------------------------------------

  const up = element(
    'button',
    { type: 'button', class: 'button is-icon', 'aria-label': texts.up, title: texts.up, onclick: () => goUp() },
    icon('up'),
  );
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
  const filter = element('input', {
    class: 'field',
    type: 'search',
    'aria-label': texts.filter,
    placeholder: texts.filter,
  });
  const places = element('nav', { class: 'file-dialog-places', 'aria-label': texts.places });
  const list = element('div', {
    class: 'file-dialog-list',
    role: 'listbox',
    tabindex: '0',
    'aria-label': settings.title,
    'aria-multiselectable': settings.multiple ? 'true' : 'false',
  });
  const name = element('input', { class: 'field', autocomplete: 'off', spellcheck: 'false' });
  const problem = element('p', { class: 'error-text', role: 'alert', hidden: true });
  const target = element('p', { class: 'hint one-line' });
  const newFolder = element(
    'button',
    { type: 'button', class: 'button', onclick: () => askFolderName() },
    texts.newFolder,
  );
  const cancel = element(
    'button',
    { type: 'button', class: 'button', onclick: () => run(ask('answer', [])) },
    texts.cancel,
  );
  const verb = purpose === 'save' ? texts.save : purpose === 'folder' ? texts.open : texts.choose;
  const accept = element('button', { type: 'button', class: 'button is-primary', onclick: () => run(choose()) }, verb);
  const dialog = element(
    'section',
    { class: 'dialog is-wide file-dialog', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': 'title' },
    element('h1', { class: 'dialog-title', id: 'title' }, settings.title),
    element(
      'div',
      { class: 'file-dialog-bar' },
      up,
      element('div', { class: 'file-dialog-path' }, path, completions),
      filter,
    ),
    element('div', { class: 'file-dialog-body' }, places, list),
    purpose === 'save' ? element('label', { class: 'file-dialog-name' }, texts.name, name) : undefined,
    problem,
    element('footer', { class: 'dialog-actions' }, target, purpose === 'files' ? undefined : newFolder, cancel, accept),
  );
  document.body.append(element('main', { class: 'scrim' }, dialog));

  function showProblem(text = '') {
    problem.textContent = text;
    problem.hidden = text === '';
  }

  // ---- The folder that is shown -------------------------------------------------------------------

  async function go(to: string, then?: { select?: string | undefined }) {
    const found = (await ask('list', to)) as Listing | { problem: string };
    if ('problem' in found) {
      showProblem(found.problem);
      return false;
    }
    showProblem();
    listing = found;
    // Must come before `arrange`, which reads the filter field: the text typed for the last folder
    // would otherwise hide entries of this one.
    filter.value = '';
    path.value = found.path;
    up.disabled = found.parent === undefined;
    arrange(then?.select);
    for (const place of places.querySelectorAll<HTMLElement>('[data-path]')) {
      if (place.dataset['path'] === found.path) place.setAttribute('aria-current', 'true');
      else place.removeAttribute('aria-current');
    }
    return true;
  }

  // Passes on the folder being left as `select`, so it is the active row in its parent and Enter
  // leads back into it.
  const goUp = () => {
    const { parent, path: left } = listing;
    if (parent !== undefined) run(go(parent, { select: left }));
  };

  /** Puts the entries in order, folders first, and shows those that match the filter. */
  function arrange(select?: string) {
    // Names that start with a dot stay hidden until the filter text starts with a dot too: "env"
    // doesn't show ".env", but ".e" does.
    const wanted = filter.value.trim().toLowerCase();
    shown = listing.entries
      .filter(
        (entry) => entry.name.toLowerCase().includes(wanted) && (wanted.startsWith('.') || !entry.name.startsWith('.')),
      )
      .toSorted((one, other) => Number(other.isFolder) - Number(one.isFolder) || order.compare(one.name, other.name));
    // Without `select`, or when that entry is filtered out, this gives -1. If there is filter
    // text, the first match becomes active instead, so that Enter in the filter field opens it.
    active = shown.findIndex((entry) => entry.path === select);
    if (active < 0 && wanted) active = 0;
    selected = new Set();
    if (active >= 0) selectOnly(active);
    draw();
  }

  // Leaves the selection empty when the entry can't be chosen, but still moves the anchor there,
  // so a range with Shift can start on such a row.
  const selectOnly = (index: number) => {
    const entry = shown[index];
    anchor = index;
    selected = new Set(entry && canChoose(entry) ? [entry.path] : []);
  };

  function draw() {
    const rows = shown.slice(0, mostRows).map((entry, index) =>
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
      ),
    );
    // With 1500 matches, 1000 rows are drawn and the hint counts the other 500.
    const hidden = shown.length - rows.length;
    list.replaceChildren(...rows);
    if (shown.length === 0)
      list.append(element('p', { class: 'empty' }, filter.value ? texts.noMatch : texts.emptyFolder));
    if (hidden > 0) list.append(element('p', { class: 'hint' }, texts.more.replace('{count}', String(hidden))));
    mark();
  }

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
    // Taken from `shown`, so the names stand in the order of the list, not in the order they were
    // clicked.
    const chosen = shown.filter((entry) => selected.has(entry.path));
    // For folders, the one on screen is the result while no row is selected. `choose` falls back
    // to the same path, so the two must stay in step.
    target.textContent =
      purpose === 'folder' ? (chosen[0]?.path ?? listing.path) : chosen.map((entry) => entry.name).join(', ');
    target.title = target.textContent;
    accept.disabled = purpose === 'files' && chosen.length === 0;
  }

  // ---- Choosing -------------------------------------------------------------------------------------

  async function choose(replace = false) {
    // `replace` is false on the first try. When the program answers that the name is taken,
    // `askToReplace` calls this again with true, and folder and name are read afresh from the
    // dialog below, which is inert meanwhile.
    const input =
      purpose === 'save'
        ? { folder: listing.path, name: name.value, replace }
        : selected.size > 0
          ? shown.filter((entry) => selected.has(entry.path)).map((entry) => entry.path)
          : [listing.path];
    const refusal = (await ask('choose', input)) as Refusal | undefined;
    if (!refusal) return;
    if ('problem' in refusal) showProblem(refusal.problem);
    else askToReplace(refusal.replace);
  }

  // An index without an entry, such as -1 from a click beside the rows, does nothing. When saving,
  // a file just lends its name, and the user still has to confirm it.
  const openEntry = (index: number) => {
    const entry = shown[index];
    if (!entry) return;
    if (entry.isFolder) run(go(entry.path).then(() => list.focus()));
    else if (purpose === 'files') run(choose());
    else if (purpose === 'save') {
      name.value = entry.name;
      name.focus();
    }
  };

  /** A question of its own over the dialog; the dialog stays as it was when the answer is no. */
  function askOver(build: (close: () => void) => HTMLElement) {
    const before = document.activeElement;
    // `inert` has to go first, because an element inside an inert dialog can't take the focus
    // back.
    const close = () => {
      over.remove();
      dialog.inert = false;
      if (before instanceof HTMLElement) before.focus();
    };
    const over = element('div', { class: 'scrim' }, build(close));
    // No key pressed here reaches the listener on the window, where Escape would give up the whole
    // dialog instead of just this question.
    over.addEventListener('keydown', (event) => {
      event.stopPropagation();
      if (event.key === 'Escape') close();
    });
    dialog.inert = true;
    document.body.append(over);
    // The first match in the page's order gets the focus: the text field when naming a folder, and
    // the cancel button when asking to replace, so a hasty Enter replaces nothing.
    over.querySelector<HTMLElement>('input, button')?.focus();
  }

  function askToReplace(taken: string) {
    askOver((close) =>
      element(
        'section',
        { class: 'dialog', role: 'alertdialog', 'aria-modal': 'true', 'aria-labelledby': 'replace' },
        element(
          'h2',
          { class: 'dialog-title dialog-text', id: 'replace' },
          texts.replaceTitle.replace('{name}', taken),
        ),
        element('p', {}, texts.replaceDetail),
        element(
          'footer',
          { class: 'dialog-actions' },
          element('button', { type: 'button', class: 'button', onclick: close }, texts.cancel),
          element(
            'button',
            { type: 'button', class: 'button is-danger', onclick: () => run(choose(true)) },
            texts.replace,
          ),
        ),
      ),
    );
  }

  function askFolderName() {
    askOver((close) => {
      const input = element('input', { class: 'field', 'aria-labelledby': 'new-folder', autocomplete: 'off' });
      // The question has its own line for problems, since `showProblem` writes into the dialog
      // underneath.
      const trouble = element('p', { class: 'error-text', role: 'alert', hidden: true });
      const create = async () => {
        const made = (await ask('createFolder', { folder: listing.path, name: input.value })) as
          | { path: string }
          | { problem: string };
        if ('problem' in made) {
          trouble.textContent = made.problem;
          trouble.hidden = false;
          return;
        }
        // Closing comes first so that the dialog is no longer inert when `go` shows the new folder
        // in it. After a problem the question stays open with the typed name.
        close();
        await go(made.path);
      };
      return element(
        'form',
        {
          class: 'dialog',
          role: 'dialog',
          'aria-modal': 'true',
          'aria-labelledby': 'new-folder',
          onsubmit: (event: Event) => {
            // Without this the browser would submit the form and load the page anew. The create
            // button has no `type`, which makes it the submit button, so Enter in the field lands
            // here as well.
            event.preventDefault();
            run(create());
          },
        },
        element('h2', { class: 'dialog-title', id: 'new-folder' }, texts.newFolder),
        input,
        trouble,
        element(
          'footer',
          { class: 'dialog-actions' },
          element('button', { type: 'button', class: 'button', onclick: close }, texts.cancel),
          element('button', { class: 'button is-primary' }, texts.create),
        ),
      );
    });
  }

  // ---- The list's keys and clicks ---------------------------------------------------------------------

  const extendTo = (index: number) => {
    const range = shown.slice(Math.min(anchor, index), Math.max(anchor, index) + 1);
    selected = new Set(range.filter(canChoose).map((entry) => entry.path));
  };
  const moveTo = (index: number, extend: boolean) => {
    if (shown.length === 0) return;
    // Callers may pass indexes outside the list; they are clamped here. With nothing active, the
    // up arrow asks for -2 and gets 0; End in a list of 1500 asks for 1499 and gets 999, the last
    // row drawn.
    active = Math.max(0, Math.min(index, Math.min(shown.length, mostRows) - 1));
    if (extend && settings.multiple) extendTo(active);
    else selectOnly(active);
    mark();
  };
  const indexAt = (event: Event) => {
    const row = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-index]') : null;
    return row ? Number(row.dataset['index']) : -1;
  };

  list.addEventListener('click', (event) => {
    const index = indexAt(event);
    const entry = shown[index];
    if (!entry) return;
    if (settings.multiple && event.shiftKey) return moveTo(index, true);
    if (settings.multiple && (event.ctrlKey || event.metaKey)) {
      // `rest` is shorter than `selected` just when the entry was already in it, so this click
      // removes it. With a and b selected, clicking b leaves a; clicking c finds nothing to remove
      // and adds c.
      const rest = [...selected].filter((one) => one !== entry.path);
      if (canChoose(entry)) selected = new Set(rest.length < selected.size ? rest : [...selected, entry.path]);
      active = anchor = index;
      return mark();
    }
    moveTo(index, false);
    if (purpose === 'save' && !entry.isFolder) name.value = entry.name;
  });
  list.addEventListener('dblclick', (event) => openEntry(indexAt(event)));
  list.addEventListener('keydown', (event) => {
    const page = 10;
    const steps: Record<string, number> = {
      ArrowDown: active + 1,
      ArrowUp: active - 1,
      PageDown: active + page,
      PageUp: active - page,
      Home: 0,
      End: shown.length - 1,
    };
    // The arrow with Alt is tested before `step`, because the plain up arrow has a step too. Enter
    // with no active row presses the accept button, and a disabled button ignores that.
    const step = steps[event.key];
    if (event.altKey && event.key === 'ArrowUp') goUp();
    else if (step !== undefined) moveTo(step, event.shiftKey);
    else if (event.key === 'Enter' && active < 0) accept.click();
    else if (event.key === 'Enter') openEntry(active);
    else if (event.key === 'Backspace') goUp();
    else if ((event.ctrlKey || event.metaKey) && event.key === 'a' && settings.multiple) {
      selected = new Set(shown.filter(canChoose).map((entry) => entry.path));
      mark();
    } else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey) {
      // Typing in the list filters it; the letter itself arrives in the field that takes the focus.
      filter.focus();
      return;
    } else return;
    event.preventDefault();
  });

  filter.addEventListener('input', () => arrange());
  filter.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      moveTo(active + (event.key === 'ArrowDown' ? 1 : -1), event.shiftKey);
    } else if (event.key === 'Enter') openEntry(active);
    else if (event.key === 'Escape' && filter.value) {
      event.stopPropagation();
      filter.value = '';
      arrange();
    }
  });
  name.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) run(choose());
  });

  // ---- The path and what it could become ----------------------------------------------------------------

  let offered: readonly FolderEntry[] = [];
  let offer = -1;
  // Number of the latest search. A search whose own number is no longer this one drops its answer:
  // if "a" is search 1 and "ab" search 2, a late answer to 1 can't overwrite the offers for 2.
  let asked = 0;
  /** The search for what is typed now: until it ends, the offers shown belong to a shorter text. */
  let search: Promise<void> | undefined;

  function drawOffers() {
    completions.hidden = offered.length === 0;
    path.setAttribute('aria-expanded', String(offered.length > 0));
    completions.replaceChildren(
      ...offered.map((entry, index) =>
        element(
          'div',
          {
            class: index === offer ? 'menu-row is-active' : 'menu-row',
            role: 'option',
            'aria-selected': index === offer ? 'true' : 'false',
            // This acts on mousedown, because a click would come too late: the field would lose
            // the focus first, and its blur listener would have emptied the offers.
            // `preventDefault` keeps the focus in the field.
            onmousedown: (event: Event) => {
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
    // Counting up makes a search that is still running outdated, so its answer can't open the menu
    // again.
    asked++;
    search = undefined;
    offered = [];
    offer = -1;
    drawOffers();
  };
  async function findOffers() {
    const own = ++asked;
    const found = (await ask('complete', { text: path.value, folder: listing.path })) as FolderEntry[];
    if (own !== asked) return;
    offered = found
      .filter((entry) => entry.isFolder || purpose === 'files')
      .toSorted((one, other) => order.compare(one.name, other.name));
    offer = -1;
    drawOffers();
  }
  async function take(entry: FolderEntry) {
    // The separator is read from the entry's own path. A trailing one is cut before one is added,
    // so "C:\" stays as it is and "C:\Users" becomes "C:\Users\". The search that follows then
    // offers what is inside that folder.
    const separator = entry.path.includes('\\') ? '\\' : '/';
    path.value = entry.isFolder ? `${entry.path.replace(/[\\/]$/, '')}${separator}` : entry.path;
    if (!entry.isFolder) return closeOffers();
    search = findOffers();
    return search;
  }
  // Waits for the running search, so a quick Tab completes the text as typed and not an older one.
  // With no offer highlighted, `offer` is -1 and the first is taken; with no offers at all, the
  // focus moves on to the filter.
  async function takeFirst(found: Promise<void>) {
    await found;
    const entry = offered[Math.max(0, offer)];
    if (entry) await take(entry);
    else filter.focus();
  }
  async function openTyped() {
    const place = (await ask('resolve', { text: path.value, folder: listing.path })) as
      | { folder: string; select?: string }
      | { problem: string };
    if ('problem' in place) return showProblem(place.problem);
    closeOffers();
    // The focus leaves the path field only if the folder could be listed; otherwise the text can
    // be corrected at once.
    if (await go(place.folder, { select: place.select })) list.focus();
  }

  path.addEventListener('input', () => {
    search = findOffers();
    run(search);
  });
  path.addEventListener('blur', closeOffers);
  path.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    const chosen = offered[offer];
    if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && offered.length > 0) {
      // Adding the length keeps the remainder from going negative: with three offers, going up
      // from 0 gives (0 - 1 + 3) % 3 = 2, the last one.
      offer = (offer + (event.key === 'ArrowDown' ? 1 : -1) + offered.length) % offered.length;
      drawOffers();
    } else if (event.key === 'Enter' && chosen) run(take(chosen));
    else if (event.key === 'Tab' && !event.shiftKey && search) run(takeFirst(search));
    else if (event.key === 'Enter') run(openTyped());
    else if (event.key === 'Escape' && offered.length > 0) {
      event.stopPropagation();
      closeOffers();
    } else return;
    event.preventDefault();
  });

  // Gets the keys that no field or question stopped on the way. An empty answer is what the cancel
  // button sends too.
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') run(ask('answer', []));
    if ((event.ctrlKey || event.metaKey) && event.key === 'l') path.select();
  });

  // ---- The places -----------------------------------------------------------------------------------------

  for (const [index, place] of settings.places.entries()) {
    const isRecent = place.id === 'recent';
    // The heading goes before a recent place whose predecessor isn't recent, which gives one
    // heading as long as the recent places stand together.
    if (isRecent && settings.places[index - 1]?.id !== 'recent')
      places.append(element('p', { class: 'menu-heading' }, texts.recent));
    // A recent place is labelled with the last part of its path that isn't empty: "D:\Papers\"
    // gives "Papers". A path of separators alone has no such part and is shown whole.
    const label = isRecent
      ? (place.path.split(/[/\\]/).findLast((part) => part !== '') ?? place.path)
      : texts[place.id];
    places.append(
      element(
        'button',
        {
          type: 'button',
          class: 'row',
          'data-path': place.path,
          title: place.path,
          onclick: () => run(go(place.path)),
        },
        icon('folder'),
        element('span', { class: 'one-line' }, label),
      ),
    );
  }

  return go(settings.folder).then(() => {
    name.value = settings.name;
    if (purpose !== 'save') return list.focus();
    name.focus();
    // The ending stays when a new name is typed.
    const ending = settings.name.lastIndexOf('.');
    return name.setSelectionRange(0, ending > 0 ? ending : settings.name.length);
  });
}
