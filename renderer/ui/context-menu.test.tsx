/*
 * Checks where the context menu stands, how keys move through it, and what becomes of actions that
 * fail or end late. `Owner` plays the part of a component that opens the menu and takes it away on
 * `onClose`; `open` draws it in a window of fixed size and waits until the menu is visible. The
 * last test draws `ContextMenu` directly, because it has to change the anchor while an action is
 * still running.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { ContextMenu, MenuItem, MenuSubmenu, type MenuAnchor } from './context-menu.tsx';

const row = (name: string) => page.getByRole('menuitem', { name, exact: true });
/**
 * The text includes the arrow of a submenu's row, as in `More›`. The arrow is `aria-hidden`, so
 * `row` finds the same row as `More`.
 */
const focused = () => document.activeElement?.textContent;

/**
 * React passes key events from the menu's portal on to this owner, so a key that the menu fails to
 * stop is recorded here.
 */
const keysOfOwner = vi.fn();

/** A button that opens a menu at the given place. */
function Owner({ at, children }: { at: MenuAnchor; children: React.ReactNode }) {
  const [anchor, setAnchor] = useState<MenuAnchor>();
  return (
    <div onKeyDown={keysOfOwner}>
      <button onClick={() => setAnchor({ ...at })}>Open</button>
      {anchor && (
        <ContextMenu anchor={anchor} label="Menu" onClose={() => setAnchor(undefined)}>
          {children}
        </ContextMenu>
      )}
    </div>
  );
}

/**
 * The size matters to the numbers below: with a margin of 8, a panel may reach 792 across and 592
 * down.
 */
const open = async (children: React.ReactNode, at = { x: 200, y: 200 }) => {
  await page.viewport(800, 600);
  show(<Owner at={at}>{children}</Owner>);
  await page.getByText('Open').click();
  await expect.element(page.getByRole('menu', { name: 'Menu' })).toBeVisible();
};

test('menus stay in the window, and submenus turn to the other side', async () => {
  await open(
    <>
      <MenuItem onSelect={() => undefined}>First</MenuItem>
      <MenuSubmenu label="More">
        <MenuItem onSelect={() => undefined}>Inner</MenuItem>
      </MenuSubmenu>
    </>,
    { x: 795, y: 595 },
  );
  const root = page.getByRole('menu', { name: 'Menu' }).element().getBoundingClientRect();
  expect([root.right, root.bottom]).toEqual([792, 592]);
  await row('More').hover();
  const inner = page.getByRole('menu', { name: 'More' });
  await expect.element(inner).toBeVisible();
  // To the right, the submenu would pass 792, so it goes to the left of its row with a gap of 4.
  expect(inner.element().getBoundingClientRect().right).toBe(row('More').element().getBoundingClientRect().left - 4);
});

test('the keyboard goes through rows and submenus, and back to where it was', async () => {
  await open(
    <>
      <MenuItem onSelect={() => undefined}>First</MenuItem>
      <MenuItem onSelect={() => undefined} disabled>
        Never
      </MenuItem>
      <MenuSubmenu label="More">
        <MenuSubmenu label="Deeper">
          <MenuItem onSelect={() => undefined}>Deepest</MenuItem>
        </MenuSubmenu>
      </MenuSubmenu>
    </>,
  );
  expect(focused()).toBe('First');
  // The disabled row `Never` is skipped, since only enabled rows count.
  await userEvent.keyboard('{ArrowDown}');
  expect(focused()).toBe('More›');
  // The first key opens `More` and focuses `Deeper`; the second opens that one and focuses
  // `Deepest`.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  expect(focused()).toBe('Deepest');
  await userEvent.keyboard('{ArrowLeft}');
  expect(focused()).toBe('Deeper›');
  // ArrowLeft closed only the innermost level: the root and `More` are still open.
  expect(page.getByRole('menu').elements()).toHaveLength(2);
  const escapes = vi.fn();
  // The menu takes Escape on the window in the capture phase, before it can come down to the body.
  // One press closes all levels.
  document.body.addEventListener('keydown', escapes, { once: true });
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('menu').elements()).toHaveLength(0);
  expect(focused()).toBe('Open');
  expect(escapes).not.toHaveBeenCalled();
});

test('a failed action says so in the menu and can be tried again; a finished one closes it', async () => {
  // Fails at the first call and succeeds from the second on.
  const save = vi.fn().mockRejectedValueOnce(new Error('The disk is full')).mockResolvedValue(undefined);
  await open(<MenuItem onSelect={save}>Save</MenuItem>);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full');
  expect(keysOfOwner).not.toHaveBeenCalled();
  await row('Save').click();
  await expect.poll(() => page.getByRole('menu').elements()).toHaveLength(0);
  expect(save).toHaveBeenCalledTimes(2);
});

test('what ends late does not touch the menu that was opened since', async () => {
  let finish = () => {};
  const slow = () => new Promise<void>((resolve) => (finish = resolve));
  const close = vi.fn();
  const menu = (anchor: MenuAnchor) => (
    <ContextMenu anchor={anchor} label="Menu" onClose={close}>
      <MenuItem onSelect={slow}>Slow</MenuItem>
    </ContextMenu>
  );
  const draw = show(menu({ x: 10, y: 10 }));
  await row('Slow').click();
  // The new anchor object marks another opening. The running action still holds the scope of the
  // old anchor, so its end must not call `close`.
  draw(menu({ x: 50, y: 50 }));
  finish();
  await expect.element(row('Slow')).toBeEnabled();
  expect(close).not.toHaveBeenCalled();
  // A press outside still closes the menu, and the count of one shows that the late action added
  // no call.
  await userEvent.click(document.body, { position: { x: 700, y: 500 } });
  expect(close).toHaveBeenCalledOnce();
});
