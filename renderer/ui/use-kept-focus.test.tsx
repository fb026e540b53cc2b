/*
 * Mounts a small page with the focus hook and drives it by keys, then by mouse. Its buttons lose
 * the focus in different ways: by removal, while briefly off, behind a modal dialog, or for good.
 * Each keyboard step starts where the one before left the focus, so their order matters.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { useKeptFocus } from './use-kept-focus.ts';

function Papers() {
  useKeptFocus();
  const [papers, setPapers] = useState(['Lease', 'Notice', 'Claim']);
  const [isSaving, setSaving] = useState(false);
  const [isLast, setLast] = useState(false);
  const save = () => {
    setSaving(true);
    setTimeout(() => setSaving(false), 300);
  };
  const print = () => {
    setSaving(true);
    const dialog = document.createElement('dialog');
    dialog.innerHTML = '<input>';
    // Placed directly under the root element, since the hook takes only such dialogs for those of
    // the system.
    document.documentElement.append(dialog);
    dialog.showModal();
    setTimeout(() => {
      dialog.close();
      dialog.remove();
      setTimeout(() => setSaving(false), 300);
    }, 1000);
  };
  return (
    <>
      <button type="button">Before</button>
      <ul>
        {papers.map((paper) => (
          <li key={paper}>
            <button type="button" onClick={() => setPapers(papers.filter((other) => other !== paper))}>
              Delete {paper}
            </button>
          </li>
        ))}
      </ul>
      <button type="button" disabled={isSaving} onClick={save}>
        Save
      </button>
      <button type="button" disabled={isSaving} onClick={print}>
        Print
      </button>
      <button type="button" disabled={isLast} onClick={() => setLast(true)}>
        Next page
      </button>
    </>
  );
}

test('who works by keyboard keeps a place when a control goes away or is busy, and who works by mouse is left alone', async () => {
  show(<Papers />);
  const button = (name: string) => page.getByRole('button', { name });
  // The third Tab reaches Delete Notice, so Claim is next; deleting Claim leads back to Lease, in
  // the same list, rather than on to Save.
  const steps = [
    ['{Tab}{Tab}{Tab}{Enter}', 'Delete Claim'],
    ['{Enter}', 'Delete Lease'],
    ['{Tab}{Enter}', 'Save'],
    ['{Shift>}{Tab}{/Shift}{Enter}', 'Save'],
    ['{Tab}{Enter}', 'Print'],
    ['{Tab}{Enter}', 'Print'],
  ] as const;
  for (const [keys, focused] of steps) {
    await userEvent.keyboard(keys);
    await expect.element(button(focused), { message: keys }).toHaveFocus();
  }

  show(<Papers />);
  await button('Delete Notice').click();
  // Longer than the hook's 400 ms of grace, after which a moved focus would show.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(document.activeElement).toBe(document.body);
});
