/*
 * Builds the dialog for choosing files or a folder or for saving, and joins its parts: the places,
 * the typed path, the filter and the list of entries. Their state meets in `listing`, the folder
 * shown last, which changes only in `go` once the program has listed the new one. Rows and typed
 * path exclude each other: choosing a row resets the path, and typing a path clears the rows.
 * Everything that accepts ends in `choose`, which sends the choice to the program and shows its
 * refusal, if there is one.
 */
import type { FolderEntry, Listing } from '../folders.ts';
import { ask, run } from './ask.ts';
import { element, icon } from './elements.ts';
import { createFolderList } from './folder-list.ts';
import { createPathField, type TypedPlace } from './path-field.ts';
import { createPlaces } from './places.ts';
import { askFolderName, askToReplace } from './questions.ts';
import type { FileSettings, Refusal } from './settings.ts';

/** Choosing files and folders, and where to save. */
export async function showFileDialog(settings: FileSettings) {
  const { texts, purpose } = settings;
  let listing: Listing = { path: settings.folder, entries: [] };

  const button = (text: string, onclick: () => void, kind = '') =>
    element('button', { type: 'button', class: `button${kind}`, onclick }, text);

  const up = element(
    'button',
    { type: 'button', class: 'button is-icon', 'aria-label': texts.up, title: texts.up, onclick: () => goUp() },
    icon('up'),
  );
  const filter = element('input', {
    class: 'field',
    type: 'search',
    'aria-label': texts.filter,
    placeholder: texts.filter,
  });
  const name = element('input', { class: 'field', autocomplete: 'off', spellcheck: 'false' });
  const problem = element('p', { class: 'error-text', role: 'alert', hidden: true });
  const target = element('p', { class: 'hint one-line' });
  const verb = purpose === 'save' ? texts.save : purpose === 'folder' ? texts.open : texts.choose;
  const accept = button(verb, () => run(choose()), ' is-primary');

  const places = createPlaces(settings, (path) => run(go(path)));
  // These callbacks name `entries`, which is made further down. That works because they run only
  // on later events.
  const { path, field, findTyped } = createPathField(settings, {
    folder: () => listing.path,
    onTyped: () => entries.chooseNone(),
    async onOpen(place) {
      if (await goToTyped(place)) entries.list.focus();
    },
    onProblem: showProblem,
    onLeave: () => filter.focus(),
  });
  const entries = createFolderList(settings, {
    onChosen() {
      // Whatever is typed was passed over for a row.
      if (entries.chosen().length > 0) path.value = listing.path;
      showTarget();
    },
    // In a save dialog, clicking a file lends its name to the field. The file itself doesn't
    // become chosen.
    onClick(entry) {
      if (purpose === 'save' && !entry.isFolder) name.value = entry.name;
    },
    onOpen: openEntry,
    // Goes through the button so that nothing happens while it is disabled.
    onAccept: () => accept.click(),
    onUp: goUp,
    onType: () => filter.focus(),
  });

  const newFolder = () => askFolderName(dialog, texts, listing.path, go);
  const dialog = element(
    'section',
    { class: 'dialog is-wide file-dialog', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': 'title' },
    element('h1', { class: 'dialog-title', id: 'title' }, settings.title),
    element('div', { class: 'file-dialog-bar' }, up, field, filter),
    element('div', { class: 'file-dialog-body' }, places.list, entries.list),
    purpose === 'save' ? element('label', { class: 'file-dialog-name' }, texts.name, name) : undefined,
    problem,
    element(
      'footer',
      { class: 'dialog-actions' },
      target,
      purpose === 'files' ? undefined : button(texts.newFolder, newFolder),
      button(texts.cancel, () => run(ask('answer', []))),
      accept,
    ),
  );
  document.body.append(element('main', { class: 'scrim' }, dialog));

  function showProblem(text = '') {
    problem.textContent = text;
    problem.hidden = text === '';
  }

  /** A path is typed that the list doesn't show. */
  const isTyped = () => path.value.trim() !== '' && path.value !== listing.path;

  /** Tells what the dialog would answer now. */
  function showTarget() {
    const chosen = entries.chosen();
    if (isTyped()) target.textContent = path.value;
    else if (purpose === 'folder') target.textContent = chosen[0]?.path ?? listing.path;
    else target.textContent = chosen.map((entry) => entry.name).join(', ');
    target.title = target.textContent;
    // Only choosing files needs a choice: a folder dialog falls back to the listed folder, and
    // saving goes by the name field.
    accept.disabled = purpose === 'files' && chosen.length === 0 && !isTyped();
  }

  // Lists another folder and tells whether that worked. On a problem the old listing stays, with
  // the message shown. `select` is the path of an entry to make active.
  async function go(to: string, select?: string): Promise<boolean> {
    const found = (await ask('list', to)) as Listing | { problem: string };
    if ('problem' in found) {
      showProblem(found.problem);
      return false;
    }
    showProblem();
    listing = found;
    filter.value = '';
    // Must come after `listing` and before `entries.show`, which ends in `showTarget`: while path
    // and listing differ, the path counts as typed.
    path.value = found.path;
    up.disabled = found.parent === undefined;
    entries.show(found.entries, '', select);
    places.markCurrent(found.path);
    return true;
  }

  async function goToTyped({ folder, select }: TypedPlace) {
    // Keeps what follows the last separator: '/a/b.txt' gives 'b.txt'.
    if (purpose === 'save' && select !== undefined) name.value = select.slice(select.search(/[^\\/]*$/));
    return go(folder, select);
  }

  // Passes the path it leaves, so that this folder is the active row in its parent.
  function goUp() {
    const { parent, path: left } = listing;
    if (parent !== undefined) run(go(parent, left));
  }

  // A folder is entered, and a file is the answer when files are chosen. When saving it only gives
  // its name, and in a folder dialog nothing happens.
  function openEntry(entry: FolderEntry) {
    if (entry.isFolder) run(go(entry.path).then(() => entries.list.focus()));
    else if (purpose === 'files') run(choose());
    else if (purpose === 'save') {
      name.value = entry.name;
      name.focus();
    }
  }

  // Sends the choice. `replace` is true only after the user agreed to overwrite.
  async function choose(replace = false) {
    let chosen = entries.chosen().map((entry) => entry.path);
    if (isTyped()) {
      const place = await findTyped();
      if (!place) return;
      // Where folders can't be chosen beside files, a typed folder is no answer: it is opened
      // below and the dialog stays.
      const isAnswer = purpose === 'folder' || (purpose === 'files' && (settings.folders || place.select));
      // When saving, a typed place is opened first, so that `listing.path` and the name field hold
      // it when the input is built.
      if (isAnswer) chosen = [place.select ?? place.folder];
      else if (!(await goToTyped(place)) || purpose === 'files') return;
    }
    const input =
      purpose === 'save'
        ? { folder: listing.path, name: name.value, replace }
        : chosen.length > 0
          ? chosen
          : [listing.path];
    const refusal = (await ask('choose', input)) as Refusal | undefined;
    // JSON has no undefined, so this has to accept null as well.
    if (!refusal) return;
    if ('problem' in refusal) showProblem(refusal.problem);
    else askToReplace(dialog, texts, refusal.replace, () => choose(true));
  }

  filter.addEventListener('input', () => {
    const text = filter.value;
    // Matches the beginnings '/', '~/', '~\', 'c:\', 'c:/' and '\\'. A lone '~' or 'c:' is still a
    // filter.
    const isPath = /^(\/|~[\\/]|[a-z]:[\\/]|\\\\)/i.test(text);
    if (isPath) {
      // No name is like this. Left here it would match nothing, and the folder that is listed would be opened.
      filter.value = '';
      path.value = text;
      path.focus();
      // Setting a value fires no event, and the path field looks for completions on 'input'.
      path.dispatchEvent(new Event('input'));
    }
    entries.show(listing.entries, filter.value);
  });
  filter.addEventListener('keydown', (event) => {
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      entries.move(event.key === 'ArrowDown' ? 1 : -1, event.shiftKey);
    } else if (event.key === 'Enter') entries.openChosen();
    else if (event.key === 'Escape' && filter.value) {
      // The first Escape only empties the filter. If it reached the window, it would cancel the
      // dialog.
      event.stopPropagation();
      filter.value = '';
      entries.show(listing.entries, '');
    }
  });
  name.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') run(choose());
  });
  addEventListener('keydown', (event) => {
    // An empty list means cancelled. Fields and questions that use Escape themselves stop it
    // before it gets here.
    if (event.key === 'Escape') run(ask('answer', []));
    if ((event.ctrlKey || event.metaKey) && event.key === 'l') path.select();
  });

  await go(settings.folder);
  name.value = settings.name;
  if (purpose !== 'save') return entries.list.focus();
  name.focus();
  // The ending stays when a new name is typed.
  const ending = settings.name.lastIndexOf('.');
  // 'report.pdf' has its last dot at 6, so 'report' is selected. '.profile' (0) and 'notes' (-1)
  // are selected whole.
  name.setSelectionRange(0, ending > 0 ? ending : settings.name.length);
}
