import type { SubmitComposerOptions } from '../composer.ts';
import type { DesktopAppState } from '../state.ts';
import { reply } from './request.ts';

/** What concerns the thread that the window shows as it asks. */
export const composerRequests = {
  removeComposerAttachment: reply<(attachmentId: string) => DesktopAppState>(),
  submitComposer: reply<(text: string, options?: SubmitComposerOptions) => DesktopAppState>(),
  editQueuedComposerMessage: reply<(messageId: string, currentDraft: string) => DesktopAppState>(),
  cancelQueuedComposerEdit: reply<() => DesktopAppState>(),
  removeQueuedComposerMessage: reply<(messageId: string) => DesktopAppState>(),
  steerQueuedComposerMessage: reply<(messageId: string) => DesktopAppState>(),
  cancelCurrentRun: reply<() => DesktopAppState>(),
};
