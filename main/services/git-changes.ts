import { lstat } from 'node:fs/promises';
import type { ChangedFileEntry, ChangedFilesResult } from '../../common/services.ts';
import { readStart, withRegularFile } from '../../base/read-regular-file.ts';
import { executeGitCommand, GIT_NEEDS_TRUST, type GitOptions, hasGitRecords, runGit } from '../../base/run-git.ts';
import { assertPlaceInWorkspace, resolveWorkspacePath } from '../../base/workspace-paths.ts';

/** What has changed in a project's folder, by the git program. Nothing is kept between two questions. */

const MAX_STATUS_BYTES = 2 * 1024 * 1024;
const MAX_DIFF_BYTES = 5 * 1024 * 1024;

const STATUS = ['status', '--porcelain=v1', '-z'];

/** Whether the user trusts the project. */
type Trust = Pick<GitOptions, 'trusted'>;

/** Never fails: without git, a repository or the right to read it, the answer says that there is no list. */
export async function getChangedFiles(folder: string, trust: Trust): Promise<ChangedFilesResult> {
  if (!(await hasGitRecords(folder)))
    return unavailable(
      'git-status-failed',
      'This folder has no Git records, so its changes can’t be listed here. Each file’s versions are under Materials and Results.',
    );
  if (!trust.trusted) return unavailable('git-needs-trust', GIT_NEEDS_TRUST);
  const options = { maxBytes: MAX_STATUS_BYTES, ...trust };
  let output: string;
  let prefix: string;
  try {
    [output, prefix] = await Promise.all([
      runGit(folder, [...STATUS, '--', '.'], options),
      runGit(folder, ['rev-parse', '--show-prefix'], trust).then((line) => line.replace(/\n$/, '')),
    ]);
    // A folder that is new to its repository as a whole would be one entry without a name.
    if (prefix && output === `?? ${prefix}\0`)
      output = await runGit(folder, [...STATUS, '--untracked-files=all', '--', '.'], options);
  } catch {
    return unavailable(
      'git-status-failed',
      'This folder’s Git records can’t be used, so its changes can’t be listed here. Each file’s versions are under Materials and Results.',
    );
  }
  try {
    return { state: 'available', files: parseGitStatusPorcelainV1Z(output).map((entry) => below(prefix, entry)) };
  } catch {
    return unavailable('git-status-invalid', 'Git returned an unreadable changed-file status.');
  }
}

function unavailable(code: string, message: string): ChangedFilesResult {
  return { state: 'unavailable', error: { code, message } };
}

/** Git counts paths from the top of the repository, which may lie above the project. */
function below(prefix: string, entry: ChangedFileEntry): ChangedFileEntry {
  const shorten = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : path);
  return {
    ...entry,
    path: shorten(entry.path),
    ...(entry.previousPath === undefined ? {} : { previousPath: shorten(entry.previousPath) }),
    ...(entry.stagingSourcePath === undefined ? {} : { stagingSourcePath: shorten(entry.stagingSourcePath) }),
  };
}

export function parseGitStatusPorcelainV1Z(output: string): ChangedFileEntry[] {
  if (output === '') return [];
  if (!output.endsWith('\0')) throw new Error('NUL-delimited Git status output is missing its terminator');
  const fields = output.slice(0, -1).split('\0').values();
  const entries: ChangedFileEntry[] = [];
  for (const field of fields) {
    if (field.length < 4 || field[2] !== ' ') throw new Error('Malformed Git status record');
    const code = field.slice(0, 2);
    const path = field.slice(3);
    const record = { path, status: parseStatus(code), staged: /^[^? ] $/.test(code) };
    if (!/[RC]/.test(code)) {
      entries.push(record);
      continue;
    }
    const source = fields.next().value;
    if (!source) throw new Error('Git rename or copy record is missing its source path');
    // A renaming that the index doesn't know yet is two changes, to be staged together.
    entries.push({ ...record, previousPath: source, ...(code[1] === 'R' ? { stagingSourcePath: source } : {}) });
  }
  return entries;
}

function parseStatus(code: string): ChangedFileEntry['status'] {
  if (code === '??') return 'untracked';
  if (code.includes('R')) return 'renamed';
  if (code.includes('C')) return 'copied';
  if (code.includes('A')) return 'added';
  return code.includes('D') ? 'deleted' : 'modified';
}

/** The text is empty when there is nothing to show. */
export async function getFileDiff(folder: string, filePath: string, trust: Trust): Promise<string> {
  await assertPlaceInWorkspace(folder, filePath);
  if (await hasGitRecords(folder)) {
    if (!trust.trusted) throw new Error(GIT_NEEDS_TRUST);
    const options = { maxBytes: MAX_DIFF_BYTES, ...trust };
    // In a conflict, against the lawyer's own side: git's usual form for it has two columns of signs.
    for (const against of ['--ours', '--cached']) {
      const { error, stdout } = await executeGitCommand(folder, ['diff', against, '--', filePath], options);
      if (!error && stdout.trim()) return stdout;
    }
    if ((await executeGitCommand(folder, ['ls-files', '-z', '--', filePath], trust)).stdout !== '') return '';
  }
  const path = resolveWorkspacePath(folder, filePath);
  const file = await lstat(path).catch(() => undefined);
  return file?.isFile() ? diffOfNewFile(path, filePath) : '';
}

/** In git's form, for a file that git doesn't know. Of a very long one the beginning. */
async function diffOfNewFile(path: string, name: string): Promise<string> {
  const bytes = await withRegularFile(path, (file, { size }) => readStart(file, Math.min(size, MAX_DIFF_BYTES)));
  if (bytes.length === 0 || bytes.includes(0)) return '';
  const lines = bytes.toString('utf8').replace(/\n$/, '').split('\n');
  return [
    `--- /dev/null`,
    `+++ b/${name}`,
    `@@ -0,0 +1,${lines.length} @@`,
    ...lines.map((line) => `+${line}`),
    '',
  ].join('\n');
}

export async function stageFile(
  folder: string,
  filePath: string,
  sourcePath: string | undefined,
  trust: Trust,
): Promise<void> {
  const paths = sourcePath === undefined ? [filePath] : [filePath, sourcePath];
  for (const path of paths) await assertPlaceInWorkspace(folder, path);
  await runGit(folder, ['add', '--', ...paths], trust);
}
