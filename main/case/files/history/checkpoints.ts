import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { GitRepository, type Tree } from './git-objects.ts';

/** One file of a case at a checkpoint. */
export interface FileManifestEntry {
  fileId: string;
  versionId: string;
  hash: string;
  /** Below the case folder, when the file lies there. */
  path?: string;
  missing?: boolean;
  /** The repository's object with the version's bytes. */
  blobOid?: string;
}

export interface GitCheckpointInput {
  gitdir: string;
  parent?: string;
  /** With the stored copy of each version's bytes. */
  entries: (FileManifestEntry & { source: string })[];
  message: string;
  at: string;
  /** The commit that should come before and isn't there any more. Everything is written again then. */
  lost?: string;
}

export interface GitVersionsInput {
  gitdir: string;
  versions: { source: string; hash: string }[];
}

export interface GitCheckpoint {
  oid: string;
  files: FileManifestEntry[];
}

/** Writes one state of a case's files and its commit. The branch doesn't move yet. */
export function writeCheckpoint({ gitdir, entries, at, lost, ...input }: GitCheckpointInput): GitCheckpoint {
  const repository = new GitRepository(gitdir);
  const parent = lost === undefined ? input.parent : repository.lastWhole();
  const message =
    lost === undefined ? input.message : `${input.message}\n\nThe history begins anew: commit ${lost} is missing.`;
  const workspace: Tree = new Map();
  const files = entries.map(({ source, ...entry }): FileManifestEntry => {
    const known = lost === undefined ? entry.blobOid : undefined;
    const blobOid = known ?? repository.writeBlob(readVersion(source, entry.hash));
    if (entry.path !== undefined && !entry.missing) place(workspace, entry.path, blobOid);
    return { ...entry, blobOid };
  });
  const manifest = repository.writeBlob(Buffer.from(JSON.stringify({ schemaVersion: 1, files })));
  const root: Tree = new Map([['manifest.json', manifest]]);
  if (workspace.size > 0) root.set('workspace', workspace);
  const tree = repository.writeTree(root);
  const oid = repository.writeCommit({ tree, ...(parent !== undefined && { parent }), at, message });
  repository.flush();
  return { oid, files };
}

/** Writes the bytes of versions before the checkpoint that needs them, and answers the ids of their objects. */
export function storeVersions({ gitdir, versions }: GitVersionsInput): string[] {
  const repository = new GitRepository(gitdir);
  const ids = versions.map(({ source, hash }) => repository.writeBlob(readVersion(source, hash)));
  repository.flush();
  return ids;
}

/** The branch's commit, when it comes after the last one that is known. */
export function laterHead({ gitdir, oid }: { gitdir: string; oid: string | undefined }): string | undefined {
  const repository = new GitRepository(gitdir);
  const head = repository.lastWhole();
  if (head === undefined || head === oid) return undefined;
  return oid === undefined || repository.descendsFrom(head, oid) ? head : undefined;
}

/** Moves the branch to a commit, only ever forward. */
export function publishHead({ gitdir, oid }: { gitdir: string; oid: string }): void {
  const repository = new GitRepository(gitdir);
  const head = repository.readBranch();
  if (head !== undefined && repository.holdsCommit(head) && !repository.descendsFrom(oid, head)) {
    throw new Error('文件版本索引与 Git 历史不一致，已有历史未回退；请保留数据并恢复索引备份');
  }
  repository.writeBranch(oid);
}

function readVersion(source: string, hash: string): Uint8Array {
  const bytes = readFileSync(source);
  if (createHash('sha256').update(bytes).digest('hex') !== hash) {
    throw new Error('材料快照完整性检查失败，未写入错误版本');
  }
  return bytes;
}

function place(root: Tree, path: string, blobOid: string): void {
  const parts = path.split('/');
  const name = parts.pop()!;
  let folder = root;
  for (const part of parts) {
    const known = folder.get(part);
    if (typeof known === 'string') throw new Error('文件路径相互冲突');
    const next: Tree = known ?? new Map();
    folder.set(part, next);
    folder = next;
  }
  if (folder.has(name)) throw new Error('文件路径重复');
  folder.set(name, blobOid);
}
