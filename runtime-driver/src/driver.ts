/*
 * Keeps conversation threads as one `.jsonl` file each under `sessions/<workspaceId>/`, alongside
 * a catalog that lists workspaces and threads, and offers the operations on both. Most calls name
 * a thread by a ref, get its `ThreadSession` through `thread()`, which loads it at first need, and
 * hand the work to it. What a thread reports as changed comes back through `record` and becomes
 * its catalog entry. What other processes wrote to the files is found by comparing file sizes with
 * the catalog in `reconcileWorkspace`. A workspace has to be in the catalog before threads can be
 * created or loaded in it, and a thread has to be open before it can be subscribed to.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { GIVEN_UP } from './agent/agent-session.ts';
import { createTitle } from './agent/title.ts';
import type { Catalog, JsonCatalogStore, SessionRecord } from './catalog.ts';
import {
  relocated,
  withFoundSessions,
  withMove,
  withoutMove,
  sessionsOf,
  withoutWorkspace,
  withSession,
  withWorkspace,
  withWorkspaceName,
} from './catalog-changes.ts';
import { messageOf } from './caught-errors.ts';
import { findWorkspaces } from './sessions/find-workspaces.ts';
import type { ConfigStore, CredentialStore } from './config.ts';
import { createKeyGuard } from './config/key-guard.ts';
import type { ModelSource, ResourceSource } from './internal.ts';
import { forkPointOf, forkTitle } from './sessions/fork.ts';
import type { PictureWork } from './sessions/picture-work.ts';
import { Pictures } from './sessions/pictures.ts';
import { SessionFile } from './sessions/session-file.ts';
import { previewOf, treeOf } from './sessions/transcript.ts';
import { type ReadingWork, readingWork } from './reading-work.ts';
import { createRuntimeSupervisor } from './supervisor.ts';
import { TaskSession } from './task-session.ts';
import type { TaskSessionOptions } from './task-session.ts';
import { ThreadSession } from './thread-session.ts';
import type { ThreadSurroundings } from './thread-session.ts';
import { sessionKey } from './types.ts';
import type {
  BuiltinSkill,
  CatalogSession,
  CatalogWorkspace,
  DriverTranscriptItem,
  EndOfRun,
  ExtensionFactory,
  ForkOptions,
  HostUiResponse,
  NewSessionOptions,
  PromptedSession,
  RuntimeDriver,
  RuntimeSupervisor,
  SessionCommand,
  SessionConfig,
  SessionEventListener,
  SessionQueuedMessage,
  SessionRef,
  SessionSnapshot,
  SessionTree,
  SessionTreeNavigationResult,
  TitleRequest,
  UserMessageInput,
  WorkspaceRef,
  WorktreeCatalog,
} from './types.ts';
import { patientlySync } from './patiently.ts';

/**
 * What is left out gets its default in the driver's constructor: `surface` becomes 'desktop',
 * `hasWindow` becomes true and `readingWork` falls back to the imported one. Without
 * `beforePrompt` no prompt is refused by it.
 */
export interface DriverOptions {
  catalogStorage: JsonCatalogStore;
  configStore: ConfigStore;
  credentialStore: CredentialStore;
  /**
   * The driver class doesn't read this itself. It reaches the runtime with the whole options
   * object, through `createRuntimeSupervisor`, so a caller who passes its own `parts` has to see
   * to it there.
   */
  builtinSkills: readonly BuiltinSkill[];
  /** Where it is kept which built-in skills are switched off. */
  builtinSkillSettingsPath: string;
  /** An administrator chooses the models: providers configured here count for nothing. */
  managedModels: boolean;
  /** Sees the session before each prompt. A throw refuses the prompt; what is returned hears how the run ended. */
  beforePrompt?(session: PromptedSession): Promise<void | EndOfRun>;
  /** The application's own extensions, loaded in every session. */
  extensionFactories?: readonly ExtensionFactory[];
  /** Names for them, in the same order. */
  inlineExtensionMetadata?: readonly { displayName: string; description: string }[];
  /** Does what takes long with pictures, in a process of its own; otherwise it is done here. */
  pictureWork?: PictureWork;
  /** Reads what strangers wrote, in a process of its own; otherwise it is done here. */
  readingWork?: ReadingWork;
  /** What a reader sees of a prompt, to which an application may add what only models read. */
  promptLine?: (prompt: string) => string;
  /** Asked first for a title. */
  generateThreadTitleOverride?(workspace: WorkspaceRef, request: TitleRequest): Promise<string | undefined>;
  /** How this program calls itself to others that want the same thread. */
  surface?: string;
  /** False where nobody can answer an extension's questions. */
  hasWindow?: boolean;
}

