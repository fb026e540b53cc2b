/*
 * Plays the agent runtime for tests of the store, without a model or real sessions. A test fills
 * the catalog with `addWorkspace` and `addSession`, lets the store call the driver, and looks at
 * `calls` or at the events that subscribers got. Sessions and listeners are held in two separate
 * maps under the same kind of key, so either can exist without the other. A message starts a run
 * that stays open until `endRun` or `cancelCurrentRun` settles it. Records are replaced on a
 * change, while transcripts grow in place.
 */
import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { Pictures } from '../../../runtime-driver/src/sessions/pictures.ts';
import type {
  CatalogSession,
  CatalogWorkspace,
  DriverTranscriptItem,
  ForkOptions,
  RuntimeDriver,
  SessionCommand,
  SessionConfig,
  SessionEvent,
  SessionEventListener,
  SessionQueuedMessage,
  SessionRef,
  SessionSnapshot,
  SessionTree,
  SessionTreeNavigationResult,
  UserMessageInput,
  WorkspaceRef,
  WorktreeCatalog,
  WorktreeCatalogEntry,
} from '../../../runtime-driver/src/types.ts';
import { sessionKey } from '../../../runtime-driver/src/types.ts';
import { FakeConfigStore } from './fake-config-store.ts';
import { FakeSupervisor } from './fake-supervisor.ts';

interface FakeSession {
  record: CatalogSession;
  config: SessionConfig;
  transcript: DriverTranscriptItem[];
  queue: readonly SessionQueuedMessage[];
  commands: SessionCommand[];
  /**
   * There only while a run goes on; `end` settles the promise that `beginUserMessage` gave out as
   * `completion`.
   */
  run?: { id: string; end: PromiseWithResolversLike };
}

interface PromiseWithResolversLike {
  resolve(): void;
  reject(error: Error): void;
}

/**
 * A runtime driver in memory that keeps the promises of the real one: its catalog is always complete, a report
 * follows every change, a run ends when the test says so. A test that needs a fault replaces the method.
 */
export class FakeDriver implements RuntimeDriver {
  readonly configStore: FakeConfigStore;
  credentialStore = { read: () => ({ revision: 'credentials-1' }) };
  readonly runtimeSupervisor: FakeSupervisor;
  readonly worktrees: WorktreeCatalog = createWorktreeCatalog();
  readonly pictures: Pictures;

  workspaces: CatalogWorkspace[] = [];
  /**
   * By session key, which covers the workspace too: a session that changes its workspace has to be
   * entered anew.
   */
  readonly sessions = new Map<string, FakeSession>();
  /**
   * `moveSession` adds to it and `finishSessionMove` takes away, so what is left is what
   * `recoverSessionMoves` reports. A test can also fill it to play a start after an interrupted
   * move.
   */
  readonly unfinishedMoves: { sourceRef: SessionRef; targetRef: SessionRef }[] = [];
  /** What the driver was asked to do to its sessions, in order. */
  readonly calls: [name: string, ...args: unknown[]][] = [];
  /**
   * Given out as it stands for whichever session is asked about, like `navigation` below; a test
   * sets both.
   */
  tree: SessionTree = { roots: [] };
  navigation: SessionTreeNavigationResult = {};
  private readonly listeners = new Map<string, Set<SessionEventListener>>();

  constructor(home: string) {
    this.configStore = new FakeConfigStore(home);
    this.runtimeSupervisor = new FakeSupervisor();
    this.pictures = new Pictures(join(home, 'sessions', 'pictures'));
  }

  // What a test sets up and makes happen

  /** The folder's path is the workspace's id. */
  addWorkspace(path: string, changes: Partial<CatalogWorkspace> = {}): WorkspaceRef {
    // `changes` comes last, so a test can give an id that differs from the path. The reference
    // below takes its id and name from the merged record for that reason.
    const workspace = { workspaceId: path, path, displayName: basename(path), lastOpenedAt: now(), ...changes };
    this.workspaces.push(workspace);
    return { workspaceId: workspace.workspaceId, path, displayName: workspace.displayName };
  }

  /**
   * Puts a session straight into the catalog: no event is sent and nothing is noted in `calls`.
   * The workspace isn't looked up, and an id that is already there in that workspace is replaced
   * by an empty session.
   */
  addSession(workspaceId: string, changes: Partial<CatalogSession> & { id?: string } = {}): SessionRef {
    const { id: sessionId = randomUUID(), ...given } = changes;
    const sessionRef = { workspaceId, sessionId };
    const record = { sessionRef, workspaceId, title: 'New thread', updatedAt: now(), status: 'idle', ...given };
    this.sessions.set(sessionKey(sessionRef), { record, config: {}, transcript: [], queue: [], commands: [] });
    return sessionRef;
  }

