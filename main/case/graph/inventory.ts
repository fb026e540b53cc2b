import { createHash } from 'node:crypto';
import { readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { canonicalJson } from '../../../base/canonical-json.ts';
import { compareTexts } from '../../../base/compare-texts.ts';
import { actualHash } from '../../../base/workspace-paths.ts';

/** One entry of a folder, by its path from there with "/" between the parts. */
export type InventoryEntry =
  | { path: string; kind: 'file'; hash: string }
  | { path: string; kind: 'directory' }
  | { path: string; kind: 'symlink'; target: string };

/** It changes while a migration runs, and so do its copy and what a killed write of it leaves behind. */
const ownRecord = 'graph-activation.json';

/** Everything that lies in a folder, to tell later whether anybody changed anything. Links are not followed. */
export async function inventory(folder: string): Promise<InventoryEntry[]> {
  const entries: InventoryEntry[] = [];
  const walk = async (parent: string) => {
    const found = await readdir(join(folder, parent), { withFileTypes: true });
    for (const entry of found.sort((one, other) => compareTexts(one.name, other.name))) {
      const path = parent ? `${parent}/${entry.name}` : entry.name;
      if (path.startsWith(ownRecord)) continue;
      const place = join(folder, path);
      if (entry.isSymbolicLink()) entries.push({ path, kind: 'symlink', target: await readlink(place) });
      else if (entry.isFile()) entries.push({ path, kind: 'file', hash: (await actualHash(place)) ?? '' });
      else if (!entry.isDirectory()) throw new Error(`案件目录含不支持的特殊文件：${path}`);
      else {
        entries.push({ path, kind: 'directory' });
        await walk(path);
      }
    }
  };
  await walk('');
  return entries;
}

export function sameInventory(one: readonly InventoryEntry[], other: readonly InventoryEntry[]): boolean {
  return canonicalDigest(one) === canonicalDigest(other);
}

export function canonicalDigest(value: unknown): string {
  return createHash('sha256').update(canonicalJson(value)).digest('hex');
}