/** The parts of the driver that know models and files of settings. */
export interface DriverParts {
  supervisor: RuntimeSupervisor;
  models: ModelSource;
  resources: ResourceSource;
}

/**
 * Stands in wherever a title is missing or blank: at creation, on renaming, and in the catalog
 * entry of a file without a title.
 */
const UNTITLED = 'New thread';

/**
 * Holds the loaded threads of this process in two maps under the same `sessionKey`. `threads` has
 * promises and also covers threads still being loaded; `open` has the finished objects, for calls
 * that must answer without waiting or must not load anything. Whoever removes or renames a key has
 * to do it in both, or one map hands out a thread that the other no longer knows.
 */
export class CorvelaneSdkDriver implements RuntimeDriver {
  readonly configStore: ConfigStore;
  readonly credentialStore: CredentialStore;
  readonly runtimeSupervisor: RuntimeSupervisor;
  readonly worktrees: WorktreeCatalog;
  readonly pictures: Pictures;
  private readonly options: DriverOptions;
  private readonly catalog: JsonCatalogStore;
  private readonly models: ModelSource;
  private readonly sessionsFolder: string;
  private readonly surroundings: ThreadSurroundings;
  /**
   * Promises rather than threads, so that two calls arriving while a file is still being read
   * share one `ThreadSession` instead of each making its own for the same file.
   */
  private readonly threads = new Map<string, Promise<ThreadSession>>();
  /** Those of `threads` that are ready. */
  private readonly open = new Map<string, ThreadSession>();
  /** What was found in the folders of threads and isn't in the list yet, and the write that will change that. */
  private readonly foundChanges: ((catalog: Catalog) => Catalog)[] = [];
  /**
   * Set while a write is scheduled but hasn't begun; callers in that time share it.
   */
  private foundWrite: Promise<void> | undefined;

  /** Starts nothing and writes nothing. */
  constructor(options: DriverOptions, parts: DriverParts = createRuntimeSupervisor(options)) {
    this.options = options;
    this.configStore = options.configStore;
    this.credentialStore = options.credentialStore;
    this.catalog = options.catalogStorage;
    this.worktrees = options.catalogStorage.worktrees;
    this.runtimeSupervisor = parts.supervisor;
    this.models = parts.models;
    this.sessionsFolder = join(options.configStore.home, 'sessions');
    // Only installs the function; the folder is searched when the catalog calls it, which keeps
    // the constructor free of reading here.
    this.catalog.findWorkspaces = () => findWorkspaces(this.sessionsFolder);
    this.pictures = new Pictures(join(this.sessionsFolder, 'pictures'), options.pictureWork);
    this.surroundings = {
      models: parts.models,
      resources: parts.resources,
      pictures: this.pictures,
      reading: options.readingWork ?? readingWork,
      keys: createKeyGuard(options.credentialStore),
      surface: options.surface ?? 'desktop',
      hasWindow: options.hasWindow ?? true,
      // Being async, this turns a synchronous throw of the hook into a rejection and an absent
      // hook into a resolved undefined, so the thread has one form to deal with.
      beforePrompt: async (session) => options.beforePrompt?.(session),
      onChange: (thread) => this.record(thread),
    };
  }

  // Catalog

