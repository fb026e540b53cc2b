import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ComposerAttachment } from '../../common/composer.ts';
import type { CommandCompatibilityRecord } from '../../common/extension-ui.ts';
import type { RuntimeSnapshot, SessionConfig } from '../../common/runtime.ts';
import {
  type AppLanguage,
  createEmptyDesktopAppState,
  type DesktopAppState,
  sessionKey,
  type SessionRecord,
  type SessionRef,
  type StartupDiagnostic,
} from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import { SerialQueues } from '../../base/serial-queues.ts';
import type { RuntimeDriver, SessionEvent, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { changed, type Changes } from '../../common/changed.ts';
import { GitWorktreeManager } from './git-worktree-manager.ts';
import { HalfWrittenStore } from './half-written-store.ts';
import { JsonFileStore } from './json-file-store.ts';
import { tell } from './listeners.ts';
import { Openings } from './openings.ts';
import { type PendingAutoTitle, SessionMemories } from './session-memory.ts';
import { UiStateWriter } from './ui-state-writer.ts';

/** What the store asks of a window: whether the user can see it, and is looking at it. */
export interface StoreWindow {
  isDestroyed(): boolean;
  isMinimized(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
}

export interface DesktopAppStoreOptions {
  driver: RuntimeDriver;
  userDataDir: string;
  /** Folders named at launch. */
  initialWorkspacePaths: readonly string[];
  /** What went wrong while older settings were taken over; shown with the configuration. */
  configurationDiagnostics?: readonly string[];
  defaultLanguage?: AppLanguage;
  /** The managed service that a configuration without an address means. */
  defaultServiceUrl?: string;
  /** Names the git branches that earlier releases made for worktrees. */
  oldBranchPrefixes?: readonly string[];
  /** The application's active window. */
  getWindow?: () => StoreWindow | undefined;
  /** True while another window still shows the session: its extension dialogs then stay open. */
  shouldKeepSessionDialogs?: (session: SessionRef) => boolean;
  /**
   * Runs an action in the queue of requests that change the store. Work that waits for a model runs outside that
   * queue and applies its result through this.
   */
  runQueued?: RunQueued;
  /** Ends when the first window is drawn, which needs the whole machine: what nobody waits for begins then. */
  whenCalm?: () => Promise<void>;
}

type RunQueued = <Result>(action: () => Promise<Result>) => Promise<Result>;
export type StateListener = (state: DesktopAppState) => void;
export type SelectedTranscriptListener = (transcript: SelectedTranscript | null) => void;
export type SessionEventListener = (event: SessionEvent, state: DesktopAppState) => void | Promise<void>;
export type Unsubscribe = () => void;

/**
 * What reaches above the state. A call between the folders goes down only, so these two are handed in when the store is
 * made (`createStore`).
 */
export interface StoreHooks {
  /** Brings the application to where the user left it; never fails. */
  startUp(store: DesktopAppStore): Promise<void>;
  /** Applies an event of a session that was subscribed under the key. */
  handleSessionEvent(store: DesktopAppStore, event: SessionEvent, subscriptionKey: string): Promise<void>;
}

/**
 * The one owner of the application state. It holds what is known of every session, and tells its listeners about each
 * change.
 *
 * The class only holds the fields, looks things up in them and replaces the state. Whatever else happens is a function
 * that takes the store first, in the file of its subject. `state` and every record in it are replaced, never changed in
 * place, so whoever was handed one may keep it.
 */
export class DesktopAppStore {
  state: DesktopAppState;
  readonly driver: RuntimeDriver;
  readonly hooks: StoreHooks;

  readonly listeners = new Set<StateListener>();
  readonly selectedTranscriptListeners = new Set<SelectedTranscriptListener>();
  readonly sessionEventListeners = new Set<SessionEventListener>();
  /** The highest revision that listeners have seen. */
  publishRevision = 1;

  /** The tail of the chain of rebuilds; it never rejects. */
  refreshStateQueue: Promise<unknown> = Promise.resolve();
  /** How many rebuilds run now: an event of an unknown session starts none of its own meanwhile. */
  refreshStateDepth = 0;

  readonly sessions = new SessionMemories();
  /** Session events, by the key under which the session was subscribed. */
  readonly sessionEventQueues = new SerialQueues();
  /** Changes of what waits in a session's queue of messages, by session key. */
  readonly queuedMessageChanges = new SerialQueues();

  /** Reconciles, by workspace id or a pseudo id. */
  readonly externalChangeQueues = new SerialQueues();
  /** The modification times last seen, in ms; -1 for a missing file. */
  readonly settingsFileMtimes = new Map<string, number>();
  readonly configurationWatchers = new Map<string, { close(): void }>();
  configurationWatchTimer: NodeJS.Timeout | undefined;
  /** What the runtimes were last read with of the user's configuration; undefined when they have to be read again. */
  followedValues: string | undefined;
  readonly resourceConfigurationSignatures = new Map<string, string>();

  /** What was read of the agent runtime; `runtimes.ts` reads the rest when it is needed, or when there is time. */
  readonly runtimeByWorkspace = new Map<string, RuntimeSnapshot>();
  readonly runtimeLoads = new Map<string, Promise<void>>();
  /** The folders of projects that haven't answered yet (`silent-folders.ts`). */
  readonly silentFolders = new Set<string>();
  /** Whether a project's folder lies in a git repository, by workspace id, as it was found last. */
  readonly gitRecords = new Map<string, boolean>();
  /** The folders of projects that this start has left out (`held-projects.ts`). */
  readonly heldProjects = new Set<string>();
  /** What is being opened, and what isn't opened again by itself. */
  readonly openings: Openings;
  readonly extensionCommandCompatibilityByWorkspace = new Map<string, Map<string, CommandCompatibilityRecord>>();

  readonly defaultLanguage: AppLanguage;
  readonly defaultServiceUrl: string;
  readonly userDataDir: string;
  readonly uiStateFilePath: string;
  readonly worktreeRoot: string;
  readonly attachmentStore: JsonFileStore;
  readonly halfWritten: HalfWrittenStore;
  readonly worktreeManager: GitWorktreeManager;
  readonly configurationDiagnostics: readonly string[];
  readonly initialWorkspacePaths: readonly string[];
  readonly getWindow: () => StoreWindow | undefined;
  readonly shouldKeepSessionDialogs: (session: SessionRef) => boolean;
  readonly runQueued: RunQueued;
  readonly whenCalm: () => Promise<void>;

  /** The session whose draft an extension set last. */
  composerDraftSyncTarget: SessionRef | undefined;
  /** The highest draft nonce handed out. */
  composerDraftProjectionNonce = 0;
  readonly uiStateWriter = new UiStateWriter();
  /** What waits to be written, by session key: a write may fail. */
  readonly unsavedAttachments = new Map<string, readonly ComposerAttachment[]>();
  /** Why the last save failed, until one works. */
  saveProblem: string | undefined;
  saveRetryTimer: NodeJS.Timeout | undefined;
  orchestrationSupervisionTimer: NodeJS.Timeout | undefined;
  scheduledOrchestrationSupervisionRunAt: string | undefined;
  /** Rises with every selection; a load that began under an older one changes nothing. */
  selectionEpoch = 0;

  private initialization: Promise<void> | undefined;

  /** Starts nothing and writes nothing: that begins with `initialize`. */
  constructor(options: DesktopAppStoreOptions, hooks: StoreHooks) {
    this.hooks = hooks;
    this.driver = options.driver;
    this.userDataDir = options.userDataDir;
    this.configurationDiagnostics = options.configurationDiagnostics ?? [];
    this.state = createEmptyDesktopAppState(options.defaultLanguage);
    this.defaultLanguage = this.state.language;
    this.defaultServiceUrl = options.defaultServiceUrl ?? '';
    this.worktreeManager = new GitWorktreeManager(options.driver.worktrees, {
      oldBranchPrefixes: options.oldBranchPrefixes ?? [],
      isTrusted: (folder) => this.isTrusted(folder),
    });
    this.openings = new Openings(join(options.userDataDir, 'opening'));
    this.worktreeRoot = join(options.userDataDir, 'worktrees');
    this.uiStateFilePath = join(options.userDataDir, 'ui-state.json');
    const report = (message: string) => this.addDiagnostics([{ scope: 'application', message }]);
    this.attachmentStore = new JsonFileStore(options.userDataDir, 'attachments', report);
    this.halfWritten = new HalfWrittenStore(options.userDataDir, report);
    this.initialWorkspacePaths = options.initialWorkspacePaths;
    this.getWindow = options.getWindow ?? (() => undefined);
    this.shouldKeepSessionDialogs = options.shouldKeepSessionDialogs ?? (() => false);
    this.runQueued = options.runQueued ?? ((action) => action());
    this.whenCalm = options.whenCalm ?? (() => Promise.resolve());
  }

  /** The first call starts the application's state; every call waits for that one start. It never fails. */
  initialize(): Promise<void> {
    this.initialization ??= this.hooks.startUp(this);
    return this.initialization;
  }

  // Looking up

  async getState(): Promise<DesktopAppState> {
    await this.initialize();
    return this.state;
  }

  getWorkspacePath(workspaceId: string): string | undefined {
    return this.state.workspaces.find((workspace) => workspace.id === workspaceId)?.path;
  }

  /** Whether git may work in a project's folder. One whose drive doesn't answer counts as untrusted just then. */
  isTrusted(path: string): boolean {
    return !this.silentFolders.has(path) && this.driver.runtimeSupervisor.isProjectTrusted({ path });
  }

  /** The path itself, when a loaded skill of the workspace lies there: only such a path is opened for a page. */
  getSkillFilePath(workspaceId: string, filePath: string): string | undefined {
    return this.runtimeByWorkspace.get(workspaceId)?.skills.find((skill) => skill.filePath === filePath)?.filePath;
  }

  getExtensionFilePath(workspaceId: string, filePath: string): string | undefined {
    return this.runtimeByWorkspace.get(workspaceId)?.extensions.find((extension) => extension.path === filePath)?.path;
  }

  selectedSessionRef(): SessionRef | undefined {
    const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = this.state;
    return workspaceId && sessionId ? { workspaceId, sessionId } : undefined;
  }

  /** Empty when no session is selected. */
  currentSelectedSessionKey(): string {
    const selected = this.selectedSessionRef();
    return selected ? sessionKey(selected) : '';
  }

  /** Whatever view is shown. */
  isSelectedSession(session: SessionRef): boolean {
    const { selectedWorkspaceId, selectedSessionId } = this.state;
    return selectedWorkspaceId === session.workspaceId && selectedSessionId === session.sessionId;
  }

  findSessionRecord(session: SessionRef): SessionRecord | undefined {
    return this.state.workspaces
      .find((workspace) => workspace.id === session.workspaceId)
      ?.sessions.find((record) => record.id === session.sessionId);
  }

  /** Where the session is now: it may have moved to another project since a request named it. */
  whereIsNow(session: SessionRef): SessionRef {
    if (this.findSessionRecord(session)) return session;
    const home = this.state.workspaces.find(({ sessions }) => sessions.some(({ id }) => id === session.sessionId));
    // One that was removed is refused what is sent, and keeps what was typed.
    return home ? { ...session, workspaceId: home.id } : session;
  }

  workspaceRefFromState(workspaceId: string | undefined): WorkspaceRef | undefined {
    const record = this.state.workspaces.find((workspace) => workspace.id === workspaceId);
    return record && { workspaceId: record.id, path: record.path, displayName: record.name };
  }

  /** Stands for the user's own settings wherever the driver wants a workspace. */
  userSettingsWorkspace(): WorkspaceRef {
    return { workspaceId: '__user_settings__', path: this.driver.configStore.home, displayName: 'User settings' };
  }

  // Changing and telling

  /** Replaces the state by a changed copy of the next revision. A field given as `undefined` is taken away. */
  changeState(changes: Changes<DesktopAppState>): void {
    this.state = changed(this.state, { ...changes, revision: this.state.revision + 1 });
  }

  /** Hands the state to every listener, under a revision above all that were published before. */
  emit(): DesktopAppState {
    this.publishRevision = Math.max(this.publishRevision, this.state.revision) + 1;
    const state: DesktopAppState = { ...this.state, revision: this.publishRevision };
    this.state = state;
    for (const listener of this.listeners) tell('state', () => listener(state));
    return state;
  }

  /** What was found damaged or missing stands at the top of the window until the program ends. */
  addDiagnostics(found: readonly StartupDiagnostic[]): void {
    const known = this.state.startupDiagnostics;
    const news = found.filter((one) => !known.some((other) => isDeepStrictEqual(one, other)));
    if (news.length === 0) return;
    this.changeState({ startupDiagnostics: [...known, ...news] });
    this.emit();
  }

  // What is remembered of a session

  clearSessionError(session: SessionRef): void {
    this.sessions.of(session).error = undefined;
  }

  /** Keeps only a configuration that says something. */
  updateSessionConfig(session: SessionRef, config: SessionConfig | undefined): void {
    const saysSomething = config?.provider || config?.modelId || config?.thinkingLevel;
    this.sessions.of(session).config = saysSomething ? config : undefined;
  }

  setPendingAutoTitle(session: SessionRef, title: PendingAutoTitle): void {
    this.clearPendingAutoTitle(session);
    this.sessions.of(session).live.autoTitle = title;
  }

  clearPendingAutoTitle(session: SessionRef): void {
    const { live } = this.sessions.of(session);
    const pending = live.autoTitle;
    live.autoTitle = undefined;
    pending?.cancel();
  }
}
