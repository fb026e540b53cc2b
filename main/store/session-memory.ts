import type { ComposerAttachment, QueuedComposerMessage } from '../../common/composer.ts';
import type { ExtensionUiState } from '../../common/extension-ui.ts';
import type { SessionCommand, SessionConfig } from '../../common/runtime.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { SessionSchemaInfo, TranscriptItem } from '../../common/transcript.ts';
import type { SessionSnapshot } from '../../runtime-driver/src/types.ts';
import type { RunMetrics } from './tool-labels.ts';

/** A queued message that is being edited, and what the composer held before. */
export interface QueuedComposerEditState {
  messageId: string;
  /** Its words as they wait. */
  text: string;
  restoreDraft: string;
  restoreAttachments: readonly ComposerAttachment[];
}

/** A title that is being made for a new thread. */
export interface PendingAutoTitle {
  requestToken: string;
  cancel(): void;
}

/** A slash command of an extension while it runs. */
export interface PendingRuntimeCommand {
  command: SessionCommand;
  /** Why the command can't work here, once it asked for something only a terminal has. */
  blockedMessage?: string;
}

/** What is known of a run while it lasts. */
export class RunMemory {
  since: string | undefined;
  metrics: RunMetrics | undefined;
  /** The row that streamed text goes to. */
  assistantRow: string | undefined;
  /** The row that says "Working…". */
  workingRow: string | undefined;
  /** The row that says what the run waits for. */
  passingRow: string | undefined;
}

/** What was read of the session's own file, which another program may write too. */
class FileMemory {
  stat: { mtimeMs: number; size: number } | undefined;
  /** Whether a newer runtime wrote it, which is asked once. */
  schema: SessionSchemaInfo | undefined;
  isSchemaAsked = false;
}

/** What a session has only while the driver holds it open. */
class LiveMemory {
  /** Ends the subscription to the driver's events. */
  unsubscribe: (() => void) | undefined;
  commands: readonly SessionCommand[] | undefined;
  extensionUi: ExtensionUiState | undefined;
  /** By the id of the question that disappears then. */
  readonly dialogTimers = new Map<string, NodeJS.Timeout>();
  /** Messages of both modes, in their order. */
  queue: readonly QueuedComposerMessage[] = noMessages;
  queuedEdit: QueuedComposerEditState | undefined;
  autoTitle: PendingAutoTitle | undefined;
  pendingCommand: PendingRuntimeCommand | undefined;
  readonly reportedIssues = new Set<string>();

  /** Nothing that was begun here would be lost with it. */
  isAtRest(): boolean {
    const begun = [this.queuedEdit, this.autoTitle, this.pendingCommand];
    // A notice, or a question that was answered, leaves an empty one.
    const shown: readonly { length: number }[] = Object.values(this.extensionUi ?? {});
    return (
      this.queue.length + this.dialogTimers.size === 0 &&
      begun.every((one) => one === undefined) &&
      shown.every(({ length }) => length === 0)
    );
  }

  end(): void {
    this.unsubscribe?.();
    this.autoTitle?.cancel();
    for (const timer of this.dialogTimers.values()) clearTimeout(timer);
  }
}

const noMessages: readonly QueuedComposerMessage[] = [];
const noRows: readonly TranscriptItem[] = [];

/** What went wrong, in a sentence for the user, with the code by which it can be taken back. */
export interface ShownError {
  message: string;
  code?: string;
}

/**
 * What the store remembers of one session; the state itself shows the composer of one session only. Lists are replaced,
 * never changed in place.
 */
export class SessionMemory {
  transcript: readonly TranscriptItem[] = noRows;
  /** The driver has told the timeline; from then on events keep it current. */
  isTranscriptLoaded = false;
  /** When a window was given the timeline last, on the program's clock. */
  shownAt = -Infinity;
  draft = '';
  /** The draft that a window typed last, as opposed to one that was cleared, restored or put there. */
  typedDraft: string | undefined;
  /** Absent while they lie on disk only. */
  attachments: readonly ComposerAttachment[] | undefined;
  config: SessionConfig | undefined;
  lastViewedAt: string | undefined;
  pinnedAt: string | undefined;
  error: ShownError | undefined;

  /** What tells of a message that could not be sent, until something is sent. Its words stand in the composer again. */
  refusedRows: readonly { readonly id: string; readonly code?: string | undefined }[] = [];

  run = new RunMemory();
  file = new FileMemory();
  live = new LiveMemory();