  /**
   * The one lookup that the other methods go through. An unknown session throws here, which makes
   * the async methods reject.
   */
  session(ref: SessionRef): FakeSession {
    const session = this.sessions.get(sessionKey(ref));
    if (!session) throw new Error('This conversation is no longer in the list.');
    return session;
  }

  /**
   * Listeners run before this returns, but what they return isn't awaited: a test that needs their
   * asynchronous work done has to wait for it itself.
   */
  emit(event: SessionEvent): void {
    for (const listener of this.listeners.get(sessionKey(event.sessionRef)) ?? []) listener(event);
  }

  /** The session's run ends; with an error text it fails. */
  endRun(ref: SessionRef, error?: string): void {
    const session = this.session(ref);
    const { run } = session;
    // Ending a session that doesn't run does nothing, so a second `endRun` or a late cancel sends
    // no event.
    if (!run) return;
    // Has to go before the snapshot is made, or `runCompleted` would still carry a `runningRunId`.
    delete session.run;
    session.record = { ...session.record, status: error === undefined ? 'idle' : 'failed', updatedAt: now() };
    const about = { sessionRef: ref, timestamp: now() };
    if (error === undefined) {
      // Subscribers hear of the end before `completion` settles, so whoever awaits it finds the
      // event already delivered. The failure below keeps the same order.
      this.emit({ ...about, type: 'runCompleted', snapshot: this.snapshot(ref), runId: run.id });
      run.end.resolve();
    } else {
      this.emit({ ...about, type: 'runFailed', error: { message: error } });
      run.end.reject(new Error(error));
    }
  }

  snapshot(ref: SessionRef): SessionSnapshot {
    const { record, config, queue, run } = this.session(ref);
    // A key without a value is left out rather than set to `undefined`, which a strict comparison
    // would tell apart.
    return {
      ref,
      status: record.status,
      updatedAt: record.updatedAt,
      title: record.title,
      config,
      queuedMessages: queue,
      ...(run ? { runningRunId: run.id } : {}),
      ...(record.archivedAt ? { archivedAt: record.archivedAt } : {}),
    };
  }

  private report(ref: SessionRef): void {
    this.emit({ type: 'sessionUpdated', sessionRef: ref, timestamp: now(), snapshot: this.snapshot(ref) });
  }

  /**
   * Replaces the record instead of writing into it, so records handed out by `listSessions` don't
   * change later. The report goes out last and shows the new values.
   */
  private change(ref: SessionRef, changes: Partial<CatalogSession>): void {
    const session = this.session(ref);
    session.record = { ...session.record, ...changes, updatedAt: now() };
    this.report(ref);
  }

  // The interface

  async listWorkspaces(): Promise<CatalogWorkspace[]> {
    return [...this.workspaces];
  }

  async listSessions(): Promise<CatalogSession[]> {
    return [...this.sessions.values()].map((session) => session.record);
  }

  async syncWorkspace(path: string, displayName?: string) {
    const known = this.workspaces.find((workspace) => workspace.path === path);
    // A known folder keeps its name: `displayName` counts only when the folder is added here.
    const workspace = known
      ? { workspaceId: known.workspaceId, path, displayName: known.displayName }
      : this.addWorkspace(path, displayName === undefined ? {} : { displayName });
    const sessions = (await this.listSessions()).filter((session) => session.workspaceId === workspace.workspaceId);
    return { workspace, sessions };
  }

  async reconcileWorkspace(workspaceId: string): Promise<void> {
    this.calls.push(['reconcileWorkspace', workspaceId]);
  }

  async renameWorkspace(workspaceId: string, displayName: string): Promise<void> {
    this.workspaces = this.workspaces.map((workspace) =>
      workspace.workspaceId === workspaceId ? { ...workspace, displayName } : workspace,
    );
  }

  async removeWorkspace(workspaceId: string): Promise<void> {
    this.workspaces = this.workspaces.filter((workspace) => workspace.workspaceId !== workspaceId);
    // Deleting from a Map while iterating over it is allowed; the remaining entries are still
    // visited. Listeners of the removed sessions stay subscribed.
    for (const [key, { record }] of this.sessions) if (record.workspaceId === workspaceId) this.sessions.delete(key);
    await this.worktrees.replaceWorkspaceWorktrees(workspaceId, []);
  }

