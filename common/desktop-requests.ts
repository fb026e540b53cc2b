import type { ComposerImageAttachment } from './composer.ts';
import type { HalfWrittenNews } from './half-written.ts';
import { composerRequests } from './requests/composer.ts';
import { fileRequests } from './requests/files.ts';
import {
  type Asking,
  event,
  type Payloads,
  type Requests,
  type Subscribing,
  type Unsubscribe,
} from './requests/request.ts';
import { serviceRequests } from './requests/services.ts';
import { settingRequests } from './requests/settings.ts';
import { threadRequests } from './requests/threads.ts';
import { windowRequests } from './requests/windows.ts';
import type { NotificationPermissionStatus, UpdateState } from './services.ts';
import type { DesktopAppState, ResolvedTheme } from './state.ts';
import type { SelectedTranscript } from './transcript.ts';

export type DesktopCommand = 'open-settings' | 'open-new-thread' | 'toggle-terminal' | 'toggle-sidebar';

/**
 * Every request a page can make about the application. One that changes the state answers it, with `lastError` when it
 * failed; the others reject.
 */
export const desktopRequests = {
  ...settingRequests,
  ...threadRequests,
  ...composerRequests,
  ...fileRequests,
  ...serviceRequests,
  ...windowRequests,
};

/** What the main process tells a page unasked, by the name under which the page subscribes. */
export const desktopEvents = {
  onStateChanged: event<DesktopAppState>(),
  onSelectedTranscriptChanged: event<SelectedTranscript | null>(),
  onCommand: event<DesktopCommand>(),
  onWorkspacePicked: event<string>(),
  onClipboardImagePasted: event<ComposerImageAttachment>(),
  onUpdateState: event<UpdateState>(),
  onThemeChanged: event<ResolvedTheme>(),
  onNotificationPermissionStatusChanged: event<NotificationPermissionStatus>(),
  onTerminalData: event<{ terminalId: string; data: string }>(),
  onTerminalExit: event<{ terminalId: string; exitCode?: number; signal?: number }>(),
  onTerminalError: event<{ terminalId: string; message: string }>(),
  /** Another window, or the program itself, has changed what is being written there. */
  onHalfWrittenChanged: event<{ place: string; news: HalfWrittenNews }>(),
  /** The payload is the id of the flush that the page acknowledges when its draft is safe. */
  onComposerDraftFlushRequested: event<string>(),
};

export type DesktopRequests = Requests<typeof desktopRequests>;
export type DesktopEvents = Payloads<typeof desktopEvents>;

/** The object through which a page asks the main process for everything but cases. */
export type CorvelaneApp = Asking<typeof desktopRequests> &
  Omit<Subscribing<typeof desktopEvents>, 'onComposerDraftFlushRequested'> & {
    /** The flush is acknowledged when what the listener returns has settled. */
    onComposerDraftFlushRequested(listener: () => void | Promise<void>): Unsubscribe;
    /** True when the firm's managed service chooses the models. */
    readonly managedModels: boolean;
    readonly platform: string;
    readonly versions: Readonly<Record<string, string>>;
    /** Where a dropped or chosen file lies on disk; empty when it has no place there. */
    getPathForFile(file: Blob & { readonly name: string }): Promise<string>;
  };
