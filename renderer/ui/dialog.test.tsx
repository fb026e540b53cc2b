import { useState } from 'react';
import { expect, test } from 'vitest';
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
  await userEvent.keyboard('{Tab} ');
  await expect.poll(focused).toBe('dialog');
  answer();
  await expect.poll(focused).toBe('ask');
});
