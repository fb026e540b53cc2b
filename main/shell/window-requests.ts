/*
 * Carries out what pages ask of the main process, each action receiving the desktop and the asking
 * window ahead of its arguments. The main difference between them is where they run. Many changes
 * to the state take their turn in the window-scoped queue, while slow parts, such as a question to
 * the user or a model's summary, run before it and queue only the change that follows. Answers
 * that hold a state are meant for the asking window's view, not for whichever selection the store
 * has at the time.
 */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { inLanguage } from '../store/in-language.ts';
import { isThemeMode, type PreferenceChanges } from '../../common/preferences.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { ChosenFile } from '../../common/composer.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import { withNativeDialog } from '../services/native-dialogs.ts';
import { listCustomProviders, probeCustomProviderModels } from '../store/custom-providers.ts';
import { getConfiguration } from '../store/configuration.ts';
import { setPreferences } from '../store/preferences.ts';
import { addComposerAttachments, updateComposerDraft } from '../threads/composer-drafts.ts';
import { keepImage } from '../store/kept-pictures.ts';
import { saveUiState } from '../store/persistence.ts';
import { loginProvider } from '../store/providers.ts';
import { installApplicationMenu } from './application-menu.ts';
import { validateComposerAttachmentPayload } from './composer-attachments.ts';
import type { Desktop } from './desktop.ts';
import { openExternalAddress } from './external-addresses.ts';
import { moveConversationWithWindows, removeWorktreeWithWindows } from './move-with-windows.ts';
import { createRuntimeLoginCallbacks } from './provider-sign-in-prompts.ts';
import {
  runImmediateStateResultForWindow,
  runUnscopedStateResultForWindow,
  runWindowScopedForWindow,
  runWindowScopedStateResult,
} from './request-runner.ts';
import { threadMeant, viewForWebContents } from './window-views.ts';
import { pickWorkspaceViaDialog, resolveDialogWindow, stateForWindow } from './workspace-picker.ts';
import { filesLostWithWorktree } from '../threads/worktrees.ts';
import { withError } from '../store/errors.ts';
import { respondToHostUiRequest } from '../threads/answer-extension.ts';
import { applySessionTreeMove, moveInSessionTree } from '../store/session-tree.ts';
import { getSelectedTranscriptForView } from '../store/selected-transcript.ts';
import { getStateForView, projectStateForView } from '../store/state-for-view.ts';
import type { windowRequests } from '../../common/requests/windows.ts';
import type { Actions } from '../../common/requests/request.ts';

const viewOf = (desktop: Desktop, window: ShellWindow) => viewForWebContents(desktop, window.page.id);
const queued = runWindowScopedForWindow;

const MOST_NAMED_FILES = 10;

/** Asked outside the queue: while the user thinks, the other windows go on working. */
async function confirmLoss(desktop: Desktop, parent: ShellWindow, files: readonly string[]): Promise<boolean> {
  const say = (chinese: string, english: string) => inLanguage(desktop.store, chinese, english);
  // For 12 files this is 2: ten are named and a last line counts the other two. For ten or fewer
  // it is zero or negative, and that line is left out.
  const more = files.length - MOST_NAMED_FILES;
  const rest = more > 0 ? [say(`……以及另外 ${more} 项`, `… and ${more} more`)] : [];
  const answer = await desktop.shell.showMessage({
    parent,
    message: say(
      '以下文件仅存于该工作副本中，将随之删除：',
      'These files lie in this copy only and are deleted with it:',
    ),
    detail: [...files.slice(0, MOST_NAMED_FILES), ...rest].join('\n'),
    buttons: [say('全部删除', 'Delete them'), say('保留工作副本', 'Keep the copy')],
  });
  // The first button is the deletion, so any other answer keeps the copy.
  return answer === 0;
}

