import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import { sessionKey as keyOf, type DesktopAppState } from '../../../common/state.ts';
import { mergeDrafts } from './merge-drafts.ts';

const WRITE_AFTER_MS = 350;

/** What the state says of the draft that the window's thread has in the main process. */
type PublishedDraft = Pick<
  DesktopAppState,
  'selectedWorkspaceId' | 'selectedSessionId' | 'composerDraft' | 'composerDraftSyncNonce' | 'composerDraftSyncSource'
>;

/** A draft on its way to the main process. */
interface DraftWrite {
  draft: string;
  edit: number;
  sessionKey: string;
  completion: Promise<void>;
}

/**
 * The draft of the shown thread. The page holds it, so that typing never waits, and writes it to the main process a
 * moment later. What comes from there takes its place, unless that would cost words which the main process does
 * not have yet.
 */
export class ThreadDraft {
  private readonly api: Pick<CorvelaneApp, 'updateComposerDraft'>;
  private readonly listeners = new Set<() => void>();
  private text = '';
  /** The draft in the main process, as far as this page has heard. */
  private stored = '';
  private nonce = 0;
  private sessionKey = '';
  private sessionId = '';

  /** Edits are counted: all up to this one are stored, or given up for a draft from the main process. */
  private acknowledgedEdit = 0;
  private lastEdit = 0;
  /** The thread went to another project and took its unwritten edits along. */
  private hasMoved = false;

  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly writes = new Set<DraftWrite>();

  constructor(api: Pick<CorvelaneApp, 'updateComposerDraft'>) {
    this.api = api;
  }

  readonly read = (): string => this.text;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** The user's own change. */
  readonly edit = (next: string | ((draft: string) => string)): void => {
    const draft = typeof next === 'function' ? next(this.text) : next;
    if (draft === this.text) return;
    this.noteEdit(draft);
    this.scheduleWrite();
  };

  /** The page shows this thread now; an empty key for none. */
  show(sessionKey: string, published: PublishedDraft): void {
    if (sessionKey === this.sessionKey) {
      this.follow(published);
      return;
    }
    const isSameThread = published.selectedSessionId !== '' && published.selectedSessionId === this.sessionId;
    this.sessionKey = sessionKey;
    this.sessionId = published.selectedSessionId;
    this.nonce = published.composerDraftSyncNonce;
    this.stored = published.composerDraft;
    this.hasMoved = isSameThread && this.hasUnwrittenEdits();
    if (!this.hasMoved) this.takeStored();
    this.scheduleWrite();
  }

  /**
   * The main process told something. Every push is to come here, in order: from the latest alone it can't be seen what
   * another window has written in between.
   */
  readonly hear = (published: PublishedDraft): void => {
    const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = published;
    if (keyOf({ workspaceId, sessionId }) === this.sessionKey) this.follow(published);
  };

  /** Sends what is not written yet, ahead of any request made afterwards. */
  readonly flush = (): void => {
    if (this.timer !== undefined) this.write();
  };

  /** Resolves when the main process has everything; rejects when it does not get it. */
  async flushAndWait(): Promise<void> {
    if (this.hasUnwrittenEdits() && !this.isWriting(this.lastEdit)) this.write();
    await Promise.all([...this.writes].map(({ completion }) => completion));
  }

  private follow(published: PublishedDraft): void {
    const { composerDraft, composerDraftSyncNonce, composerDraftSyncSource: source } = published;
    if (composerDraftSyncNonce <= this.nonce) return;
    this.nonce = composerDraftSyncNonce;
    const before = this.stored;
    this.stored = composerDraft;

    if (!this.hasUnwrittenEdits()) {
      this.takeStored();
    } else if (this.hasMoved || source === 'persist' || source === 'state') {
      // What is typed here is newer.
    } else if (source === 'remote-persist') {
      this.merge(before);
    } else if (source !== 'command' || !this.isMessage()) {
      this.takeStored();
    }
    this.scheduleWrite();
  }

  private hasUnwrittenEdits(): boolean {
    return this.lastEdit > this.acknowledgedEdit;
  }

  /** A command that ran leaves the composer, but not the words that were typed while it did. */
  private isMessage(): boolean {
    return /^\s*[^\s/]/.test(this.text);
  }

  private isWriting(edit?: number): boolean {
    return [...this.writes].some(
      (write) => write.sessionKey === this.sessionKey && (edit === undefined || write.edit === edit),
    );
  }

  private noteEdit(draft: string): void {
    this.lastEdit++;
    this.hold(draft);
  }

  private hold(draft: string): void {
    if (draft === this.text) return;
    this.text = draft;
    for (const listener of this.listeners) listener();
  }

  private takeStored(): void {
    this.acknowledge();
    this.hold(this.stored);
  }

  private acknowledge(): void {
    this.acknowledgedEdit = this.lastEdit;
    this.hasMoved = false;
  }

  /** Another window wrote the same draft while this one was typing. */
  private merge(before: string): void {
    const merged = mergeDrafts(before, this.text, this.stored);
    // A write that is under way does not know the other window's words, and is about to replace them.
    const isReplacingThem = this.isWriting();
    if (merged !== this.text) this.noteEdit(merged);
    if (isReplacingThem && !this.isWriting(this.lastEdit)) this.write();
  }

  private scheduleWrite(): void {
    if (this.text === this.stored && !this.isWriting()) this.acknowledge();
    if (this.hasUnwrittenEdits() && !this.isWriting(this.lastEdit)) {
      // Further keys don't put it off: whoever types on without a pause would lose everything with the program.
      this.timer ??= setTimeout(() => this.write(), WRITE_AFTER_MS);
    } else {
      clearTimeout(this.timer);
      this.timer = undefined;
    }
  }

  private write(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const write: DraftWrite = {
      draft: this.text,
      edit: this.lastEdit,
      sessionKey: this.sessionKey,
      completion: this.api.updateComposerDraft(this.text).then(
        (answer) => {
          this.writes.delete(write);
          const isNewest = write.sessionKey === this.sessionKey && write.edit === this.lastEdit && !this.isWriting();
          if (isNewest && answer.composerDraft === write.draft) this.acknowledge();
        },
        (error: unknown) => {
          this.writes.delete(write);
          throw error;
        },
      ),
    };
    this.writes.add(write);
    // Whoever waits for the write hears of it too; a later edit writes anew.
    write.completion.catch((error: unknown) => console.error('corvelane: the draft was not written', error));
  }
}