  /** What the user has to know of the list of projects. */
  get catalogProblem(): string | undefined {
    return this.catalog.problem;
  }

  async listWorkspaces(): Promise<CatalogWorkspace[]> {
    // Copies, so that a caller who changes a returned workspace doesn't change the catalog's own
    // object.
    return this.catalog.read().workspaces.map((workspace) => ({ ...workspace }));
  }

  async listSessions(): Promise<CatalogSession[]> {
    return this.toCatalogSessions(this.catalog.read().sessions);
  }

  async syncWorkspace(
    path: string,
    displayName?: string,
  ): Promise<{ workspace: WorkspaceRef; sessions: CatalogSession[] }> {
    const folder = resolve(path);
    const name = displayName?.trim();
    // Used twice: first on the catalog as read, to see whether anything would change, then inside
    // `update` on the catalog handed in there. It must therefore depend on nothing but its
    // argument and the two constants.
    const add = (catalog: Catalog) => withWorkspace(catalog, folder, name);
    // At every start all known folders come by here, and taking the lock for each would be felt.
    const catalog = this.catalog.read();
    // The comparison is by identity. It saves the write only as long as `withWorkspace` returns
    // the very same object when the folder is already listed and nothing about it changes.
    if (add(catalog) !== catalog) this.catalog.update(add);
    const workspace = this.catalog.read().workspaces.find((other) => other.path === folder);
    if (!workspace) throw new Error(`The folder could not be added: ${folder}`);
    const { workspaceId } = workspace;
    await this.reconcileWorkspace(workspaceId);
    // Read again, because the reconciliation just awaited may have replaced the catalog.
    const sessions = sessionsOf(this.catalog.read(), workspaceId);
    return {
      workspace: { workspaceId, path: folder, displayName: workspace.displayName },
      sessions: this.toCatalogSessions(sessions),
    };
  }

  /** Takes over what other processes did: new threads, longer ones, deleted ones. */
  async reconcileWorkspace(workspaceId: string): Promise<void> {
    // The catalog is read before the folder. A thread gets its entry only after its file exists,
    // so one created between the two reads may be found without an entry but can't be mistaken for
    // a deleted one.
    const known = new Map(sessionsOf(this.catalog.read(), workspaceId).map((record) => [record.sessionId, record]));
    const folder = join(this.sessionsFolder, workspaceId);
    // A folder that can't be read, or is not there yet, says nothing about its threads.
    const names = await readdir(folder).catch(() => undefined);
    // Returning here matters: going on with an empty set of names would count all known threads as
    // gone and take them off the list.
    if (!names) return;
    // The session id is the file name without its ending: `abc.jsonl` gives `abc`, and `abc.txt`
    // is passed over.
    const found = new Set(names.flatMap((name) => (name.endsWith('.jsonl') ? [name.slice(0, -'.jsonl'.length)] : [])));
    const changed: SessionRecord[] = [];
    for (const sessionId of found) {
      const path = join(folder, `${sessionId}.jsonl`);
      const record = known.get(sessionId);
      // A file deleted between listing the folder and this call gives undefined. It is skipped but
      // stays in `found`, so its entry remains until a later pass no longer sees the name.
      const size = await stat(path).then(
        (stats) => stats.size,
        () => undefined,
      );
      // An empty file that nobody knows is a thread whose beginning was killed.
      if (size === undefined || size === (record?.fileSize ?? 0)) continue;
      // An equal size is taken to mean no change, which avoids opening the file. With a listed
      // `fileSize` of 4096, a file of 4096 bytes is skipped and one of 5000 is read; a file
      // without an entry is compared with 0.
      const ref = { workspaceId, sessionId };
      const thread = this.open.get(sessionKey(ref));
      // A running thread of this process is left alone; its own changes reach the catalog through
      // `onChange`.
      if (thread?.isRunning) continue;
      try {
        await thread?.file.refresh();
        // An open thread's file object is refreshed and used, so that the thread itself also sees
        // what was added. Only a thread that isn't open gets a `SessionFile` for the purpose, and
        // that one isn't kept in the maps.
        const file = thread?.file ?? (await SessionFile.open(path));
        // `===` binds tighter than `??`: an open thread's own flag decides, even when it is false,
        // and otherwise the listed status. A failure therefore outlives a re-read of the file.
        changed.push(recordOf(ref, file, thread?.hasFailed ?? record?.status === 'failed'));
      } catch (error) {
        // One unreadable file doesn't stop the others. Its old entry stays as it was, since its id
        // is in `found`, and its size will differ again at the next pass.
        console.warn(`[runtime-driver] ${messageOf(error)}`);
      }
    }
    const gone = [...known.keys()].filter((sessionId) => !found.has(sessionId));
    if (changed.length === 0 && gone.length === 0) return;
    await this.listFound((catalog) => withFoundSessions(catalog, workspaceId, changed, gone));
  }

