/*
 * Takes a provider's login to the user: an address goes to `openExternalAddress`, while notes and
 * questions become dialogs. The callbacks keep the window where the sign-in began, but the parent
 * of a dialog is resolved from it only when there is something to show; it is then brought
 * forward, and the login waits for the user. Without a parent the callback rejects.
 */
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { LoginCallbacks } from '../../runtime-driver/src/types.ts';
import type { Desktop } from './desktop.ts';
import { openExternalAddress } from './external-addresses.ts';
import { presentWindowForUser } from './windows.ts';
import { resolveDialogWindow } from './workspace-picker.ts';

/** What a provider's sign-in asks of the user, in the window where the sign-in began. */
export function createRuntimeLoginCallbacks(desktop: Desktop, window: ShellWindow): LoginCallbacks {
  return {
    async onAuth({ url, instructions }) {
      await openExternalAddress(desktop.shell, url);
      const message = instructions?.trim();
      if (message) await showLoginInstructions(desktop, window, message);
    },
    onPrompt: ({ message, placeholder, allowEmpty }) =>
      promptForText(desktop, window, message, placeholder, allowEmpty),
  };
}

async function showLoginInstructions(
  desktop: Desktop,
  window: ShellWindow | undefined,
  message: string,
): Promise<void> {
  const parent = resolveDialogWindow(desktop, window);
  if (!parent) throw new Error('Main window is not available for login instructions.');
  presentWindowForUser(parent);
  await desktop.shell.showMessage({ parent, message });
}

export async function promptForText(
  desktop: Desktop,
  window: ShellWindow | undefined,
  message: string,
  placeholder = '',
  allowEmpty = false,
): Promise<string> {
  const parent = resolveDialogWindow(desktop, window);
  if (!parent) throw new Error('Main window is not available for login.');
  presentWindowForUser(parent);
  const answer = (await desktop.shell.askText({ parent, message, placeholder }))?.trim();
  // An answer of `undefined` fails whatever `allowEmpty` says; that flag lets through only a text
  // with nothing left after trimming.
  if (answer === undefined || (answer === '' && !allowEmpty)) throw new Error('Login cancelled.');
  return answer;
}
