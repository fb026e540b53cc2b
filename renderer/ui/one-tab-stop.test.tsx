/*
 * Tries `useOneTabStop` in a real browser on two kinds of list: rows that hold several buttons,
 * and rows that are buttons themselves. The first test sends keys in one unbroken sequence, so
 * each step starts from the focus and the rows the last one left. The second changes a list while
 * it is hidden and watches `tabIndex`.
 */
import { useRef, useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { useOneTabStop } from './one-tab-stop.ts';

function Threads() {
  const list = useRef<HTMLDivElement>(null);
  const [titles, setTitles] = useState(['Notice', 'Lease', 'Claim']);
  useOneTabStop(list, '.row');
  return (
    <>
      <div ref={list}>
        {titles.map((title) => (
          <div key={title} className="row">
            <button type="button" aria-current={title === 'Lease' ? 'page' : undefined}>
              {title}
            </button>
            <button type="button" onClick={() => setTitles(titles.filter((other) => other !== title))}>
              Archive {title}
            </button>
          </div>
        ))}
      </div>
      <button type="button">After</button>
    </>
  );
}

test('a list is one stop for Tab, and the keyboard never loses its place in it', async () => {
  show(<Threads />);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // Lease comes first because it is the current row, and a second ArrowDown on the last row stays
  // there. Archiving Notice, at place 0, hands the focus to Lease, which moves up into that place.
  // Archiving Claim leaves nothing after it, so the focus goes back to the row before.
  const steps = [
    ['{Tab}', 'Lease'],
    ['{ArrowDown}', 'Claim'],
    ['{ArrowDown}', 'Claim'],
    ['{Home}', 'Notice'],
    ['{Tab}', 'Archive Notice'],
    ['{Enter}', 'Lease'],
    ['{End}{Tab}{Enter}', 'Lease'],
    ['{Tab}{Tab}', 'After'],
  ] as const;
  // The keys serve as the message, so a failure tells at which step it happened.
  for (const [keys, focused] of steps) {
    await userEvent.keyboard(keys);
    await expect.element(button(focused), { message: keys }).toHaveFocus();
  }
});

function Files({ titles }: { titles: readonly string[] }) {
  const list = useRef<HTMLDivElement>(null);
  useOneTabStop(list, '.row');
  return (
    <div ref={list}>
      {titles.map((title) => (
        <button key={title} type="button" className="row">
          {title}
        </button>
      ))}
    </div>
  );
}

test('a list that changed while its pane was hidden is a stop again when it is shown', async () => {
  const pane = (isHidden: boolean, ...titles: string[]) => (
    <div hidden={isHidden}>
      <Files titles={titles} />
    </div>
  );
  const redraw = show(pane(false, 'Lease'));
  redraw(pane(true, 'Claim', 'Notice'));
  const claim = document.querySelector<HTMLElement>('.row')!;
  // No row is visible in a hidden pane, so none becomes the stop and the new buttons are all taken
  // out of the Tab order.
  await expect.poll(() => claim.tabIndex).toBe(-1);
  redraw(pane(false, 'Claim', 'Notice'));
  // Showing the pane changes nothing inside the list. It is the list's new size that makes the
  // hook look again.
  await expect.poll(() => claim.tabIndex).toBe(0);
});