  /** Hundreds of workspaces are looked through side by side: what is found by then is written at once. */
  private listFound(change: (catalog: Catalog) => Catalog): Promise<void> {
    this.foundChanges.push(change);
    // The first caller schedules the write and later ones only add their change and get the same
    // promise. If the write fails, all of them see the rejection.
    this.foundWrite ??= setImmediate().then(() => {
      // Cleared before the changes are taken out, all in one synchronous stretch. A change pushed
      // afterwards thus starts a new write instead of waiting on one that has already passed it
      // by.
      this.foundWrite = undefined;
      const changes = this.foundChanges.splice(0);
      // Each change works on the result of the one before, so three workspaces found together cost
      // one update of the catalog.
      this.catalog.update((catalog) => changes.reduce((next, one) => one(next), catalog));
    });
    return this.foundWrite;
  }

  async renameWorkspace(workspaceId: string, displayName: string): Promise<void> {
    this.catalog.update((catalog) => withWorkspaceName(catalog, workspaceId, displayName));
  }

  async removeWorkspace(workspaceId: string): Promise<void> {
    const threads = [...this.open.values()].filter((thread) => thread.ref.workspaceId === workspaceId);
    // Closed before the workspace leaves the list, so that anything a thread still records while
    // closing comes ahead of the removal. No session files are deleted here.
    await Promise.all(threads.map((thread) => this.closeThread(thread)));
    this.catalog.update((catalog) => withoutWorkspace(catalog, workspaceId));
  }

  // Threads

  async createSession({ workspaceId }: WorkspaceRef, options: NewSessionOptions = {}): Promise<SessionSnapshot> {
    const workspace = this.workspace(workspaceId);
    const defaults = this.models.defaults(workspace);
    const model = options.initialModel ?? defaults.model;
    const level = options.initialThinkingLevel ?? defaults.thinkingLevel;
    return this.addThread(workspace, [], (file) => {
      // These entries are the start of the new file. A title of blanks only trims to nothing and
      // becomes 'New thread'; model and level are written only if the caller or the defaults
      // supply one.
      file.append({ type: 'session_info', title: options.title?.trim() || UNTITLED });
      if (model) file.append({ type: 'model_change', provider: model.provider, modelId: model.modelId });
      if (level) file.append({ type: 'thinking_level_change', level });
    });
  }

  async openSession(ref: SessionRef): Promise<SessionSnapshot> {
    return (await this.thread(ref)).open();
  }

  async setSessionModel(ref: SessionRef, model: { provider: string; modelId: string }): Promise<void> {
    await (await this.thread(ref)).selectModel(model);
  }

  async setSessionThinkingLevel(ref: SessionRef, level: string): Promise<void> {
    await (await this.thread(ref)).selectThinkingLevel(level);
  }

  async renameSession(ref: SessionRef, title: string): Promise<void> {
    await this.changeFile(ref, (file) => file.append({ type: 'session_info', title: title.trim() || UNTITLED }));
  }

  async archiveSession(ref: SessionRef): Promise<void> {
    await this.changeFile(ref, (file) => file.mark({ type: 'archive', archivedAt: new Date().toISOString() }));
  }

