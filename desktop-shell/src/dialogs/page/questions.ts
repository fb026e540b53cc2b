/*
 * Questions laid over the file dialog. `askOver` holds what they share: it makes the dialog
 * beneath inert, keeps key presses from it, and gives the focus back on closing. Each question
 * builds its own content and gets `close` for its buttons. Only the one for a new folder talks to
 * the program itself; replacing is left to the callback.
 */
import type { DialogTexts } from '../texts.ts';
import { ask, run } from './ask.ts';
import { element } from './elements.ts';

/** A question of its own over the dialog, which stays as it was when the answer is no. */
function askOver(dialog: HTMLElement, build: (close: () => void) => HTMLElement) {
  // Read before the dialog becomes inert, which takes the focus from it.
  const before = document.activeElement;
  const close = () => {
    over.remove();
    // Has to come before the focus, as nothing inside an inert element can take it.
    dialog.inert = false;
    if (before instanceof HTMLElement) before.focus();
  };
  const over = element('div', { class: 'scrim' }, build(close));
  over.addEventListener('keydown', (event) => {
    // The file dialog listens on the window, where Escape would cancel the whole dialog.
    event.stopPropagation();
    if (event.key === 'Escape') close();
  });
  dialog.inert = true;
  document.body.append(over);
  // The first match in the content: the name for a new folder, and Cancel when replacing, so a
  // hasty Enter overwrites nothing.
  over.querySelector<HTMLElement>('input, button')?.focus();
}

export function askToReplace(dialog: HTMLElement, texts: DialogTexts, name: string, replace: () => Promise<void>) {
  askOver(dialog, (close) =>
    element(
      'section',
      { class: 'dialog', role: 'alertdialog', 'aria-modal': 'true', 'aria-labelledby': 'replace' },
      element('h2', { class: 'dialog-title dialog-text', id: 'replace' }, texts.replaceTitle.replace('{name}', name)),
      element('p', {}, texts.replaceDetail),
      element(
        'footer',
        { class: 'dialog-actions' },
        element('button', { type: 'button', class: 'button', onclick: close }, texts.cancel),
        element('button', { type: 'button', class: 'button is-danger', onclick: () => run(replace()) }, texts.replace),
      ),
    ),
  );
}

/** Makes a folder in the given one and shows it. */
export function askFolderName(
  dialog: HTMLElement,
  texts: DialogTexts,
  folder: string,
  show: (path: string) => Promise<unknown>,
) {
  askOver(dialog, (close) => {
    const input = element('input', { class: 'field', 'aria-labelledby': 'new-folder', autocomplete: 'off' });
    const trouble = element('p', { class: 'error-text', role: 'alert', hidden: true });
    // On a problem the question stays open with the typed name, to be corrected and sent again.
    const create = async () => {
      const made = (await ask('createFolder', { folder, name: input.value })) as { path: string } | { problem: string };
      if ('problem' in made) {
        trouble.textContent = made.problem;
        trouble.hidden = false;
        return;
      }
      // Closes first, so the dialog is usable again when the new folder is shown in it.
      close();
      await show(made.path);
    };
    const submit = (event: Event) => {
      // Without this the browser would submit the form itself and load the page anew.
      event.preventDefault();
      run(create());
    };
    // Enter in the field and the Create button, which submits by default, both arrive at `submit`.
    return element(
      'form',
      { class: 'dialog', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': 'new-folder', onsubmit: submit },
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
