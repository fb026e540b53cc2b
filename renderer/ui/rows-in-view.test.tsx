/*
 * Drives a list of 3000 rows in a real browser by keyboard and scrolling, and checks that focus
 * moves by row number although few rows exist in the page at once.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { WindowedRows } from './windowed-rows.tsx';

test('of thousands of rows only those in view are drawn, and the keyboard keeps its place among all of them', async () => {
  // Counts every call for a row, repeats included, so that needless drawing shows up too.
  const drawn: number[] = [];
  show(
    <div style={{ display: 'flex', height: 300 }}>
      <WindowedRows rowSelector="button" count={3000}>
        {(index) => {
          drawn.push(index);
          return (
            <button key={index} type="button" style={{ display: 'block', height: 28 }}>
              Row {index}
            </button>
          );
        }}
      </WindowedRows>
    </div>,
  );
  const row = (index: number) => page.getByRole('button', { name: `Row ${index}`, exact: true });
  const list = document.querySelector('.windowed')!;
  await expect.element(row(0)).toBeVisible();
  await userEvent.keyboard('{Tab}{ArrowDown}{ArrowDown}');
  await expect.element(row(2)).toHaveFocus();

  // Whoever looks elsewhere with the wheel goes on where the keyboard is.
  list.scrollTo(0, 1500 * 28);
  await expect.element(row(1500)).toBeInViewport();
  // Row 2 is far out of view by now, but must stay in the page to keep the focus.
  await expect.element(row(2)).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(row(3)).toHaveFocus();
  await expect.element(row(3)).toBeInViewport();

  await userEvent.keyboard('{End}');
  await expect.element(row(2999)).toHaveFocus();
  await userEvent.keyboard('{ArrowUp}{Home}');
  await expect.element(row(0)).toHaveFocus();
  // About 11 rows of 28 pixels fit into 300; the rest of the allowance is for margins.
  expect(list.querySelectorAll('button').length).toBeLessThan(50);
  expect(drawn.length).toBeLessThan(1000);
});
