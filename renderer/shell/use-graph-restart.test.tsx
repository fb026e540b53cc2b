/*
 * Stores the project under 'graph-restart' before the app is shown, because the app takes it up
 * once at its start, then expects the new-thread view with that project chosen.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { show, showPage } from '../testing/show.tsx';
import { App } from './app.tsx';

test('after the restart that the case graph needs, the window that asked for it shows its new conversation', async () => {
  const bridges = await showPage();
  await bridges.corvelaneApp.changeHalfWritten('graph-restart', { newThreadProject: 'pellworth' }, 0);
  show(<App />);
  await vi.waitFor(() => expect(bridges.getState().activeView).toBe('new-thread'));
  await expect.element(page.getByRole('combobox', { name: 'Project folder' }).last()).toHaveValue('pellworth');
});
