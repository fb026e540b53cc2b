/*
 * Tests the checkpoint functions on real files and lets the installed git command judge the
 * outcome. Each test opens its own temporary repository, writes checkpoints there and, where the
 * branch matters, publishes them before asking git. Refused cases expect the error's message.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/open-case.ts';
import { type FileManifestEntry, publishHead, storeVersions, writeCheckpoint } from './checkpoints.ts';

async function openRepository() {
  const folder = await temporaryFolder();
  const gitdir = join(folder, 'versions.git');
  // With its default quoting git would print the Chinese paths as octal escapes, and the
  // comparisons would fail.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'core.quotePath=false', '--git-dir', gitdir, ...args], { encoding: 'utf8' }).trim();
  // The source is named after the fileId alone, so a second entry with the same id overwrites it.
  // The first must have been recorded by then.
  const entry = (fileId: string, contents: string, place: Partial<FileManifestEntry>) => {
    const source = join(folder, `${fileId}.bin`);
    writeFileSync(source, contents);
    const hash = createHash('sha256').update(contents).digest('hex');
    return { fileId, versionId: `v-${fileId}`, hash, ...place, source };
  };
  const checkpoint = (entries: ReturnType<typeof entry>[], parent?: string) =>
    writeCheckpoint({
      gitdir,
      entries,
      message: 'Record file changes',
      at: '2027-01-01T00:00:00.999Z',
      ...(parent && { parent }),
    });
  return { gitdir, git, entry, checkpoint };
}

test('Any git program reads the history', async () => {
  const { gitdir, git, entry, checkpoint } = await openRepository();
  const empty = checkpoint([]);
  publishHead({ gitdir, oid: empty.oid });
  expect(git('ls-tree', '-r', '--name-only', 'history')).toBe('manifest.json');

  // 200,000 characters make 600,000 bytes in UTF-8, which still fits the 1 MiB that execFileSync
  // takes as output by default.
  const long = '甲方'.repeat(100_000);
  const entries = [
    entry('1', long, { path: '材料/合同 (1).txt' }),
    entry('2', 'a', { path: 'a/b' }),
    entry('3', 'b', { path: 'a-b' }),
    entry('4', 'c', { path: 'a.txt' }),
    entry('5', 'gone', { path: 'gone.txt', missing: true }),
    entry('6', 'unplaced', {}),
  ];
  const [ahead] = storeVersions({ gitdir, versions: [entries[0]!] });
  const first = checkpoint(entries, empty.oid);
  publishHead({ gitdir, oid: first.oid });
  expect(first.files[0]!.blobOid).toBe(ahead);
  // Git orders a folder as if its name ended in a slash, so the right order is a-b, a.txt, a.
  // Sorting by bare names would put a first, and fsck would complain.
  expect(git('fsck', '--full', '--strict', '--no-dangling')).toBe('');
  // Commits hold whole seconds: the .999 is cut off, not rounded up. The two lines stand for the
  // empty commit and its child.
  expect(git('log', '--format=%s %an %aI')).toBe(
    ['', ''].map(() => 'Record file changes Corvelane 2027-01-01T00:00:00+00:00').join('\n'),
  );
  // The missing file and the one without a path appear only in the manifest.
  expect(git('ls-tree', '-r', '--name-only', 'history', 'workspace/').split('\n').toSorted()).toEqual([
    'workspace/a-b',
    'workspace/a.txt',
    'workspace/a/b',
    'workspace/材料/合同 (1).txt',
  ]);
  expect(git('show', 'history:workspace/材料/合同 (1).txt')).toBe(long);
  expect(JSON.parse(git('show', 'history:manifest.json'))).toEqual({ schemaVersion: 1, files: first.files });

  // A known object is taken as it is; its source needn't exist any more.
  const moved = { ...entries[0]!, blobOid: ahead!, path: '合同.txt', source: 'gone' };
  publishHead({ gitdir, oid: checkpoint([moved], first.oid).oid });
  expect(git('show', '--stat', '--format=', '-M', 'history')).toContain('workspace/{材料/合同 (1).txt => 合同.txt}');
});

test('The branch only moves forward', async () => {
  const { gitdir, git, entry, checkpoint } = await openRepository();
  const first = checkpoint([]).oid;
  const second = checkpoint([entry('1', 'a', { path: 'a' })], first).oid;
  const other = checkpoint([entry('1', 'b', { path: 'a' })], first).oid;
  for (const oid of [first, second, second]) publishHead({ gitdir, oid });
  // The first commit lies behind the branch, and the other is a sibling of its head; neither
  // descends from it. Publishing the head itself again, as above, is allowed.
  for (const oid of [first, other]) expect(() => publishHead({ gitdir, oid })).toThrow('已有历史未回退');
  expect(git('rev-parse', 'history')).toBe(second);
});

test.each([
  { paths: ['a', 'a'], message: '文件路径重复' },
  { paths: ['a', 'a/b'], message: '文件路径相互冲突' },
  { paths: ['a/b', 'a'], message: '文件路径重复' },
])('Files at $paths cannot be recorded together', async ({ paths, message }) => {
  const { entry, checkpoint } = await openRepository();
  // Order decides the message. After a, the path a/b meets a file where it needs a folder; after
  // a/b, the name a is already taken by a folder and counts as a duplicate.
  expect(() => checkpoint(paths.map((path, index) => entry(String(index), 'x', { path })))).toThrow(message);
});

test('Altered bytes are never recorded as the version they were', async () => {
  const { entry, checkpoint } = await openRepository();
  // The source holds a, the hash is that of b. No blobOid is given, so the bytes are read and
  // compared.
  const altered = { ...entry('1', 'a', { path: 'a' }), hash: entry('2', 'b', {}).hash };
  expect(() => checkpoint([altered])).toThrow('材料快照完整性检查失败，未写入错误版本');
});