  async createSession(
    workspace: WorkspaceRef,
    options: {
      title?: string;
      initialModel?: { provider: string; modelId: string };
      initialThinkingLevel?: string;
    } = {},
  ): Promise<SessionSnapshot> {
    this.calls.push(['createSession', workspace, options]);
    const ref = this.addSession(workspace.workspaceId, { title: options.title ?? 'New thread' });
    const { initialThinkingLevel: thinkingLevel } = options;
    // `thinkingLevel` is left out when none was asked for; with neither option the config is an
    // empty object.
    this.session(ref).config = { ...options.initialModel, ...(thinkingLevel ? { thinkingLevel } : {}) };
    return this.snapshot(ref);
  }

  async openSession(ref: SessionRef): Promise<SessionSnapshot> {
    this.calls.push(['openSession', ref]);
    return this.snapshot(ref);
  }

  async setSessionModel(ref: SessionRef, model: { provider: string; modelId: string }): Promise<void> {
    this.calls.push(['setSessionModel', ref, model]);
    // Merged, so a new model keeps the thinking level: `{ modelId: 'a', thinkingLevel: 'high' }`
    // given model `b` still has `high`.
    this.session(ref).config = { ...this.session(ref).config, ...model };
    this.report(ref);
  }

  async setSessionThinkingLevel(ref: SessionRef, thinkingLevel: string): Promise<void> {
    this.calls.push(['setSessionThinkingLevel', ref, thinkingLevel]);
    this.session(ref).config = { ...this.session(ref).config, thinkingLevel };
    this.report(ref);
  }

  async renameSession(ref: SessionRef, title: string): Promise<void> {
    this.change(ref, { title });
  }

  async archiveSession(ref: SessionRef): Promise<void> {
    this.change(ref, { archivedAt: now() });
  }

  async unarchiveSession(ref: SessionRef): Promise<void> {
    const session = this.session(ref);
    // The key itself is taken out, which a merge through `change` couldn't do. Unlike there,
    // `updatedAt` stays as it was.
    const { archivedAt: _archivedAt, ...record } = session.record;
    session.record = record;
    this.report(ref);
  }

  async reloadSession(ref: SessionRef): Promise<void> {
    this.calls.push(['reloadSession', ref]);
  }

  async compactSession(ref: SessionRef, customInstructions?: string): Promise<void> {
    this.calls.push(['compactSession', ref, customInstructions]);
    const summary = { kind: 'message', role: 'compactionSummary', text: 'Summary', id: randomUUID() } as const;
    // The summary is added at the end and the older items stay. No report is sent.
    this.session(ref).transcript.push({ ...summary, createdAt: now() });
  }

  async restSession(ref: SessionRef): Promise<void> {
    this.calls.push(['restSession', ref]);
  }

  async getSessionCommands(ref: SessionRef): Promise<SessionCommand[]> {
    return [...this.session(ref).commands];
  }

  async getSessionFilePath(_ref: SessionRef): Promise<string | undefined> {
    return undefined;
  }

  async getSessionSchemaInfo(_ref: SessionRef): Promise<{ writtenByNewerRuntime: boolean }> {
    return { writtenByNewerRuntime: false };
  }

  async generateThreadTitle(): Promise<string | undefined> {
    return undefined;
  }

  async getTranscript(ref: SessionRef): Promise<DriverTranscriptItem[]> {
    return [...this.session(ref).transcript];
  }

  /**
   * Resolves as soon as the run has begun, not when it ends. The promise is wrapped in an object
   * because an async function that returned it bare would wait for it.
   */
  async beginUserMessage(ref: SessionRef, message: UserMessageInput): Promise<{ completion: Promise<void> }> {
    this.calls.push(['beginUserMessage', ref, message]);
    const session = this.session(ref);
    session.transcript.push({ kind: 'message', id: randomUUID(), role: 'user', createdAt: now(), ...message });
    const completion = new Promise<void>((resolve, reject) => {
      // A promise's executor runs at once, so `run` is set before `change` reports, and that
      // report already names the running run.
      session.run = { id: randomUUID(), end: { resolve, reject } };
    });
    // Marks a rejection as handled, so a failed run that nobody awaits doesn't end the test
    // process. Whoever awaits `completion` still gets the error.
    completion.catch(() => undefined);
    this.change(ref, { status: 'running' });
    return { completion };
  }

  async sendUserMessage(ref: SessionRef, message: UserMessageInput): Promise<void> {
    // Waits for the whole run: a test has to call `endRun` before it awaits this, or it never
    // continues.
    const { completion } = await this.beginUserMessage(ref, message);
    await completion;
  }

  async replaceQueuedMessages(ref: SessionRef, messages: readonly SessionQueuedMessage[]): Promise<void> {
    this.calls.push(['replaceQueuedMessages', ref, messages]);
    this.session(ref).queue = messages;
    this.report(ref);
  }

  async holdQueuedMessages(ref: SessionRef, from?: string): Promise<void> {
    this.calls.push(['holdQueuedMessages', ref, from]);
  }

