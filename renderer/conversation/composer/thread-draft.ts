import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import { sessionKey as keyOf, type DesktopAppState, type SessionRef } from '../../../common/state.ts';
import { mergeDrafts } from '../../../common/merge-drafts.ts';

const WRITE_AFTER_MS = 350;

/** What the state says of the draft that the window's thread has in the main process. */
type PublishedDraft = Pick<
  DesktopAppState,
  'selectedWorkspaceId' | 'selectedSessionId' | 'composerDraft' | 'composerDraftSyncNonce' | 'composerDraftSyncSource'
>;

/** A draft on its way to the main process. */
interface DraftWrite {
  draft: string;
  sessionKey: string;
  completion: Promise<void>;
}

/**
 * The draft of the shown thread. The page holds it, so that typing never waits, and writes it to the main process a
 * moment later. What comes from there takes its place, unless that would cost words which the main process does
 * not have yet.
 *
 * Several windows may write and send the same draft. Each says what its text was made from, so that the main process can
 * take over what was changed, whatever the others have done since. So there is one line of drafts, in which nobody's words
 * are lost or said twice, however late everybody hears of the others.
 */
export class ThreadDraft {
  private readonly api: Pick<CorvelaneApp, 'updateComposerDraft'>;
  private readonly listeners = new Set<() => void>();
  private text = '';
  /** The draft in the main process that `text` was made from. */
  private stored = '';
  private nonce = 0;
  private sessionKey = '';
  private session: SessionRef | undefined;
  /** The last that was told while a write was under way. */
  private unheard: PublishedDraft | undefined;
  /** The thread went to another project and took its unwritten edits along. */
  private hasMoved = false;
  /** The words with which other threads were left. */
  private readonly left = new Map<string, string>();

  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Oldest first; also of threads that are no longer shown. */
  private writes: readonly DraftWrite[] = [];

  constructor(api: Pick<CorvelaneApp, 'updateComposerDraft'>) {
    this.api = api;
    const { read } = this;
    this.latest = {
      get current() {
        return read();
      },
    };
  }

  readonly read = (): string => this.text;

  /** What this window has written in a thread, also when it shows another one by now. */
  readonly readIn = (sessionKey: string): string =>
    sessionKey === this.sessionKey ? this.text : (this.left.get(sessionKey) ?? '');

  /**
   * The text as a reference. Made here and not in a hook: what is kept of a drawing keeps all of that drawing, and with it the
   * one before, without end.
   */
  readonly latest: Readonly<{ current: string }>;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** The user's own change. */
  readonly edit = (next: string | ((draft: string) => string)): void => {
    this.hold(typeof next === 'function' ? next(this.text) : next);
    this.scheduleWrite();
  };