  async unarchiveSession(ref: SessionRef): Promise<void> {
    // The null takes back an earlier archive mark; `recordOf` then leaves `archivedAt` out of the
    // entry.
    await this.changeFile(ref, (file) => file.mark({ type: 'archive', archivedAt: null }));
  }

  async reloadSession(ref: SessionRef): Promise<void> {
    await (await this.thread(ref)).reload();
  }

  async compactSession(ref: SessionRef, customInstructions?: string): Promise<void> {
    await (await this.thread(ref)).compact(customInstructions);
  }

  async getSessionCommands(ref: SessionRef): Promise<SessionCommand[]> {
    return (await this.thread(ref)).commands();
  }

  async getSessionFilePath(ref: SessionRef): Promise<string | undefined> {
    const path = this.pathOf(ref);
    // Asks the disk only. The thread is neither loaded nor looked up in the catalog.
    return existsSync(path) ? path : undefined;
  }

  async getSessionSchemaInfo(ref: SessionRef): Promise<{ writtenByNewerRuntime: boolean }> {
    return { writtenByNewerRuntime: (await this.thread(ref)).file.writtenByNewerRuntime };
  }

  async generateThreadTitle(workspace: WorkspaceRef, request: TitleRequest): Promise<string | undefined> {
    const given = await this.options.generateThreadTitleOverride?.(workspace, request);
    // Only undefined passes the request on to the model; anything else the override returns is
    // final.
    if (given !== undefined) return given;
    const signal = request.signal ?? new AbortController().signal;
    // Passed as a function, so no model is resolved until `createTitle` asks for one.
    const resolveModel = () => this.models.resolve(request.model, { workspace });
    return createTitle(request.prompt, resolveModel, signal, this.options.promptLine);
  }

  async getTranscript(ref: SessionRef): Promise<DriverTranscriptItem[]> {
    return (await this.thread(ref)).transcript();
  }

  /**
   * The completion travels inside an object because an async function that returned it bare would
   * adopt it, and the caller would wait for the end of the run instead of its beginning.
   */
  async beginUserMessage(ref: SessionRef, message: UserMessageInput): Promise<{ completion: Promise<void> }> {
    return (await this.thread(ref)).beginUserMessage(message);
  }

  async sendUserMessage(ref: SessionRef, message: UserMessageInput): Promise<void> {
    const { completion } = await this.beginUserMessage(ref, message);
    await completion;
  }

  async replaceQueuedMessages(ref: SessionRef, messages: readonly SessionQueuedMessage[]): Promise<void> {
    await (await this.thread(ref)).replaceQueue(messages);
  }

  async holdQueuedMessages(ref: SessionRef, from?: string): Promise<void> {
    (await this.thread(ref)).holdQueue(from);
  }

  async cancelCurrentRun(ref: SessionRef): Promise<void> {
    // Looks in `open` instead of calling `thread()`: a thread that isn't loaded has no run here to
    // cancel, and loading it for this would be wasted. The call then does nothing.
    await this.open.get(sessionKey(ref))?.cancel(GIVEN_UP);
  }

  async respondToHostUiRequest(ref: SessionRef, response: HostUiResponse): Promise<void> {
    this.open.get(sessionKey(ref))?.answerDialog(response);
  }

  subscribe(ref: SessionRef, listener: SessionEventListener): () => void {
    // Has to return the unsubscribe function at once, so it can't wait for a thread to load.
    // `openSession` or `createSession` must have finished first.
    const thread = this.open.get(sessionKey(ref));
    if (!thread) throw new Error(`Open the thread ${sessionKey(ref)} before listening to it.`);
    return thread.subscribe(listener);
  }

  // Fork, move, tree

  async validateForkSession(ref: SessionRef, options: ForkOptions): Promise<void> {
    // Answers only by throwing. The fork point is worked out as in `forkSession` and dropped, and
    // nothing is written.
    this.workspace(options.targetWorkspace.workspaceId);
    forkPointOf((await this.thread(ref)).file.branch(), options);
  }

