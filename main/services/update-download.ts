import { createHash } from 'node:crypto';
import { mkdir, open, rename, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { ReleaseManifest } from '../../common/services.ts';
import { actualHash } from '../../base/workspace-paths.ts';
import { patiently } from '../../base/patiently.ts';
import { responseChunks } from './release-feed.ts';

const PROGRESS_EVERY_MS = 150;

/** What came is not what the manifest announced. */
export class IntegrityError extends Error {}

/** Writes the installer to its path. Under that name it is whole, checked and on the disk, or not there at all. */
export async function saveInstaller(
  path: string,
  release: ReleaseManifest,
  body: Response['body'],
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const file = await open(`${path}.partial`, 'wx', 0o600);
  const digest = createHash('sha256');
  let length = 0;
  let reportedAt = -Infinity;
  try {
    for await (const chunk of responseChunks(body)) {
      signal.throwIfAborted();
      length += chunk.length;
      if (length > release.bytes) throw new IntegrityError('Oversized installer');
      digest.update(chunk);
      await file.writeFile(chunk);
      if (performance.now() - reportedAt <= PROGRESS_EVERY_MS) continue;
      reportedAt = performance.now();
      onProgress(Math.floor((length / release.bytes) * 100));
    }
    if (length !== release.bytes || digest.digest('hex') !== release.sha256)
      throw new IntegrityError('Installer checksum mismatch');
    signal.throwIfAborted();
    await file.sync();
  } finally {
    await file.close();
  }
  await patiently(() => rename(`${path}.partial`, path));
}

/** Whether the file is the release's installer, byte for byte. */
export async function matches(path: string, release: ReleaseManifest): Promise<boolean> {
  try {
    const stats = await stat(path);
    return stats.isFile() && stats.size === release.bytes && (await actualHash(path)) === release.sha256;
  } catch {
    return false;
  }
}