  /** The first reading of the timeline, while it is under way. */
  transcriptLoad: Promise<void> | undefined;
  /** The driver's last word on the session, while its event waits for its turn. */
  waitingSnapshot: SessionSnapshot | undefined;
  commandRefresher: { dirty: boolean } | undefined;
  /** It isn't listed at the moment, and its file was there when it left. */
  isResting = false;
  /** Restored as the selection at start-up: being shown does not make it viewed until the user selects it. */
  awaitsSelection = false;

  dropRefusedRows(isOver: (row: SessionMemory['refusedRows'][number]) => boolean = () => true): void {
    const over = new Set(this.refusedRows.filter(isOver).map(({ id }) => id));
    if (over.size === 0) return;
    this.refusedRows = this.refusedRows.filter(({ id }) => !over.has(id));
    this.transcript = this.transcript.filter(({ id }) => !over.has(id));
  }

  /**
   * What the composer holds when the queued message that is being edited stays as it waits: what stood there before, and
   * the words that were changed.
   */
  contentsAfterEdit(): Pick<SessionMemory, 'draft' | 'attachments'> {
    const { draft, attachments, live } = this;
    const edit = live.queuedEdit;
    if (!edit) return { draft, attachments };
    const changed = draft.trim() === edit.text.trim() ? '' : draft;
    return {
      draft: [edit.restoreDraft, changed].filter(Boolean).join('\n\n'),
      attachments: edit.restoreAttachments,
    };
  }

  /** The driver has closed the session. */
  endLive(): void {
    this.live.end();
    this.live = new LiveMemory();
  }
}

/** One memory for each session, by session key. */
export class SessionMemories {
  private readonly memories = new Map<string, SessionMemory>();
  pinnedOrder: readonly string[] = [];
  /** What was sent and the driver has not taken yet: on disk it stays the session's draft. */
  readonly unacceptedMessages = new Set<{ readonly key: string; readonly text: string }>();

  of(session: SessionRef): SessionMemory {
    return this.at(sessionKey(session));
  }

  at(key: string): SessionMemory {
    let memory = this.memories.get(key);
    if (!memory) this.memories.set(key, (memory = new SessionMemory()));
    return memory;
  }

  /** For what only looks: thousands of threads are listed that nobody has opened. */
  find(session: SessionRef): SessionMemory | undefined {
    return this.memories.get(sessionKey(session));
  }

  keys(): string[] {
    return [...this.memories.keys()];
  }

  has(key: string): boolean {
    return this.memories.has(key);
  }

  /** One thing that is remembered of the sessions, as a record of those that have it. */
  collect<Value>(pick: (memory: SessionMemory) => Value | undefined): Record<string, Value> {
    const found: Record<string, Value> = {};
    for (const [key, memory] of this.memories) {
      const value = pick(memory);
      if (value !== undefined) found[key] = value;
    }
    return found;
  }

  /** What was in the way is gone. Answers the sentences that are no news any more. */
  forgetErrors(code: string): ReadonlySet<string | undefined> {
    const memories = [...this.memories.values()].filter(({ error }) => error?.code === code);
    const sentences = new Set(memories.map(({ error }) => error?.message));
    for (const memory of memories) memory.error = undefined;
    for (const memory of this.memories.values()) memory.dropRefusedRows((row) => row.code === code);
    return sentences;
  }

  /** Another program may have written to the workspace's threads since. */
  askAgainForSchemas(workspaceId: string): void {
    for (const [key, { file }] of this.memories) if (key.startsWith(`${workspaceId}:`)) file.schema = undefined;
  }

  /** The session has left the list, with its project or for a moment: what the user gave it waits for its return. */
  rest(key: string): void {
    const memory = this.at(key);
    const { lastViewedAt, pinnedAt, live } = memory;
    const { draft } = memory.contentsAfterEdit();
    live.end();
    this.memories.set(key, Object.assign(new SessionMemory(), { draft, lastViewedAt, pinnedAt, isResting: true }));
  }

  forget(key: string): void {
    this.memories.get(key)?.live.end();
    this.memories.delete(key);
    if (this.pinnedOrder.includes(key)) this.pinnedOrder = this.pinnedOrder.filter((other) => other !== key);
  }

  /** Takes what belongs to the user along when a session gets a new key; it runs nothing and has no queue then. */
  move(sourceKey: string, targetKey: string): void {
    if (sourceKey === targetKey) return;
    const { transcript, isTranscriptLoaded, draft, attachments, config, lastViewedAt, pinnedAt, error } =
      this.at(sourceKey);
    const kept = { transcript, isTranscriptLoaded, draft, attachments, config, lastViewedAt, pinnedAt, error };
    this.pinnedOrder = this.pinnedOrder.map((key) => (key === sourceKey ? targetKey : key));
    this.forget(sourceKey);
    Object.assign(this.at(targetKey), kept);
  }
}