  async forkSession(
    ref: SessionRef,
    options: ForkOptions,
  ): Promise<{ snapshot: SessionSnapshot; selectedText?: string }> {
    const target = this.workspace(options.targetWorkspace.workspaceId);
    const { file } = await this.thread(ref);
    const { entries, selectedText } = forkPointOf(file.branch(), options);
    // The copied entries come first and these after them, so the fork starts with its own title
    // and with the model and level that the source file reports now, wherever in the thread the
    // fork point lies.
    const snapshot = this.addThread(target, entries, (fork) => {
      fork.append({ type: 'session_info', title: forkTitle(file.title) });
      if (file.model) fork.append({ type: 'model_change', ...file.model });
      if (file.thinkingLevel) fork.append({ type: 'thinking_level_change', level: file.thinkingLevel });
    });
    return { snapshot, ...(selectedText === undefined ? {} : { selectedText }) };
  }

  /** The move is written down first, so that a crash at any point leaves the thread in one place and known there. */
  async moveSession(ref: SessionRef, target: WorkspaceRef): Promise<{ ref: SessionRef; config?: SessionConfig }> {
    const workspace = this.workspace(target.workspaceId);
    const thread = await this.thread(ref);
    const targetRef = { workspaceId: workspace.workspaceId, sessionId: ref.sessionId };
    // Moving a thread to where it already is must stop here; otherwise the steps below would
    // delete its new map entries' key and note a move from a place to itself.
    if (sessionKey(ref) === sessionKey(targetRef)) return { ref, config: thread.config };
    const sourceRef = { ...ref };
    // The thread runs this callback and takes its new ref, workspace and path from the result.
    // Nothing inside awaits, so no other call in this process sees the file moved but the maps
    // unchanged.
    await thread.relocate(async () => {
      this.catalog.update((catalog) => withMove(catalog, sourceRef, targetRef));
      try {
        mkdirSync(dirname(this.pathOf(targetRef)), { recursive: true });
        patientlySync(() => renameSync(this.pathOf(ref), this.pathOf(targetRef)));
      } catch (error) {
        // The file is still at its old place, so the noted move is withdrawn before the error goes
        // on. Catalog entry and maps haven't been touched yet.
        this.catalog.update((catalog) => withoutMove(catalog, sourceRef));
        throw error;
      }
      this.catalog.update((catalog) => relocated(catalog, sourceRef, targetRef));
      // The same thread object goes on under the new key. Left under the old one, it would still
      // be handed out for a ref that the catalog no longer lists.
      this.threads.delete(sessionKey(ref));
      this.open.delete(sessionKey(ref));
      this.threads.set(sessionKey(targetRef), Promise.resolve(thread));
      this.open.set(sessionKey(targetRef), thread);
      return { ref: targetRef, workspace, path: this.pathOf(targetRef) };
    });
    return { ref: targetRef, config: thread.config };
  }

  async finishSessionMove(source: SessionRef): Promise<void> {
    this.catalog.update((catalog) => withoutMove(catalog, source));
  }

  async recoverSessionMoves(): Promise<{ sourceRef: SessionRef; targetRef: SessionRef }[]> {
    const { moves } = this.catalog.read();
    if (moves.length === 0) return [];
    // The target file tells how far a move got. If the process ended after the move was noted but
    // before the rename, there is no such file and the move is dropped; if it ended after the
    // rename, the file is there and the entry is relocated now.
    const made = moves.filter((move) => existsSync(this.pathOf(move.targetRef)));
    this.catalog.update((catalog) => {
      let next: Catalog = { ...catalog, moves: made };
      for (const move of made) next = relocated(next, move.sourceRef, move.targetRef);
      return next;
    });
    return made.map((move) => ({ ...move }));
  }

