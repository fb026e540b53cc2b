import type { ComposerAttachment, QueuedComposerMessage } from '../../common/composer.ts';
import type { ExtensionUiState } from '../../common/extension-ui.ts';
import type { SessionCommand, SessionConfig } from '../../common/runtime.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import type { SessionQueuedMessage } from '../../runtime-driver/src/types.ts';
import { mergeQueuedComposerMessages } from './composer-conversions.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { RunMetrics } from './tool-labels.ts';

/** A queued message that is being edited, and what the composer held before. */
export interface QueuedComposerEditState {
  messageId: string;
  restoreDraft: string;
  restoreAttachments: readonly ComposerAttachment[];
}

/** A title that is being made for a new thread. */
export interface PendingAutoTitle {
  requestToken: string;
  cancel(): void;
}

/**
 * What the store knows of every session, by session key: the state itself shows the composer of one session only.
 * The lists in these tables are replaced, never changed in place.
 */
export class SessionStateMap {
  readonly transcriptCache = new Map<string, readonly TranscriptItem[]>();
  /** The sessions whose timeline came from the driver. */
  readonly loadedTranscriptKeys = new Set<string>();
  /** A session without a draft has no entry. */
  readonly composerDraftsBySession = new Map<string, string>();
  /** What lies on disk only has no entry yet. */
  readonly composerAttachmentsBySession = new Map<string, readonly ComposerAttachment[]>();
  /** What was sent and the driver has not taken yet: on disk it stays the session's draft. */
  readonly unacceptedMessages = new Set<{ readonly key: string; readonly text: string }>();
  /** Messages of both modes, in the order of the queue. */
  readonly queuedComposerMessagesBySession = new Map<string, readonly QueuedComposerMessage[]>();
  readonly queuedComposerEditsBySession = new Map<string, QueuedComposerEditState>();
  readonly sessionConfigBySession = new Map<string, SessionConfig>();
  readonly lastViewedAtBySession = new Map<string, string>();
  readonly pinnedAtBySession = new Map<string, string>();
  pinnedSessionOrder: readonly string[] = [];
  readonly sessionErrorsBySession = new Map<string, string>();
  /** Each ends the subscription to the driver's events. */
  readonly sessionSubscriptions = new Map<string, () => void>();
  readonly activeAssistantMessageBySession = new Map<string, string>();
  readonly runningSinceBySession = new Map<string, string>();
  readonly runMetricsBySession = new Map<string, RunMetrics>();
  readonly activeWorkingActivityBySession = new Map<string, string>();
  readonly sessionCommandsBySession = new Map<string, readonly SessionCommand[]>();
  readonly extensionUiBySession = new Map<string, ExtensionUiState>();
  readonly pendingAutoTitleBySession = new Map<string, PendingAutoTitle>();

  /** Takes what belongs to the user along when a session gets a new key; it runs nothing and has no queue then. */
  moveSession(sourceKey: string, targetKey: string): void {
    if (sourceKey === targetKey) return;
    const moved: Map<string, unknown>[] = [
      this.transcriptCache,
      this.composerDraftsBySession,
      this.composerAttachmentsBySession,
      this.sessionConfigBySession,
      this.lastViewedAtBySession,
      this.pinnedAtBySession,
      this.sessionErrorsBySession,
      this.runMetricsBySession,
    ];
    for (const table of moved) {
      if (table.has(sourceKey)) table.set(targetKey, table.get(sourceKey));
    }
    if (this.loadedTranscriptKeys.has(sourceKey)) this.loadedTranscriptKeys.add(targetKey);
    this.pinnedSessionOrder = this.pinnedSessionOrder.map((key) => (key === sourceKey ? targetKey : key));
    this.sessionSubscriptions.get(sourceKey)?.();
    this.deleteSession(sourceKey);
  }

  /** Forgets sessions; true when something that is saved was among it. */
  prune(staleKeys: Iterable<string>): boolean {
    let hasDroppedSaved = false;
    for (const key of staleKeys) {
      hasDroppedSaved ||=
        this.composerDraftsBySession.has(key) ||
        this.lastViewedAtBySession.has(key) ||
        this.pinnedAtBySession.has(key) ||
        this.pinnedSessionOrder.includes(key);
      this.sessionSubscriptions.get(key)?.();
      this.deleteSession(key);
    }
    return hasDroppedSaved;
  }

  allSessionKeys(): Set<string> {
    const keys = new Set([...this.loadedTranscriptKeys, ...this.pinnedSessionOrder]);
    for (const table of this.tables()) for (const key of table.keys()) keys.add(key);
    return keys;
  }

  /** The caller has ended the session's subscription. */
  deleteSession(key: string): void {
    const autoTitle = this.pendingAutoTitleBySession.get(key);
    for (const table of this.tables()) table.delete(key);
    this.loadedTranscriptKeys.delete(key);
    if (this.pinnedSessionOrder.includes(key)) {
      this.pinnedSessionOrder = this.pinnedSessionOrder.filter((other) => other !== key);
    }
    autoTitle?.cancel();
  }

  /** Takes over the queue as the driver reports it: a report without a queue says that it is empty. */
  updateQueuedComposerMessages(key: string, reported: readonly SessionQueuedMessage[] | undefined): void {
    const held = this.queuedComposerMessagesBySession.get(key);
    const messages = reuseUnchanged(held, mergeQueuedComposerMessages(held, reported));
    if (messages.length > 0) this.queuedComposerMessagesBySession.set(key, messages);
    else this.queuedComposerMessagesBySession.delete(key);
    const edit = this.queuedComposerEditsBySession.get(key);
    if (edit && !messages.some((message) => message.id === edit.messageId)) {
      this.queuedComposerEditsBySession.delete(key);
    }
  }

  private tables(): Map<string, unknown>[] {
    return Object.values(this).filter((field): field is Map<string, unknown> => field instanceof Map);
  }
}

/** A slash command of an extension while it runs. */
export interface PendingRuntimeCommand {
  command: SessionCommand;
  /** Why the command can't work here, once it asked for something only a terminal has. */
  blockedMessage?: string;
}
