import { run } from './ask.ts';
import { showFileDialog } from './file.ts';
import { showMessage } from './message.ts';
import type { DialogPage } from './settings.ts';
import { showTextDialog } from './text.ts';

/** Given by the text around this script. */
declare const dialogPage: DialogPage;

/** Dresses the dialog like the page it lies over. */
function dress() {
  const root = document.documentElement;
  if (window.parent === window) {
    root.classList.add('is-own-window');
    root.classList.toggle('dark', matchMedia('(prefers-color-scheme: dark)').matches);
  } else {
    const outer = window.parent.document.documentElement;
    root.className = outer.className;
    root.style.cssText = outer.style.cssText;
  }
}

/** Keys that an input method takes choose and give up characters: they neither answer nor close the dialog. */
function leaveKeysToInputMethod(event: KeyboardEvent) {
  if (event.isComposing || event.keyCode === 229) event.stopImmediatePropagation();
}

async function build() {
  if (dialogPage.kind === 'message') showMessage(dialogPage.settings);
  else if (dialogPage.kind === 'text') showTextDialog(dialogPage.settings);
  else await showFileDialog(dialogPage.settings);
  // Test programs wait for this.
  document.body.dataset['corvelaneReady'] = '1';
}

dress();
addEventListener('keydown', leaveKeysToInputMethod, { capture: true });
run(build());