  async cancelCurrentRun(ref: SessionRef): Promise<void> {
    this.calls.push(['cancelCurrentRun', ref]);
    // A cancelled run ends like a finished one: `runCompleted` is sent, the status becomes `idle`
    // and `completion` resolves.
    this.endRun(ref);
  }

  async respondToHostUiRequest(ref: SessionRef, response: unknown): Promise<void> {
    this.calls.push(['respondToHostUiRequest', ref, response]);
  }

  /**
   * The session needn't exist, so one can subscribe ahead of it. Listeners form a set: the same
   * function subscribed twice is called once, and one unsubscribe removes it.
   */
  subscribe(ref: SessionRef, listener: SessionEventListener): () => void {
    const key = sessionKey(ref);
    const listeners = this.listeners.get(key) ?? new Set();
    this.listeners.set(key, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  async validateForkSession(ref: SessionRef): Promise<void> {
    // The lookup is the whole check: it rejects for an unknown session and accepts any other.
    this.session(ref);
  }

  async forkSession(ref: SessionRef, options: ForkOptions): Promise<{ snapshot: SessionSnapshot }> {
    this.calls.push(['forkSession', ref, options]);
    const source = this.session(ref);
    // Of the options only the target workspace counts. The fork gets the title and the full
    // transcript, but starts idle with an empty config and queue.
    const fork = this.addSession(options.targetWorkspace.workspaceId, { title: source.record.title });
    this.session(fork).transcript.push(...source.transcript);
    return { snapshot: this.snapshot(fork) };
  }

  async moveSession(ref: SessionRef, target: WorkspaceRef): Promise<{ ref: SessionRef; config?: SessionConfig }> {
    const session = this.session(ref);
    const targetRef = { workspaceId: target.workspaceId, sessionId: ref.sessionId };
    // The same session object goes on under the new key, with its transcript, queue and any open
    // run. Listeners stay under the old key and no event is sent, so the caller has to subscribe
    // to the new reference.
    session.record = { ...session.record, sessionRef: targetRef, workspaceId: target.workspaceId };
    this.sessions.delete(sessionKey(ref));
    this.sessions.set(sessionKey(targetRef), session);
    this.unfinishedMoves.push({ sourceRef: ref, targetRef });
    return { ref: targetRef, config: session.config };
  }

  async finishSessionMove(source: SessionRef): Promise<void> {
    this.calls.push(['finishSessionMove', source]);
    // Compared by key, since the caller's reference may be another object. A move that isn't in
    // the list is passed over.
    const index = this.unfinishedMoves.findIndex((move) => sessionKey(move.sourceRef) === sessionKey(source));
    if (index >= 0) this.unfinishedMoves.splice(index, 1);
  }

  async recoverSessionMoves(): Promise<{ sourceRef: SessionRef; targetRef: SessionRef }[]> {
    return [...this.unfinishedMoves];
  }

  async getSessionTree(_ref: SessionRef): Promise<SessionTree> {
    return this.tree;
  }

  async navigateSessionTree(ref: SessionRef, entryId: string): Promise<SessionTreeNavigationResult> {
    this.calls.push(['navigateSessionTree', ref, entryId]);
    return this.navigation;
  }

  async close(): Promise<void> {
    // Only the subscriptions end; sessions and `calls` can still be looked at afterwards.
    this.listeners.clear();
  }
}

/**
 * The entries live in this closure and are reached through the four methods alone. Changes build a
 * new array, so a list given out earlier stays as it was.
 */
function createWorktreeCatalog(): WorktreeCatalog {
  let entries: WorktreeCatalogEntry[] = [];
  return {
    async listWorktrees(workspaceId) {
      return { worktrees: entries.filter((entry) => !workspaceId || entry.workspaceId === workspaceId) };
    },
    async replaceWorkspaceWorktrees(workspaceId, next) {
      // Entries of other workspaces stay. An empty `next` clears the workspace, which
      // `removeWorkspace` relies on.
      entries = [...entries.filter((entry) => entry.workspaceId !== workspaceId), ...next];
    },
    async upsertWorktree(next) {
      // Both ids have to match, so one worktree id may stand under two workspaces; `getWorktree`
      // then finds the earlier entry. A replaced entry moves to the end.
      const isSame = (entry: WorktreeCatalogEntry) =>
        entry.worktreeId === next.worktreeId && entry.workspaceId === next.workspaceId;
      entries = [...entries.filter((entry) => !isSame(entry)), next];
    },
    async getWorktree(worktreeId) {
      return entries.find((entry) => entry.worktreeId === worktreeId);
    },
  };
}

function now(): string {
  return new Date().toISOString();
}