async function changePreferences(
  desktop: Desktop,
  window: ShellWindow,
  changes: PreferenceChanges,
): Promise<DesktopAppState> {
  // A field that is undefined is not being changed, and the steps below leave its side of the
  // program alone.
  const { themeMode, language } = changes;
  // Every window changes at once, however long the queue is; the store refuses and tells what is no mode.
  if (isThemeMode(themeMode)) desktop.themeManager.setMode(themeMode);
  const state = await queued(desktop, window, () => setPreferences(desktop.store, changes));
  // One that could not be saved gives way to the one before.
  if (themeMode !== undefined) desktop.themeManager.setMode(desktop.store.state.themeMode);
  // Built anew only after the queued saving, when the store has settled which language holds.
  if (language !== undefined) installApplicationMenu(desktop);
  return state;
}

/** All but the session tree: that one travels in a form of its own. */
export const windowActions = {
  getState: (desktop, window) => getStateForView(desktop.store, viewOf(desktop, window)),
  getSelectedTranscript: (desktop, window) => getSelectedTranscriptForView(desktop.store, viewOf(desktop, window)),
  getConfiguration: (desktop, _window, workspaceId) => getConfiguration(desktop.store, workspaceId),
  getThemeMode: (desktop) => desktop.themeManager.getMode(),
  getResolvedTheme: (desktop) => desktop.themeManager.getResolvedTheme(),
  setPreferences: changePreferences,
  // Goes through changePreferences like the language below, so that the theme manager and the menu
  // follow whichever request made the change.
  setThemeMode: (desktop, window, themeMode) => changePreferences(desktop, window, { themeMode }),
  async setEnableTransparency(desktop, window, enabled) {
    const state = await setPreferences(desktop.store, { enableTransparency: enabled });
    // Outside the queue the store may hold another window's selection.
    return projectStateForView(desktop.store, viewOf(desktop, window), state);
  },
  setLanguage: (desktop, window, language) => changePreferences(desktop, window, { language }),

  pickWorkspace: (desktop, window) => pickWorkspaceViaDialog(desktop, window),
  async removeWorktree(desktop, window, input) {
    let lost: readonly string[];
    try {
      lost = await filesLostWithWorktree(desktop.store, input);
    } catch (error) {
      // A look-up that fails becomes an error in the window's state, and the removal isn't
      // attempted.
      return queued(desktop, window, () => withError(desktop.store, error));
    }
    // With nothing to lose, no question is asked. A refusal still answers with the window's
    // present state, so the page gets the same kind of reply either way.
    if (lost.length > 0 && !(await confirmLoss(desktop, window, lost))) return stateForWindow(desktop, window);
    return queued(desktop, window, () => removeWorktreeWithWindows(desktop, input));
  },
  moveConversation: (desktop, window, input) =>
    queued(desktop, window, () => moveConversationWithWindows(desktop, input)),

  async navigateSessionTree(desktop, window, session, targetId, options) {
    // A model may write a summary first: the other requests don't wait for it.
    const result = await moveInSessionTree(desktop.store, session, targetId, options);
    // Only putting the finished result into the state has to wait its turn.
    return runWindowScopedStateResult(desktop, window, () => applySessionTreeMove(desktop.store, session, result));
  },
  respondToHostUiRequest: (desktop, window, workspaceId, sessionId, response) =>
    runImmediateStateResultForWindow(desktop, window, () =>
      respondToHostUiRequest(desktop.store, { workspaceId, sessionId }, response),
    ),

  pickComposerAttachments: (desktop, window) => chooseFiles(desktop, resolveDialogWindow(desktop, window)),
  // The system's clipboard can't be read from here; a page takes images from its own paste event.
  readClipboardImage: () => null,
  // A picture that can't be kept gives the page null and not a failed request; the reason is only
  // logged.
  keepImage: ({ store }, _window, image) =>
    keepImage(store, image).catch((error: unknown) => {
      console.warn(`corvelane: an image could not be attached: ${image.name}:`, error);
      return null;
    }),
  readHalfWritten({ store, readPlaces }, window, place) {
    // add returns the set itself, so one line both creates the window's set and extends it.
    // Reading a place twice leaves one entry.
    readPlaces.set(window, (readPlaces.get(window) ?? new Set()).add(place));
    return store.halfWritten.read(place);
  },
  async changeHalfWritten({ store }, { page }, place, words, seen) {
    const answer = await store.halfWritten.change(place, words, { seen, writer: page.id });
    // The answer doesn't wait for the disk: what other windows make of these words would arrive before it.
    void saveUiState(store).catch((error: unknown) => console.error('corvelane: words could not be saved:', error));
    return answer;
  },
  addComposerAttachments(desktop, window, attachments, session) {
    // flatMap lets the check return nothing for an attachment, so this list may be shorter than
    // the one sent.
    const valid = attachments.flatMap(validateComposerAttachmentPayload);
    // Made when the request arrives but called only when its turn comes, as the window may have
    // changed its thread in between. The draft request below does the same.
    const meant = threadMeant(desktop, window, session);
    return queued(desktop, window, () => addComposerAttachments(desktop.store, meant(), valid));
  },
  updateComposerDraft(desktop, window, draft, madeFrom, session) {
    const meant = threadMeant(desktop, window, session);
    return queued(desktop, window, async () => {
      // projectStateForWindow reads this mark while the saving is published, and so tells the
      // typing window from the others.
      desktop.currentComposerDraftPersistOriginWebContentsId = window.page.id;
      try {
        // The await is needed: with a bare return, the finally block would clear the mark before
        // the saving had finished.
        return await updateComposerDraft(desktop.store, meant(), draft, madeFrom);
      } finally {
        // Cleared after a failure as well, or later savings would be taken for this window's.
        desktop.currentComposerDraftPersistOriginWebContentsId = undefined;
      }
    });
  },

  loginProvider: (desktop, window, workspaceId, providerId) =>
    runUnscopedStateResultForWindow(desktop, window, () =>
      loginProvider(desktop.store, workspaceId, providerId, createRuntimeLoginCallbacks(desktop, window)),
    ),
  listCustomProviders: (desktop) => listCustomProviders(desktop.store),
  probeCustomProviderModels: (desktop, _window, input) => probeCustomProviderModels(desktop.store, input),
  // True means that the page may go ahead. If window 1 has begun something and not ended it,
  // window 2 gets false, unless it asks with anyway: then the earlier hold is released and window
  // 2 takes its place. Nothing is awaited between the check and begin, so two requests can't both
  // slip through.
  beginOpening({ store: { openings } }, { page }, what, anyway) {
    if (anyway) openings.release(what);
    else if (openings.isHeld(what)) return false;
    openings.begin(what, page.id);
    return true;
  },
  // Passes the same page id that beginOpening registered, so the store can tell whose opening has
  // ended.
  endOpening: ({ store }, { page }, what) => store.openings.end(what, page.id),
  toggleWindowMaximize(_desktop, window) {
    if (window.isMaximized()) window.unmaximize();
    else window.maximize();
  },
  openExternal: (desktop, _window, address) => openExternalAddress(desktop.shell, address),
  // The variable is read at each ping, and the answer's text differs with it, so a caller can't
  // count on one fixed wording.
  ping: () =>
    process.env['CORVELANE_DEV_RELOAD_MARKERS'] === '1'
      ? 'Corvelane desktop ready:main-probe-v1'
      : 'Corvelane desktop ready',
} satisfies Actions<Omit<typeof windowRequests, 'getSessionTree'>, [Desktop, ShellWindow]>;

async function chooseFiles(desktop: Desktop, parent: ShellWindow | undefined): Promise<ChosenFile[]> {
  const title = inLanguage(desktop.store, '附加文件', 'Attach files');
  const paths = await withNativeDialog(() => desktop.shell.chooseFiles({ title, parent, multiple: true }));
  // The files keep the order in which they were chosen, and an empty choice gives an empty list.
  // If the size of one can't be read, the whole request fails.
  return Promise.all(paths.map(async (path) => ({ name: basename(path), path, size: (await stat(path)).size })));
}