  async getSessionTree(ref: SessionRef): Promise<SessionTree> {
    const { file } = await this.thread(ref);
    // Takes in first what was added to the file since it was last read, so that the tree isn't
    // drawn from an old state.
    await file.refresh();
    return treeOf(file.entries, file.leafId, this.options.promptLine);
  }

  async navigateSessionTree(
    ref: SessionRef,
    targetId: string,
    options: { summarize: boolean; customInstructions?: string },
  ): Promise<SessionTreeNavigationResult> {
    return (await this.thread(ref)).navigate(targetId, options);
  }

  /** Work for a model outside any thread. Whoever creates it disposes of it. */
  async createTaskSession(options: TaskSessionOptions): Promise<{ session: TaskSession }> {
    const { models } = this;
    const { keys, reading } = this.surroundings;
    const { pictureWork } = this.options;
    // Asked once, at creation; the task session gets the answer as a plain value. It isn't entered
    // in the maps either, so `close()` doesn't reach it.
    const trusted = this.runtimeSupervisor.isProjectTrusted(options.workspace);
    return { session: await TaskSession.create(options, { models, keys, reading, trusted, pictureWork }) };
  }

  async close(): Promise<void> {
    // The spread makes a copy of the list first, because `closeThread` removes entries from `open`
    // while the others are still closing.
    await Promise.all([...this.open.values()].map((thread) => this.closeThread(thread)));
  }

  /**
   * Not async, so that the refusal is visible at once: undefined means the thread is busy and
   * stays open. A promise means it is closing, or wasn't open to begin with.
   */
  restSession(ref: SessionRef): Promise<void> | undefined {
    const key = sessionKey(ref);
    const thread = this.open.get(key);
    if (!thread) return Promise.resolve();
    if (thread.isBusy) return undefined;
    // First, so that whoever needs it from here on reads it anew.
    this.threads.delete(key);
    this.open.delete(key);
    return thread.close();
  }

  /** A thread that nobody has open isn't kept open for this: whoever tidies up the list would fill the memory. */
  private async changeFile(ref: SessionRef, write: (file: SessionFile) => void): Promise<void> {
    // Has to be asked before `thread()`, which enters the key itself. A thread still being loaded
    // for someone else counts as open too.
    const wasOpen = this.threads.has(sessionKey(ref));
    const thread = await this.thread(ref);
    try {
      await thread.change(() => write(thread.file));
    } finally {
      // Also runs when the write fails. `isUsed` is asked afterwards because someone may have
      // taken up the thread during the change; if it is busy, `restSession` declines and it simply
      // stays.
      if (!wasOpen && !thread.isUsed) await this.restSession(ref);
    }
  }

  /**
   * Nothing is awaited between the lookup and the `set`, which is what guarantees a single load
   * per key.
   */
  private thread(ref: SessionRef): Promise<ThreadSession> {
    const key = sessionKey(ref);
    let thread = this.threads.get(key);
    if (!thread) {
      thread = this.findThread(ref).catch((error: unknown) => {
        // A failed load is forgotten, so the next call tries again. If it stayed in the map, that
        // one error would answer all later calls for the thread.
        this.threads.delete(key);
        throw error;
      });
      this.threads.set(key, thread);
    }
    return thread;
  }

  private async findThread(ref: SessionRef): Promise<ThreadSession> {
    const workspace = this.workspace(ref.workspaceId);
    const record = this.catalog
      .read()
      .sessions.find((other) => other.workspaceId === ref.workspaceId && other.sessionId === ref.sessionId);
    // The catalog decides, not the disk: a file without an entry isn't opened until a
    // reconciliation has listed it.
    if (!record) throw new Error('This conversation is no longer in the list.');
    const file = await SessionFile.open(this.pathOf(ref));
    // The status from the catalog is handed over so that an earlier failure is still known after
    // loading.
    return this.keep(new ThreadSession(this.surroundings, { ...ref }, workspace, file, record.status === 'failed'));
  }

