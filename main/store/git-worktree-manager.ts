import { existsSync } from 'node:fs';
import { mkdir, readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import type { WorkspaceRef, WorktreeCatalog, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { holdsNoPapers, isLeftBeside, isPaper } from '../../common/unread-papers.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { type GitOptions, hasGitRecords, runGit } from '../../base/run-git.ts';
import { isInside } from '../../base/workspace-paths.ts';
import { describeStoreError } from './describe-error.ts';

export interface WorktreeCreateOptions {
  path: string;
  displayName: string;
  branchName: string;
  startPoint: string;
}

export interface GitWorkspaceInspection {
  canonicalPath: string;
  /** The folder that all checkouts of one repository share. */
  commonDir: string;
  /** The topmost folder of the checkout that the workspace lies in. */
  top: string;
  /** Where it lies below that. A copy of a project lies at the same place of another checkout. */
  place: string;
  /** What lies in the repository's main checkout is a project, and never a copy. */
  isMain: boolean;
}

/** Whether a linked checkout is listed with a workspace, given who lists it now. */
export type Belongs = (top: string, owner: string | undefined) => boolean;

/** Names the branches that the application makes. Only these are ever deleted. */
export const APP_BRANCH_PREFIX = 'corvelane/';

/** The form in which checkouts are compared: links resolved, as far as the folder exists. */
export async function canonicalPath(path: string): Promise<string> {
  const absolute = resolve(path);
  return realpath(absolute).catch(() => absolute);
}

const SHOWN_NAMES = 10;
/** All files of a checkout are written, or looked through. */
const CHECKOUT_LIMIT_MS = 10 * 60_000;

interface GitWorktreeManagerOptions {
  /** Name the branches that earlier releases made. */
  oldBranchPrefixes?: readonly string[];
  /** Whether the user trusts the folder: git works in no other. */
  isTrusted: (folder: string) => boolean;
}

/** Keeps the catalog's list of git checkouts in step with what git says, and makes and removes checkouts. */
export class GitWorktreeManager {
  private readonly catalog: WorktreeCatalog;
  /** Made since the application started: never an orphan, whatever the catalog says at that moment. */
  private readonly created = new Set<string>();
  private readonly branchPrefixes: readonly string[];
  private readonly isTrusted: (folder: string) => boolean;

  constructor(catalog: WorktreeCatalog, options: GitWorktreeManagerOptions) {
    this.catalog = catalog;
    this.branchPrefixes = [APP_BRANCH_PREFIX, ...(options.oldBranchPrefixes ?? [])];
    this.isTrusted = options.isTrusted;
  }

  private trustOf({ path }: Pick<WorkspaceRef, 'path'>): Trust {
    return { trusted: this.isTrusted(path) };
  }

  /**
   * Reads the checkouts of the workspace's repository anew. The catalog then lists the workspace's own folder and its
   * copies: of each linked checkout the folder at the same place. Other projects of the repository have their own.
   */
  async refreshWorktrees(
    workspace: WorkspaceRef,
    belongs: Belongs = (_top, owner) => owner === undefined || owner === workspace.workspaceId,
  ): Promise<{ worktrees: WorktreeCatalogEntry[] }> {
    const { canonicalPath: ownPath, top, place } = await this.inspectWorkspace(workspace);
    const [main, ...linked] = await listCheckouts(top, this.trustOf(workspace));
    const { worktrees: stored } = await this.catalog.listWorktrees();
    const storedAs = (id: string) => stored.find((entry) => entry.worktreeId === id);
    const now = new Date().toISOString();
    const own = [main, ...linked].find((checkout) => checkout?.path === top);
    const copies = linked.filter(({ path }) => path !== top && belongs(path, storedAs(path)?.workspaceId));
    const worktrees = [
      primaryEntry(workspace, ownPath, own, now),
      ...copies.map((checkout) => linkedEntry(workspace, place, checkout, now)),
    ]
      .map((entry) => mergeEntry(entry, storedAs(entry.worktreeId)))
      .sort(compareEntries);
    await this.catalog.replaceWorkspaceWorktrees(workspace.workspaceId, worktrees);
    return { worktrees: structuredClone(worktrees) };
  }

  async inspectWorkspace({ path }: WorkspaceRef): Promise<GitWorkspaceInspection> {
    if (!(await hasGitRecords(path)))
      throw new Error('This folder has no Git records, so it can have no separate copy.');
    const questions = ['--show-toplevel', '--git-dir', '--git-common-dir'];
    const answer = await runGit(path, ['rev-parse', ...questions], this.trustOf({ path }));
    const found = answer.replace(/\n$/, '').split('\n');
    const [top = '', gitDir, commonDir = ''] = await Promise.all(
      found.map((line) => canonicalPath(resolve(path, line))),
    );
    const own = await canonicalPath(path);
    return { canonicalPath: own, commonDir, top, place: relative(top, own), isMain: gitDir === commonDir };
  }

  async createWorktree(workspace: WorkspaceRef, options: WorktreeCreateOptions): Promise<WorktreeCatalogEntry> {
    const trust = this.trustOf(workspace);
    const { top } = await this.inspectWorkspace(workspace);
    if (!options.path.trim()) throw new Error('A separate copy needs a folder.');
    await runGit(top, ['rev-parse', '--verify', '--quiet', 'HEAD'], trust).catch(() => {
      throw new Error('A separate copy holds what was last committed in Git, and nothing has been committed here yet.');
    });
    const path = resolve(options.path.trim());
    await mkdir(dirname(path), { recursive: true });
    this.created.add(join(await canonicalPath(dirname(path)), basename(path)));
    const start = options.startPoint.trim() || 'HEAD';
    try {
      // Without a word to a program that is gone: git would end in the middle.
      const args = ['worktree', 'add', '--quiet', '-b', options.branchName, path, start];
      await runGit(top, args, { ...trust, timeLimitMs: CHECKOUT_LIMIT_MS });
    } catch (error) {
      // Git takes the folder back by itself. A branch that holds more than the project is another one, and stays.
      await runGit(top, ['branch', '-d', options.branchName], trust).catch(() => undefined);
      throw error;
    }

    const worktreeId = await canonicalPath(path);
    const { worktrees } = await this.refreshWorktrees(workspace);
    const entry = worktrees.find((worktree) => worktree.worktreeId === worktreeId);
    if (!entry) throw new Error(`The separate copy ${worktreeId} was made, but is not listed. Open the project again.`);
    // A folder that was never committed is empty there.
    await mkdir(entry.path, { recursive: true });
    const displayName = options.displayName.trim();
    if (!displayName) return entry;
    const named = { ...entry, displayName };
    await this.catalog.upsertWorktree(named);
    return named;
  }

  /**
   * The papers of the project that have changed or come since the commit that its copies begin with, or that this copy
   * has in common with it. Git ignores some of them.
   */
  async papersNotInCopy(project: WorkspaceRef, copy?: string): Promise<string[]> {
    const trust = this.trustOf(project);
    const ask = async (folder: string, ...args: string[]) => (await runGit(folder, args, trust)).trim();
    const start = copy ? await ask(project.path, 'merge-base', 'HEAD', await ask(copy, 'rev-parse', 'HEAD')) : 'HEAD';
    const answers = await Promise.all([
      runGit(
        project.path,
        ['diff', '--name-only', '-z', '--relative', '--no-renames', '--diff-filter=d', start],
        trust,
      ),
      runGit(project.path, ['ls-files', '-z', '--others'], trust),
    ]);
    const isOne = (path: string) =>
      isPaper(path) && !isLeftBeside(path) && !path.split('/').slice(0, -1).some(holdsNoPapers);
    return answers.flatMap((answer) => answer.split('\0').filter(isOne));
  }

  /**
   * What git ignores in the checkout and deletes with it: finished work often lies there, as `*.pdf`. Fails for one that
   * holds other changes, which is never removed.
   */
  async listIgnored(path: string, project: WorkspaceRef): Promise<string[]> {
    const args = ['status', '--porcelain', '--no-renames', '-z', '--ignored'];
    const status = await runGit(path, args, this.trustOf(project));
    const [ignored, changed]: [string[], string[]] = [[], []];
    for (const entry of status.split('\0').filter(Boolean))
      (entry.startsWith('!! ') ? ignored : changed).push(entry.slice(3));
    if (changed.length === 0) return ignored;
    const names = changed.slice(0, SHOWN_NAMES).join(', ') + (changed.length > SHOWN_NAMES ? ' …' : '');
    throw new Error(
      `This copy holds changes that the project does not have, so it was kept: ${names}. Save what you need elsewhere, delete the rest and remove the copy again. It lies in ${path}`,
    );
  }

  /** Git refuses a checkout that holds changes, and so does this; files that git ignores go with it. */
  async removeWorktree(workspace: WorkspaceRef, worktreeId: string): Promise<void> {
    const trust = this.trustOf(workspace);
    const { top } = await this.inspectWorkspace(workspace);
    const target = await canonicalPath(worktreeId);
    const entry = await this.catalog.getWorktree(target);
    if (entry?.kind === 'primary' || target === top)
      throw new Error('This is the project’s own folder, not a copy of it. Nothing was removed.');

    try {
      if (existsSync(target)) await this.listIgnored(target, workspace);
      await runGit(top, ['worktree', 'remove', target], { ...trust, timeLimitMs: CHECKOUT_LIMIT_MS });
    } catch (error) {
      // Someone may have removed it meanwhile: then the user has what was asked for.
      const { worktrees } = await this.refreshWorktrees(workspace).catch(() => ({ worktrees: undefined }));
      if (!worktrees || worktrees.some((worktree) => worktree.worktreeId === target)) throw error;
      await this.deleteMergedAppBranch(top, entry?.branchName, trust);
      return;
    }
    await this.refreshWorktrees(workspace);
    await this.deleteMergedAppBranch(top, entry?.branchName, trust);
  }

  /** Takes back a checkout that the caller has just made and nobody has worked in. Never fails. */
  async destroyWorktree(workspace: WorkspaceRef, made: { path: string; branchName?: string }): Promise<void> {
    const trust = this.trustOf(workspace);
    const repository = await this.inspectWorkspace(workspace).catch(() => undefined);
    if (!repository) return;
    const ignore = () => undefined;
    const path = await canonicalPath(made.path);
    await runGit(repository.top, ['worktree', 'remove', '--force', path], trust).catch(ignore);
    if (made.branchName) await runGit(repository.top, ['branch', '-D', made.branchName], trust).catch(ignore);
    await this.refreshWorktrees(workspace).catch(ignore);
  }

  /**
   * Removes the application's checkouts that nothing refers to and that hold no work of their own. The references are
   * read after the folders were listed, so a checkout that appears in between is not taken for an orphan.
   */
  async pruneOrphanedWorktrees(options: {
    worktreeRoot: string;
    readReferencedPaths: () => Promise<ReadonlySet<string>>;
  }): Promise<void> {
    const candidates = await listWorktreeFolders(options.worktreeRoot);
    if (candidates.length === 0) return;
    const referenced = await options.readReferencedPaths();
    for (const folder of candidates) {
      const candidate = await canonicalPath(folder);
      // A project below the top of its repository has copies below the top of theirs.
      const isReferenced = [...referenced].some((path) => isInside(candidate, path));
      if (!isReferenced && !this.created.has(candidate)) await this.pruneWorktree(candidate, folder);
    }
  }

  private async pruneWorktree(path: string, folder: string): Promise<void> {
    const copy = { workspaceId: '', path: folder };
    const trust = this.trustOf(copy);
    const checkouts = await listCheckouts(path, trust).catch(() => []);
    const root = checkouts[0]?.path;
    const branchName = checkouts.find((checkout) => checkout.path === path)?.branchName;
    if (root === undefined || root === path || !this.isAppBranch(branchName)) return;
    const isMerged = await runGit(
      root,
      ['merge-base', '--is-ancestor', `refs/heads/${branchName}`, 'HEAD'],
      trust,
    ).then(
      () => true,
      () => false,
    );
    if (!isMerged) return;
    try {
      // Nobody asked for this: whatever lies there stays, also what git ignores.
      if ((await this.listIgnored(path, copy)).length > 0) return;
      await runGit(root, ['worktree', 'remove', path], trust);
    } catch (error) {
      console.warn(`corvelane: kept orphaned worktree ${path}: ${describeStoreError(error)}`);
      return;
    }
    await this.deleteMergedAppBranch(root, branchName, trust);
  }

  private isAppBranch(branchName: string | undefined): branchName is string {
    return branchName !== undefined && this.branchPrefixes.some((prefix) => branchName.startsWith(prefix));
  }

  /** Git itself refuses to delete a branch whose work is not merged: then it stays, and the user loses nothing. */
  private async deleteMergedAppBranch(root: string, branchName: string | undefined, trust: Trust): Promise<void> {
    if (!this.isAppBranch(branchName)) return;
    try {
      await runGit(root, ['branch', '-d', branchName], trust);
    } catch (error) {
      console.warn(`corvelane: kept branch ${branchName} after worktree removal: ${describeStoreError(error)}`);
    }
  }
}

type Trust = Pick<GitOptions, 'trusted'>;

interface Checkout {
  path: string;
  status: 'ready' | 'missing';
  headSha?: string;
  branchName?: string;
}

/** The repository's main checkout comes first. */
async function listCheckouts(folder: string, trust: Trust): Promise<Checkout[]> {
  const output = await runGit(folder, ['worktree', 'list', '--porcelain'], trust);
  return Promise.all(
    parseCheckouts(output).map(async (checkout) => ({ ...checkout, path: await canonicalPath(checkout.path) })),
  );
}

function parseCheckouts(porcelain: string): Checkout[] {
  return porcelain.split(/\n\s*\n/).flatMap((block) => {
    const lines = block.split('\n').map((line) => line.trim());
    const valueOf = (name: string) =>
      lines
        .find((line) => line.startsWith(`${name} `))
        ?.slice(name.length)
        .trim();
    const path = valueOf('worktree');
    if (!path) return [];
    const headSha = valueOf('HEAD');
    const branchName = valueOf('branch')?.replace(/^refs\/heads\//, '');
    return {
      path,
      status: lines.some((line) => line === 'prunable' || line.startsWith('prunable ')) ? 'missing' : 'ready',
      ...(headSha && { headSha }),
      ...(branchName && branchName !== 'detached' && { branchName }),
    };
  });
}

function primaryEntry(
  { workspaceId, displayName }: WorkspaceRef,
  path: string,
  checkout: Checkout | undefined,
  now: string,
): WorktreeCatalogEntry {
  return {
    status: 'ready',
    ...checkout,
    path,
    worktreeId: path,
    workspaceId,
    displayName: displayName?.trim() || basename(path) || path,
    kind: 'primary',
    createdAt: now,
    updatedAt: now,
  };
}

function linkedEntry(
  { workspaceId }: WorkspaceRef,
  place: string,
  checkout: Checkout,
  now: string,
): WorktreeCatalogEntry {
  return {
    ...checkout,
    path: join(checkout.path, place),
    worktreeId: checkout.path,
    workspaceId,
    displayName: basename(checkout.path) || checkout.path,
    kind: 'linked',
    createdAt: now,
    updatedAt: now,
  };
}

/** What the user gave an entry stays; its time moves only when the checkout itself changed. */
function mergeEntry(fresh: WorktreeCatalogEntry, stored: WorktreeCatalogEntry | undefined): WorktreeCatalogEntry {
  if (!stored) return fresh;
  const identity = ['workspaceId', 'path', 'kind', 'status', 'branchName', 'headSha'] as const;
  return {
    ...fresh,
    displayName: stored.displayName.trim() || fresh.displayName,
    createdAt: stored.createdAt || fresh.createdAt,
    ...(stored.pinned !== undefined && { pinned: stored.pinned }),
    updatedAt: identity.every((field) => fresh[field] === stored[field]) ? stored.updatedAt : fresh.updatedAt,
  };
}

function compareEntries(a: WorktreeCatalogEntry, b: WorktreeCatalogEntry): number {
  const rank = (entry: WorktreeCatalogEntry) => (entry.kind === 'primary' ? 0 : 2) + (entry.pinned ? 0 : 1);
  return rank(a) - rank(b) || compareTexts(b.updatedAt, a.updatedAt) || a.displayName.localeCompare(b.displayName);
}

/** `<root>/<repository>/<checkout>`; what cannot be read holds nothing to remove. */
async function listWorktreeFolders(worktreeRoot: string): Promise<string[]> {
  const foldersIn = async (folder: string) => {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map((entry) => join(folder, entry.name));
  };
  return (await Promise.all((await foldersIn(worktreeRoot)).map(foldersIn))).flat();
}
