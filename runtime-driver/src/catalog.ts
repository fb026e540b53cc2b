import { type CopiedForm, type CopiedReading, readCopiedFile, withCopiedFile } from './config/copied-file.ts';
import { stampOf } from './config/file-reader.ts';
import { readText } from './config/locked-file.ts';
import type { CatalogWorkspace, SessionRef, WorktreeCatalog, WorktreeCatalogEntry } from './types.ts';

/** What lists of threads need to know of a session without opening its file. */
export interface SessionRecord {
  sessionId: string;
  workspaceId: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  archivedAt?: string;
  previewSnippet?: string;
  /** How the last run ended. "running" is never written: only a living process can say so. */
  status: 'idle' | 'failed';
  /** Size of the session's file when this was written: another size means that another process went on with it. */
  fileSize: number;
}

/** A session on its way to another workspace; listed until the application has followed. */
export interface SessionMove {
  sourceRef: SessionRef;
  targetRef: SessionRef;
}

export interface Catalog {
  version: number;
  workspaces: readonly CatalogWorkspace[];
  sessions: readonly SessionRecord[];
  worktrees: readonly WorktreeCatalogEntry[];
  moves: readonly SessionMove[];
}

const FORM: CopiedForm<Catalog> = {
  version: 1,
  read(value) {
    const catalog = value as Partial<Catalog> | null;
    return Array.isArray(catalog?.workspaces) ? { ...EMPTY, ...catalog } : undefined;
  },
};

const EMPTY: Catalog = { version: 1, workspaces: [], sessions: [], worktrees: [], moves: [] };

/**
 * The list of workspaces, sessions and worktrees: one JSON file, replaced as a whole under a lock. A copy beside it is
 * renewed whenever a workspace comes, goes or changes; what is newer of the sessions is found again in their files.
 */
export class JsonCatalogStore {
  readonly worktrees: WorktreeCatalog;
  /** What the user has to know of a list that can't be used as it is. */
  problem: string | undefined;
  /** Finds the workspaces again when neither the list nor its copy can be read. */
  findWorkspaces: () => readonly CatalogWorkspace[] = () => [];
  private readonly file: string;
  private known: { catalog: Catalog; text: string; stamp: string } | undefined;
  /** Beside the list of a later version, which nobody may change: what this program knows until it ends. */
  private passing: Catalog | undefined;

  constructor(file: string) {
    this.file = file;
    this.worktrees = worktreesOf(this);
  }

  /** Cheap: the file is parsed again only after another process has changed it. */
  read(): Catalog {
    const stamp = stampOf(this.file);
    if (this.known?.stamp !== stamp) {
      const text = readText(this.file);
      this.known = { catalog: this.understand(text, () => readCopiedFile(this.file, FORM)), text: text ?? '', stamp };
    }
    return this.passing ?? this.known.catalog;
  }

  /** Writes what `change` makes of the current catalog; a catalog given back unchanged is not written. */
  update(change: (catalog: Catalog) => Catalog): void {
    withCopiedFile(
      this.file,
      FORM,
      (current, read) => {
        const catalog = this.understand(current, read);
        const next = change(catalog);
        if (this.passing) {
          this.passing = next;
          return {};
        }
        const text = next === catalog ? current : JSON.stringify(next, undefined, 1);
        return {
          ...(next === catalog || text === undefined ? {} : { next: text }),
          copies: next.workspaces !== catalog.workspaces,
          done: () => {
            this.known = { catalog: next, text: text ?? '', stamp: stampOf(this.file) };
          },
        };
      },
      { name: 'The list of projects and conversations' },
    );
  }

  /** An unchanged list stays the same object. Without a file there is no list yet. */
  private understand(text: string | undefined, read: () => CopiedReading<Catalog>): Catalog {
    if (this.passing) return this.passing;
    if (text !== undefined && text === this.known?.text) return this.known.catalog;
    const reading = read();
    if (reading.state === 'sound') return reading.value;
    if (reading.state === 'missing') return EMPTY;
    if (reading.state === 'newer') {
      this.problem =
        'The list of projects was saved by a newer version of Corvelane and stays as it is. What you add or rename now is forgotten when this version ends; your conversations are kept.';
      return (this.passing = { ...EMPTY, workspaces: this.findWorkspaces() });
    }
    this.problem =
      'The list of projects was damaged and is built again from their conversations. A project without conversations has to be added again.';
    return { ...EMPTY, workspaces: this.findWorkspaces() };
  }
}

function worktreesOf(store: JsonCatalogStore): WorktreeCatalog {
  const copy = (entries: readonly WorktreeCatalogEntry[]) => entries.map((entry) => ({ ...entry }));
  return {
    listWorktrees: async (workspaceId) => {
      const { worktrees } = store.read();
      return {
        worktrees: copy(
          workspaceId === undefined ? worktrees : worktrees.filter((entry) => entry.workspaceId === workspaceId),
        ),
      };
    },
    // A checkout belongs to one workspace: whoever lists it last owns it.
    replaceWorkspaceWorktrees: async (workspaceId, entries) =>
      store.update((catalog) => {
        const ids = new Set(entries.map((entry) => entry.worktreeId));
        const others = catalog.worktrees.filter(
          (entry) => entry.workspaceId !== workspaceId && !ids.has(entry.worktreeId),
        );
        const worktrees = [...others, ...copy(entries)];
        return sameJson(worktrees, catalog.worktrees) ? catalog : { ...catalog, worktrees };
      }),
    upsertWorktree: async (entry) =>
      store.update((catalog) => {
        const at = catalog.worktrees.findIndex((other) => other.worktreeId === entry.worktreeId);
        const worktrees = at < 0 ? [...catalog.worktrees, { ...entry }] : catalog.worktrees.with(at, { ...entry });
        return { ...catalog, worktrees };
      }),
    getWorktree: async (worktreeId) => {
      const entry = store.read().worktrees.find((other) => other.worktreeId === worktreeId);
      return entry && { ...entry };
    },
  };
}

function sameJson(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