  /**
   * Shared by creating and forking. The file is written completely before the thread enters the
   * maps and the catalog, so a failure in `write` leaves no entry behind; the file is discarded
   * and the error goes on. All of it is synchronous, and the snapshot is returned directly.
   */
  private addThread(
    workspace: WorkspaceRef,
    entries: Parameters<typeof SessionFile.create>[2],
    write: (file: SessionFile) => void,
  ): SessionSnapshot {
    const ref = { workspaceId: workspace.workspaceId, sessionId: randomUUID() };
    const file = SessionFile.create(this.pathOf(ref), { id: ref.sessionId, cwd: workspace.path }, entries);
    try {
      write(file);
      file.release();
    } catch (error) {
      file.discard();
      throw error;
    }
    const thread = this.keep(new ThreadSession(this.surroundings, ref, workspace, file));
    this.threads.set(sessionKey(ref), Promise.resolve(thread));
    this.record(thread);
    return thread.snapshot();
  }

  private keep(thread: ThreadSession): ThreadSession {
    this.open.set(sessionKey(thread.ref), thread);
    return thread;
  }

  private async closeThread(thread: ThreadSession): Promise<void> {
    // Closed first and removed afterwards, the reverse of `restSession`: until closing has
    // finished, callers still get this thread and no second one is made for its file.
    await thread.close();
    this.threads.delete(sessionKey(thread.ref));
    this.open.delete(sessionKey(thread.ref));
  }

  private record({ ref, file, hasFailed }: ThreadSession): void {
    // Worked out before the update, so the callback only puts a finished entry in place.
    const record = recordOf(ref, file, hasFailed);
    this.catalog.update((catalog) => withSession(catalog, record));
  }

  private workspace(workspaceId: string): WorkspaceRef {
    const workspace = this.catalog.read().workspaces.find((other) => other.workspaceId === workspaceId);
    if (!workspace) throw new Error('This project is no longer in the list. Add its folder again.');
    return { workspaceId, path: workspace.path, displayName: workspace.displayName };
  }

  private pathOf(ref: SessionRef): string {
    // `reconcileWorkspace` builds and takes apart the same form of name, so a change here has to
    // be made there too.
    return join(this.sessionsFolder, ref.workspaceId, `${ref.sessionId}.jsonl`);
  }

  /** Newest first; only a run of this process counts as running. */
  private toCatalogSessions(records: readonly SessionRecord[]): CatalogSession[] {
    // `toSorted` returns a new array and leaves the catalog's own order alone. Entries with equal
    // `updatedAt` keep their order.
    return records
      .toSorted((one, other) => (one.updatedAt < other.updatedAt ? 1 : one.updatedAt > other.updatedAt ? -1 : 0))
      .map(({ sessionId, workspaceId, title, updatedAt, archivedAt, previewSnippet, status }) => {
        const sessionRef = { workspaceId, sessionId };
        return {
          sessionRef,
          workspaceId,
          title,
          updatedAt,
          ...(archivedAt ? { archivedAt } : {}),
          ...(previewSnippet ? { previewSnippet } : {}),
          status: this.open.get(sessionKey(sessionRef))?.isRunning ? 'running' : status,
        };
      });
  }
}

/**
 * Builds the catalog entry from the file, the same way for a thread's own changes and for those
 * found on disk. Optional fields are left out when empty. `fileSize` is the size the file object
 * knows of, and the next reconciliation compares the disk with it: were it missing or wrong,
 * unchanged files would be read again.
 */
function recordOf({ workspaceId, sessionId }: SessionRef, file: SessionFile, hasFailed: boolean): SessionRecord {
  const preview = previewOf(file.branch());
  return {
    sessionId,
    workspaceId,
    title: file.title || UNTITLED,
    createdAt: file.header.createdAt,
    updatedAt: file.updatedAt,
    ...(file.archivedAt ? { archivedAt: file.archivedAt } : {}),
    ...(preview ? { previewSnippet: preview } : {}),
    status: hasFailed ? 'failed' : 'idle',
    fileSize: file.knownSize,
  };
}
