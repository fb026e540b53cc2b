/*
 * Checks two things the dialog does about the keyboard: it holds the focus while a button is
 * disabled, and it swallows keys typed just as it opens unasked. The first test settles a promise
 * by hand, the second sets the clock and the time of each key.
 */
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { Dialog } from './dialog.tsx';

function Asking({ answered }: { answered: Promise<void> }) {
  const [pending, setPending] = useState(false);
  const ask = async () => {
    setPending(true);
    await answered;
    setPending(false);
  };
  return (
    <Dialog title="Server" actions={<button>Cancel</button>}>
      <input aria-label="Address" />
      <button id="ask" disabled={pending} onClick={ask}>
        Ask
      </button>
    </Dialog>
  );
}

test('a button that waits for an answer has the focus again when it came', async () => {
  let answer = () => {};
  show(<Asking answered={new Promise((resolve) => (answer = resolve))} />);
  const focused = () => document.activeElement?.id || document.activeElement?.getAttribute('role');
  // The focus begins in the input; Tab moves it to the button and the space presses that.
  await userEvent.keyboard('{Tab} ');
  // The dialog has no id, so its role is what `focused` gives.
  await expect.poll(focused).toBe('dialog');
  answer();
  await expect.poll(focused).toBe('ask');
});

test('whoever is typing when a dialog opens by itself answers it only after a pause', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  onTestFinished(() => clock.mockRestore());
  show(<Dialog title="Delete it?" isUnasked actions={<button>Yes</button>} />);
  const press = (time: number) => {
    const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
    // An event's own `timeStamp` is read-only, so a property on the object covers it.
    Object.defineProperty(event, 'timeStamp', { value: 1000 + time });
    return document.activeElement!.dispatchEvent(event);
  };
  await expect.poll(() => document.activeElement?.textContent).toBe('Yes');
  // Each swallowed key restarts the pause: 700 comes 600 ms after 100, and 1300 another 600. At
  // 2100, 800 ms have passed, which ends the waiting, so 2200 passes too.
  expect([press(100), press(700), press(1300), press(2100), press(2200)]).toEqual([false, false, false, true, true]);
});
