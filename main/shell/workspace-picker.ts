/*
 * Lets the user choose a folder in a native dialog and adds it as a workspace on behalf of one
 * window. That window is settled first and then serves as the dialog's parent, the scope of the
 * request and the receiver of the news. Only a chosen path leads to a window-scoped request; a
 * cancelled dialog just answers with the current state.
 */
import { inLanguage } from '../store/in-language.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import { withNativeDialog } from '../services/native-dialogs.ts';
import type { Desktop } from './desktop.ts';
import { runWindowScopedForWindow } from './request-runner.ts';
import { canPublishToWindow, viewForWebContents } from './window-views.ts';
import { setActiveView } from '../store/selection.ts';
import { addWorkspace } from '../threads/workspaces.ts';
import { getStateForView } from '../store/state-for-view.ts';

/** The window over which a dialog is shown. */
export function resolveDialogWindow(desktop: Desktop, window: ShellWindow | undefined): ShellWindow | undefined {
  // A closed or crashed window gives way to the main one. If neither can be reached the result is
  // undefined, and the dialog gets no parent.
  return [window, desktop.mainWindow].find((candidate) => candidate && canPublishToWindow(candidate));
}

/**
 * Checks the window again, as it may have closed while the dialog was open; then the store's own
 * state is the answer.
 */
export async function stateForWindow(desktop: Desktop, window: ShellWindow | undefined): Promise<DesktopAppState> {
  return window && canPublishToWindow(window)
    ? getStateForView(desktop.store, viewForWebContents(desktop, window.page.id))
    : desktop.store.getState();
}

function pickWorkspacePathViaDialog(desktop: Desktop, window: ShellWindow | undefined): Promise<string | undefined> {
  const parent = resolveDialogWindow(desktop, window);
  const title = inLanguage(desktop.store, '打开案件文件夹', 'Open a project folder');
  return withNativeDialog(() => desktop.shell.chooseFolder({ title, parent }));
}

/** The dialog stays outside the queue: while the user looks for a folder, the other windows go on working. */
export async function pickWorkspaceViaDialog(
  desktop: Desktop,
  window: ShellWindow | undefined,
): Promise<DesktopAppState> {
  const dialogWindow = resolveDialogWindow(desktop, window);
  const path = await pickWorkspacePathViaDialog(desktop, dialogWindow);
  if (!path) return stateForWindow(desktop, dialogWindow);
  return runWindowScopedForWindow(desktop, dialogWindow, () => addPickedWorkspace(desktop, dialogWindow, path));
}

async function addPickedWorkspace(
  desktop: Desktop,
  window: ShellWindow | undefined,
  path: string,
): Promise<DesktopAppState> {
  const added = await addWorkspace(desktop.store, path);
  // Without a selected workspace there is nothing to announce, so neither the view changes nor a
  // message goes out.
  if (!added.selectedWorkspaceId) return added;
  const state = added.activeView === 'new-thread' ? added : await setActiveView(desktop.store, 'new-thread');
  // Sent after the switch to 'new-thread', so the page hears of the workspace once the store
  // already shows that view.
  if (window) desktop.pages.send(window, 'onWorkspacePicked', state.selectedWorkspaceId);
  return state;
}