  /** The page shows this thread now; an empty key for none. */
  show(sessionKey: string, published: PublishedDraft): void {
    if (sessionKey === this.sessionKey) {
      this.follow(published);
      return;
    }
    const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = published;
    const isSameThread = sessionId !== '' && sessionId === this.session?.sessionId;
    this.hasMoved = isSameThread && this.hasUnwrittenEdits();
    // The user may have been typing when another window removed or archived the thread.
    if (!isSameThread && this.session) this.flush();
    if (this.text) this.left.set(this.sessionKey, this.text);
    else this.left.delete(this.sessionKey);
    this.sessionKey = sessionKey;
    this.session = sessionKey ? { workspaceId, sessionId } : undefined;
    this.nonce = published.composerDraftSyncNonce;
    this.stored = published.composerDraft;
    this.unheard = undefined;
    if (!this.hasMoved) this.hold(this.stored);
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

  /**
   * The draft leaves the composer with a message: what is typed from now on is the next one. What the main process doesn't
   * take comes back.
   */
  readonly send = async (message: string, deliver: (leaving: string) => Promise<PublishedDraft>): Promise<void> => {
    this.flush();
    const leaving = this.text;
    const { sessionKey } = this;
    this.hold('');
    try {
      await this.followWrite('', deliver(leaving));
    } catch (error) {
      if (sessionKey === this.sessionKey) this.edit((begun) => [message, begun].filter(Boolean).join('\n\n'));
      throw error;
    }
  };

  /** Sends what is not written yet, ahead of any request made afterwards. */
  readonly flush = (): void => {
    if (this.text !== this.lastWritten()) this.write();
  };

  /** Resolves when the main process has everything; rejects when it does not get it. */
  async flushAndWait(): Promise<void> {
    do {
      this.flush();
      await Promise.all(this.writes.map(({ completion }) => completion));
    } while (this.hasUnwrittenEdits());
  }

  private follow(published: PublishedDraft): void {
    const { composerDraft, composerDraftSyncNonce, composerDraftSyncSource: source } = published;
    if (composerDraftSyncNonce <= this.nonce) return;
    const isTyped = source === 'persist' || source === 'remote-persist' || source === 'state';
    // First comes the answer to what is under way: it tells what came of that, and of all that happened before.
    if (isTyped && this.isWriting()) {
      this.unheard = published;
      return;
    }
    this.nonce = composerDraftSyncNonce;
    const before = this.stored;
    const isUnwritten = this.text !== before;
    this.stored = composerDraft;

    if (!isUnwritten) this.hold(composerDraft);
    else if (source === 'remote-persist' && !this.hasMoved) this.hold(mergeDrafts(before, this.text, composerDraft));
    // Otherwise what is typed here is newer, unless the draft was replaced on purpose.
    else if (!isTyped && !this.hasMoved && (source !== 'command' || !this.isMessage())) this.hold(composerDraft);
    this.scheduleWrite();
  }

  private hasUnwrittenEdits(): boolean {
    return this.text !== this.stored || this.isWriting();
  }

  /** A command that ran leaves the composer, but not the words that were typed while it did. */
  private isMessage(): boolean {
    return /^\s*[^\s/]/.test(this.text);
  }

  private isWriting(): boolean {
    return this.writes.some((write) => write.sessionKey === this.sessionKey);
  }

  private lastWritten(): string {
    return this.writes.findLast((write) => write.sessionKey === this.sessionKey)?.draft ?? this.stored;
  }

  private hold(draft: string): void {
    if (draft === this.text) return;
    this.text = draft;
    for (const listener of this.listeners) listener();
  }

  /** One after the other, or a busy program would get more drafts than it can take. */
  private scheduleWrite(): void {
    if (this.text === this.lastWritten()) {
      clearTimeout(this.timer);
      this.timer = undefined;
    } else if (!this.isWriting()) {
      // Further keys don't put it off: whoever types on without a pause would lose everything with the program.
      this.timer ??= setTimeout(() => this.write(), WRITE_AFTER_MS);
    }
  }

  private write(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const answer = this.api.updateComposerDraft(this.text, this.lastWritten(), this.session);
    // Whoever waits for the write hears of it too; a later edit writes anew.
    this.followWrite(this.text, answer).catch((error: unknown) => {
      console.error('corvelane: the draft was not written', error);
    });
  }

  /** A request is under way that leaves this draft in the main process, but for what others do. */
  private followWrite(draft: string, answered: Promise<PublishedDraft>): Promise<void> {
    const write: DraftWrite = {
      draft,
      sessionKey: this.sessionKey,
      completion: answered.then(
        (answer) => {
          this.forget(write);
          if (write.sessionKey === this.sessionKey) this.takeAnswer(write.draft, answer);
        },
        (error: unknown) => {
          this.forget(write);
          throw error;
        },
      ),
    };
    this.writes = [...this.writes, write];
    return write.completion;
  }

  private forget(write: DraftWrite): void {
    this.writes = this.writes.filter((other) => other !== write);
  }

  private takeAnswer(sent: string, answer: PublishedDraft): void {
    const { composerDraft, composerDraftSyncNonce, selectedWorkspaceId, selectedSessionId } = answer;
    // The window may show another thread by then, whose draft says nothing of this one.
    const isOfThread = keyOf({ workspaceId: selectedWorkspaceId, sessionId: selectedSessionId }) === this.sessionKey;
    const isOutdated = isOfThread && composerDraftSyncNonce < this.nonce;
    if (isOfThread && !isOutdated) this.nonce = composerDraftSyncNonce;
    // The draft was replaced on purpose since, and that is known already.
    if (isOutdated) this.scheduleWrite();
    else if (composerDraft === sent || !isOfThread) {
      this.stored = sent;
      this.hasMoved = false;
      this.scheduleWrite();
    } else if (!this.isWriting()) {
      // The words of another window, or what was not sent.
      if (this.text !== composerDraft) this.hold(mergeDrafts(sent, this.text, composerDraft));
      this.stored = composerDraft;
      this.scheduleWrite();
    }
    if (this.unheard && !this.isWriting()) this.hear(this.unheard);
  }
}
