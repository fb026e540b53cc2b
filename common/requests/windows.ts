import type { ChosenFile, ComposerAttachment, ComposerImageAttachment, ImageSource } from '../composer.ts';
import type { ConfigurationSnapshot } from '../configuration.ts';
import type { HostUiResponse } from '../extension-ui.ts';
import type { HalfWritten, HalfWrittenAnswer, HalfWrittenNews } from '../half-written.ts';
import type { PreferenceChanges } from '../preferences.ts';
import type { CustomProviderEntry, ProviderProbeInput, ProviderProbeResult } from '../runtime.ts';
import type { SessionTree, SessionTreeNavigationOptions, SessionTreeNavigationResult } from '../session-tree.ts';
import type { AppLanguage, DesktopAppState, ResolvedTheme, SessionRef, ThemeMode } from '../state.ts';
import type { SelectedTranscript } from '../transcript.ts';
import { reply, sync } from './request.ts';
import type { MoveConversationInput, RemoveWorktreeInput } from './threads.ts';

/** What needs the asking window itself: what it shows, its dialogs and its look; and what may not wait in the queue. */
export const windowRequests = {
  getState: reply<() => DesktopAppState>(),
  getSelectedTranscript: reply<() => SelectedTranscript | null>(),
  getConfiguration: reply<(workspaceId?: string) => ConfigurationSnapshot>(),
  getResolvedTheme: reply<() => ResolvedTheme>(),
  /** What the user prefers; the requests for single preferences are ways to the same. */
  setPreferences: reply<(changes: PreferenceChanges) => DesktopAppState>(),
  pickWorkspace: reply<() => DesktopAppState>(),
  removeWorktree: reply<(input: RemoveWorktreeInput) => DesktopAppState>(),
  moveConversation: reply<(input: MoveConversationInput) => DesktopAppState>(),
  getSessionTree: reply<(ref: SessionRef) => SessionTree>(),
  navigateSessionTree:
    reply<
      (
        ref: SessionRef,
        targetId: string,
        options: SessionTreeNavigationOptions,
      ) => { state: DesktopAppState; result: SessionTreeNavigationResult }
    >(),
  respondToHostUiRequest:
    reply<(workspaceId: string, sessionId: string, response: HostUiResponse) => DesktopAppState>(),
  /**
   * `madeFrom` is the draft that this one was made from. When another window has written since, the answer is the draft as
   * it is, and the page brings the two together.
   */
  updateComposerDraft: reply<(draft: string, madeFrom?: string, session?: SessionRef) => DesktopAppState>(),
  /** What is being written in a place and is neither saved nor sent. */
  readHalfWritten: reply<(place: string) => HalfWrittenNews>(),
  /** Made from what the window had `seen`: what another one has written since is answered instead of being written over. */
  changeHalfWritten: reply<(place: string, words: HalfWritten, seen: number) => HalfWrittenAnswer>(),
  /** Makes an image ready to be attached, however long that takes; nothing when it can't be opened. */
  keepImage: reply<(image: ImageSource) => ComposerImageAttachment | null>(),
  /** To the thread that the window shows, or to the one that is named. */
  addComposerAttachments:
    reply<(attachments: readonly ComposerAttachment[], session?: SessionRef) => DesktopAppState>(),
  /** Files that the user chose to attach. */
  pickComposerAttachments: reply<() => readonly ChosenFile[]>(),
  readClipboardImage: sync<() => ComposerImageAttachment | null>(),
  loginProvider: reply<(workspaceId: string, providerId: string) => DesktopAppState>(),
  listCustomProviders: reply<() => readonly CustomProviderEntry[]>(),
  probeCustomProviderModels: reply<(input: ProviderProbeInput) => ProviderProbeResult>(),
  /** Before something is opened. False when it was being opened as the program or a window stopped, unless that is no matter. */
  beginOpening: reply<(what: string, anyway?: boolean) => boolean>(),
  /** It is seen, or given up. */
  endOpening: reply<(what: string) => void>(),
  toggleWindowMaximize: reply<() => void>(),
  openExternal: reply<(address: string) => void>(),

  // For callers outside the windows, which rely on them: no window asks these.
  getThemeMode: reply<() => ThemeMode>(),
  setThemeMode: reply<(mode: ThemeMode) => DesktopAppState>(),
  setEnableTransparency: reply<(enabled: boolean) => DesktopAppState>(),
  setLanguage: reply<(language: AppLanguage) => DesktopAppState>(),
  ping: reply<() => string>(),
};
