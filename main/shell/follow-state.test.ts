/*
 * Follows a chosen theme through three cases: while its saving waits in the queue, when saving
 * fails, and when the configuration changes by itself.
 */
import { expect, test } from 'vitest';
import { followState } from './follow-state.ts';
import { openDesktop } from './testing/open-desktop.ts';
import { reloadConfiguration } from '../store/configuration.ts';

test('a theme shows as soon as it is chosen, and gives way only when it can’t be saved', async () => {
  const { desktop, driver, open } = await openDesktop();
  const { store, themeManager } = desktop;
  followState(desktop);
  const { app } = await open();
  let release = () => undefined as void;
  // Holds up the queue, so the choice stays unsaved until release is called.
  desktop.windowScopedActionQueue = new Promise<void>((resolve) => (release = resolve));
  const chosen = app.setThemeMode('dark');
  await app.getThemeMode();
  // A thread that streams publishes states all the time.
  store.emit();
  expect(await app.getThemeMode()).toBe('dark');
  release();
  expect((await chosen).themeMode).toBe('dark');

  driver.configStore.patch = () => {
    throw new Error('The disk is full.');
  };
  // The failed save doesn't reject: the answer carries the error, and the theme falls back from
  // light to dark, the last one saved.
  expect((await app.setThemeMode('light')).lastError).toBe('The disk is full.');
  expect(themeManager.getMode()).toBe('dark');

  // Light now comes from the configuration itself, so this time it has to take effect.
  driver.configStore.userValues = { appearance: { mode: 'light' } };
  await reloadConfiguration(store);
  expect(themeManager.getMode()).toBe('light');
});
