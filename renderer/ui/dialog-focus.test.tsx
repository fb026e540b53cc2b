/*
 * Runs the focus helpers against dialogs drawn in a browser page and reads the result from the id
 * of the focused element. The small `Dialog` here passes its Tab presses to `trapDialogFocus`;
 * bringing the focus back is called by hand.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { getFocusableElements, restoreTopmostDialogFocus, trapDialogFocus } from './dialog-focus.tsx';

function Dialog({ id, children }: { id: string; children?: React.ReactNode }) {
  return (
    <div
      id={id}
      aria-modal="true"
      tabIndex={-1}
      onKeyDown={(event) => event.key === 'Tab' && trapDialogFocus(event, event.currentTarget)}
    >
      {children}
    </div>
  );
}
const dialog = (id: string) => document.getElementById(id)!;
const focused = () => document.activeElement?.id;

test('Tab stays in the dialog, whose ends are what can be focused', async () => {
  show(
    <>
      <button id="outside">Outside</button>
      <Dialog id="dialog">
        <a id="link" href="#x">
          Link
        </a>
        <input id="first" />
        <select id="list" />
        <div id="custom" tabIndex={0} />
        <button id="last">Last</button>
        <button disabled>Disabled</button>
        <button tabIndex={-1}>Reached by the arrow keys</button>
        <button tabIndex={-1} aria-hidden="true">
          Hidden
        </button>
      </Dialog>
    </>,
  );
  // The ids come in document order, so the first and last of them are the two ends that Tab joins.
  expect(getFocusableElements(dialog('dialog')).map(({ id }) => id)).toEqual(['first', 'custom', 'last']);
  dialog('last').focus();
  await userEvent.keyboard('{Tab}');
  expect(focused()).toBe('first');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('last');
  // Nothing in this `Dialog` notices the focus leaving, so it stays outside until the next call
  // moves it.
  dialog('outside').focus();
  expect(restoreTopmostDialogFocus()).toBe(true);
  expect(focused()).toBe('first');
});

test('the last dialog is the topmost; one without controls takes the focus itself', async () => {
  // Holds only while the page has no `aria-modal="true"`, so the dialog of the test before must be
  // gone.
  expect(restoreTopmostDialogFocus()).toBe(false);
  show(
    <>
      <Dialog id="lower">
        <button>Lower</button>
      </Dialog>
      <Dialog id="upper" />
    </>,
  );
  restoreTopmostDialogFocus();
  expect(focused()).toBe('upper');
  // Without controls there is no end to jump to: the key's default is prevented and the focus
  // stays.
  await userEvent.keyboard('{Tab}');
  expect(focused()).toBe('upper');
});
