import { realpathSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { ShellPage } from '@corvelane/desktop-shell';
import type { DesktopEvents } from '../../common/desktop-requests.ts';
import type { TerminalRootSnapshot, TerminalSessionSnapshot, TerminalSize } from '../../common/services.ts';
import {
  appendTerminalReplay,
  emptyTerminalReplay,
  readTerminalReplay,
  type TerminalReplay,
} from '../../common/terminal-replay.ts';
import { TerminalOutput } from './terminal-output.ts';
import { loadPtyLibrary, resolveShell, startTerminalProcess, type TerminalProcess } from './terminal-process.ts';

const DEFAULT_TERMINAL_SIZE: TerminalSize = { cols: 80, rows: 24 };
const MAX_TERMINAL_SESSIONS_PER_ROOT = 8;
const MAX_TITLE_LENGTH = 80;
const UNLISTED_PROJECT = 'This project is no longer in the list.';

export interface TerminalServiceOptions {
  isPackaged: boolean;
  getWorkspacePath(workspaceId: string): string | undefined;
  getIntegratedTerminalShell(): string;
  /** Tells a page something; the promise ends when it has the message, or is gone. */
  send<Name extends TerminalEvent>(pageId: number, event: Name, payload: DesktopEvents[Name]): Promise<void>;
}

type TerminalEvent = 'onTerminalData' | 'onTerminalExit' | 'onTerminalError';
type Page = Pick<ShellPage, 'id' | 'isDestroyed'>;

/** Where terminals belong: a thread's tabs in one window. There is one only as long as it has tabs. */
interface TerminalRoot {
  rootKey: string;
  workspaceId: string;
  scopeId: string;
  ownerPageId: number;
  cwd: string;
  activeSessionId: string;
  sessions: readonly TerminalSession[];
}

interface TerminalSession {
  readonly id: string;
  readonly defaultTitle: string;
  readonly root: TerminalRoot;
  readonly output: TerminalOutput;
  shell: string;
  title: string;
  status: TerminalSessionSnapshot['status'];
  replay: TerminalReplay;
  ending: { exitCode?: number; signal?: number };
  size: TerminalSize;
  /** None once it has ended or could not be started. */
  process: TerminalProcess | undefined;
}

type Start = Awaited<ReturnType<TerminalService['prepareStart']>>;

/**
 * Shells in terminals, in tabs for each thread and window. They run on while nobody looks, until their tab, window or
 * project is closed. Every call names the page that asks: it owns the terminals that it made, and no other reaches them.
 */
export class TerminalService {
  private readonly options: TerminalServiceOptions;
  private readonly roots = new Map<string, TerminalRoot>();
  private lastNumber = 0;
  private isDisposed = false;

  constructor(options: TerminalServiceOptions) {
    this.options = options;
  }

  /** The thread's tabs as they are, or a first one. */
  async ensurePanel(page: Page, workspaceId: string, scopeId: string, size: TerminalSize) {
    const place = await this.findPlace(page, workspaceId, scopeId);
    const root = this.roots.get(place.rootKey);
    if (root) return this.snapshotOf(root);
    const start = await this.prepareStart();
    const madeMeanwhile = this.roots.get(place.rootKey);
    return madeMeanwhile ? this.snapshotOf(madeMeanwhile) : this.addSession(page, place, start, size);
  }

  async createSession(page: Page, workspaceId: string, scopeId: string, size: TerminalSize) {
    const place = await this.findPlace(page, workspaceId, scopeId);
    const start = await this.prepareStart();
    return this.addSession(page, this.roots.get(place.rootKey) ?? place, start, size);
  }

  async setActiveSession(page: Page, workspaceId: string, scopeId: string, terminalId: string) {
    const { root } = this.sessionOf(page, terminalId);
    if (root.workspaceId !== workspaceId || root.scopeId !== scopeId.trim())
      throw new Error(`Terminal session ${terminalId} does not belong to this thread`);
    root.activeSessionId = terminalId;
    return this.snapshotOf(root);
  }

  write(page: Page, terminalId: string, data: string): void {
    const session = this.sessionOf(page, terminalId);
    if (typeof data === 'string') session.process?.write(data);
  }

  /** All tabs stand in one place: those that aren't shown take its size too, or their lines would break elsewhere. */
  resize(page: Page, terminalId: string, size: TerminalSize): void {
    for (const session of this.sessionOf(page, terminalId).root.sessions) {
      session.size = normalizeSize(size);
      session.process?.resize(session.size);
    }
  }

  /** The old program ends only once it is known that there is a shell to take its place. */
  async restart(page: Page, terminalId: string, size?: TerminalSize) {
    this.sessionOf(page, terminalId);
    const start = await this.prepareStart();
    const session = this.sessionOf(page, terminalId);
    this.end(session);
    session.title = session.defaultTitle;
    session.replay = emptyTerminalReplay;
    session.ending = {};
    if (size) session.size = normalizeSize(size);
    this.run(session, start);
    return this.snapshotOf(session.root);
  }

  async close(page: Page, terminalId: string): Promise<TerminalRootSnapshot | null> {
    const session = this.sessionOf(page, terminalId);
    const { root } = session;
    const position = root.sessions.indexOf(session);
    this.end(session);
    root.sessions = root.sessions.filter((one) => one !== session);
    if (root.activeSessionId === terminalId)
      root.activeSessionId = (root.sessions[position] ?? root.sessions.at(-1))?.id ?? '';
    if (root.sessions.length > 0) return this.snapshotOf(root);
    this.roots.delete(root.rootKey);
    return null;
  }

  setTitle(page: Page, terminalId: string, title: string): void {
    const session = this.sessionOf(page, terminalId);
    session.title = title.trim().slice(0, MAX_TITLE_LENGTH) || session.defaultTitle;
  }

  /** Ends the terminals of every project that isn't among these any more. */
  retainWorkspacePaths(paths: readonly string[]): void {
    const kept = new Set(paths.map(realFolder));
    this.endRoots(({ cwd }) => !kept.has(cwd));
  }

  disposePageTerminals(pageId: number): void {
    this.endRoots(({ ownerPageId }) => ownerPageId === pageId);
  }

  dispose(): void {
    this.isDisposed = true;
    this.endRoots(() => true);
  }

  private endRoots(isOver: (root: TerminalRoot) => boolean): void {
    for (const root of [...this.roots.values()].filter(isOver)) {
      root.sessions.forEach((session) => this.end(session));
      this.roots.delete(root.rootKey);
    }
  }

  private end(session: TerminalSession): void {
    session.process?.end();
    session.process = undefined;
    session.output.clear();
  }

  private sessionOf({ id }: Page, terminalId: string): TerminalSession {
    for (const { ownerPageId, sessions } of this.roots.values()) {
      const found = ownerPageId === id && sessions.find((session) => session.id === terminalId);
      if (found) return found;
    }
    throw new Error('This terminal was closed.');
  }

  private async findPlace({ id }: Page, workspaceId: string, terminalScopeId: string): Promise<TerminalRoot> {
    const scopeId = terminalScopeId.trim();
    if (!scopeId) throw new Error('Terminal scope is required');
    const path = this.options.getWorkspacePath(workspaceId);
    if (path === undefined) throw new Error(UNLISTED_PROJECT);
    if (!(await stat(path)).isDirectory()) throw new Error(`There is no folder at ${path}.`);
    const cwd = realFolder(path);
    const rootKey = [id, cwd, scopeId].join('\0');
    return { rootKey, workspaceId, scopeId, ownerPageId: id, cwd, activeSessionId: '', sessions: [] };
  }

  /** All that a start has to wait for. What comes after it happens at once, so that two requests can't cross. */
  private async prepareStart() {
    const shell = await resolveShell(this.options.getIntegratedTerminalShell());
    return { shell, library: await loadPtyLibrary() };
  }

  private addSession(page: Page, root: TerminalRoot, start: Start, size: TerminalSize): TerminalRootSnapshot {
    // Whoever was to own it may be gone by now, and nobody would ever end it.
    if (this.isDisposed || page.isDestroyed()) throw new Error('The window is closed.');
    const { workspaceId } = root;
    if (this.options.getWorkspacePath(workspaceId) === undefined) throw new Error(UNLISTED_PROJECT);
    if (root.sessions.length >= MAX_TERMINAL_SESSIONS_PER_ROOT)
      throw new Error(`At most ${MAX_TERMINAL_SESSIONS_PER_ROOT} terminals can be open here.`);
    const number = ++this.lastNumber;
    const id = `terminal-${Date.now().toString(36)}-${number}`;
    const title = `Terminal ${number}`;
    const session: TerminalSession = {
      id,
      defaultTitle: title,
      root,
      output: new TerminalOutput((data) =>
        this.options.send(root.ownerPageId, 'onTerminalData', { terminalId: id, data }),
      ),
      shell: start.shell,
      title,
      status: 'running',
      replay: emptyTerminalReplay,
      ending: {},
      size: normalizeSize(size),
      process: undefined,
    };
    root.sessions = [...root.sessions, session];
    root.activeSessionId = id;
    this.roots.set(root.rootKey, root);
    this.run(session, start);
    return this.snapshotOf(root);
  }

  /** A shell that can't be started leaves a tab that says why. */
  private run(session: TerminalSession, { shell, library }: Start): void {
    const { id: terminalId, root, size, output } = session;
    const { cwd, ownerPageId } = root;
    session.shell = shell;
    session.status = 'running';
    try {
      session.process = startTerminalProcess(library, {
        shell,
        cwd,
        size,
        isPackaged: this.options.isPackaged,
        onOutput: (text) => {
          session.replay = appendTerminalReplay(session.replay, text);
          output.add(text);
        },
        onExit: (ending) => {
          session.status = 'exited';
          session.ending = ending;
          session.process = undefined;
          // Else its last words would come after its end.
          output.flush();
          this.tell(ownerPageId, 'onTerminalExit', { terminalId, ...ending });
        },
      });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      session.status = 'error';
      session.replay = appendTerminalReplay(session.replay, `${message}\r\n`);
      this.tell(ownerPageId, 'onTerminalError', { terminalId, message });
    }
  }

  private tell<Name extends TerminalEvent>(pageId: number, event: Name, payload: DesktopEvents[Name]): void {
    this.options.send(pageId, event, payload).catch((error: unknown) => {
      console.error('corvelane: a window could not be told of its terminal:', error);
    });
  }

  /** The page must have the output that still waits before it is given the same as part of an answer. */
  private snapshotOf({ workspaceId, rootKey, activeSessionId, sessions }: TerminalRoot): TerminalRootSnapshot {
    for (const { output } of sessions) output.flush();
    return {
      workspaceId,
      rootKey,
      activeSessionId,
      sessions: sessions.map(({ id, root: { cwd }, shell, title, status, replay, ending }) => ({
        id,
        workspaceId,
        cwd,
        shell,
        title,
        status,
        replay: readTerminalReplay(replay),
        truncated: replay.truncated,
        ...ending,
      })),
    };
  }
}

/** Where the folder really lies, so that it is the same one by whatever way it is reached. */
function realFolder(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}

function normalizeSize({ cols, rows }: Partial<TerminalSize> = {}): TerminalSize {
  return {
    cols: clampInteger(cols, 10, 500, DEFAULT_TERMINAL_SIZE.cols),
    rows: clampInteger(rows, 4, 200, DEFAULT_TERMINAL_SIZE.rows),
  };
}

function clampInteger(value: unknown, min: number, max: number, otherwise: number): number {
  return Number.isFinite(value) ? Math.max(min, Math.min(Math.floor(value as number), max)) : otherwise;
}
