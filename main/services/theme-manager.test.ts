/*
 * Drives ThemeManager with a fake shell and records what windows and the repaint callback are
 * told.
 */
import { createFakeShell } from '@corvelane/desktop-shell';
import { expect, test, vi } from 'vitest';
import { ThemeManager } from './theme-manager.ts';

test('the chosen mode decides, else the system, and every open window hears of it', async () => {
  const shell = createFakeShell();
  const options = { title: '', width: 1, height: 1, minWidth: 1, minHeight: 1, backgroundColor: '' };
  const [open, closed] = [await shell.createWindow(options), await shell.createWindow(options)];
  const told = vi.fn();
  const repaint = vi.fn();
  const manager = new ThemeManager(shell, told, repaint);
  // One window is tracked twice and must still be told once per change; the destroyed one must not
  // be told at all.
  for (const window of [open, open, closed]) manager.trackWindow(window);
  closed.destroy();

  shell.setSystemDark(true);
  expect(told.mock.calls).toEqual([[open, 'dark']]);
  manager.setMode('light');
  // The system's change is still broadcast, but it resolves to the chosen 'light'.
  shell.setSystemDark(true);
  expect(told.mock.calls.slice(1)).toEqual([
    [open, 'light'],
    [open, 'light'],
  ]);
  expect([manager.getMode(), manager.getResolvedTheme(), shell.colorScheme]).toEqual(['light', 'light', 'light']);
  manager.setMode('system');
  expect(repaint).toHaveBeenLastCalledWith('dark');
});
