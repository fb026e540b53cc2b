/*
 * Answers what a composer asks about attachments, the draft, queued messages and sending. Changes
 * are built from what getState gives at that moment and handed on to change or replace. Each new
 * draft raises composerDraftSyncNonce by one, so writing the same text again still makes a
 * different state. Half-written words are kept apart from that state, in one HalfWrittenPlace for
 * each place.
 */
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { HalfWrittenPlace } from '../../common/half-written.ts';
import type { FakeState } from './fake-state.ts';

/** What the composer of a thread asks, over the state in memory. */
export function fakeComposer({ getState, nextId, selected, replace, change, isRunning, run }: FakeState) {
  const halfWritten = new Map<string, HalfWrittenPlace>();
  const at = (place: string) => {
    // Made on first use and then kept, so a read after a change meets the same object.
    if (!halfWritten.has(place)) halfWritten.set(place, new HalfWrittenPlace());
    return halfWritten.get(place)!;
  };
  return {
    pickComposerAttachments: () => [],
    keepImage: (image) => ({
      id: nextId('image'),
      kind: 'image',
      name: image.name,
      mimeType: 'image/png',
      data: 'data' in image ? image.data : '',
    }),
    readHalfWritten: (place) => at(place).read(),
    changeHalfWritten: (place, words, seen) => at(place).change(words, seen),
    readClipboardImage: () => null,
    addComposerAttachments: (attachments) =>
      change({ composerAttachments: [...getState().composerAttachments, ...attachments] }),
    removeComposerAttachment: (id) =>
      change({ composerAttachments: getState().composerAttachments.filter((one) => one.id !== id) }),
    editQueuedComposerMessage: (id) =>
      change({
        editingQueuedMessageId: id,
        composerDraft: getState().queuedComposerMessages.find((one) => one.id === id)?.text ?? '',
        composerDraftSyncSource: 'queued-message-edit',
        composerDraftSyncNonce: getState().composerDraftSyncNonce + 1,
      }),
    cancelQueuedComposerEdit: () => {
      // Two keys have to go, so a whole state without them is passed to replace rather than a
      // partial one to change.
      const { editingQueuedMessageId: _ended, lastError: _overcome, ...rest } = getState();
      return replace({ ...rest, composerDraft: '', composerDraftSyncNonce: rest.composerDraftSyncNonce + 1 });
    },
    removeQueuedComposerMessage: (id) =>
      change({ queuedComposerMessages: getState().queuedComposerMessages.filter((one) => one.id !== id) }),
    steerQueuedComposerMessage: (id) =>
      change({ queuedComposerMessages: getState().queuedComposerMessages.filter((one) => one.id !== id) }),
    updateComposerDraft: (composerDraft) =>
      change({
        composerDraft,
        composerDraftSyncSource: 'persist',
        composerDraftSyncNonce: getState().composerDraftSyncNonce + 1,
      }),
    submitComposer: (text, { deliverAs } = {}) => {
      const ref = selected();
      const isBusy = isRunning(ref);
      const at = new Date().toISOString();
      // Taken before the change below empties them, because the queued message or the run still
      // needs them.
      const attachments = getState().composerAttachments;
      change({
        composerDraft: '',
        composerDraftSyncSource: 'state',
        composerDraftSyncNonce: getState().composerDraftSyncNonce + 1,
        composerAttachments: [],
        ...(isBusy &&
          deliverAs !== 'steer' && {
            queuedComposerMessages: [
              ...getState().queuedComposerMessages,
              { id: nextId('queued'), text, mode: 'followUp' as const, attachments, createdAt: at, updatedAt: at },
            ],
          }),
      });
      // A busy thread starts no run here: its message was queued above, unless it came with
      // deliverAs 'steer'.
      return isBusy ? getState() : run(ref, text, attachments);
    },
  } satisfies { [Name in keyof DesktopRequests]?: DesktopRequests[Name] };
}
