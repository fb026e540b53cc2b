import { randomUUID } from 'node:crypto';
import { cp, lstat, mkdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { syncDirectory, writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { now } from '../../../base/now.ts';
import { patiently } from '../../../base/patiently.ts';
import { CaseStorage } from './case-storage.ts';
import { databasePath } from './database-path.ts';
import { GraphWorkerClient } from './graph-worker-client.ts';
import { canonicalDigest, inventory, type InventoryEntry, sameInventory } from './inventory.ts';
import { legacyCases } from './legacy-cases.ts';
import { seedFromMatter } from './from-record/seed-from-matter.ts';

export interface MigrationOrder {
  ownerRoot: string;
  ownerId: string;
  /** A new folder for the copy of everything. */
  backupPath: string;
  /** A new folder for the database until it is verified. */
  stagingPath: string;
}

/** What the backup holds. Nothing reads it back; it tells people. */
interface GraphBackupManifest {
  version: 1;
  ownerId: string;
  createdAt: string;
  phase: 'copied' | 'validated';
  files: InventoryEntry[];
  cases?: { id: string; digest: string }[];
}

/** One call may store a case of many years. */
const callTimeoutMs = 120_000;

/**
 * Moves all cases of an owner from files of their own into a case graph, and answers how many they were. Everything
 * happens on a copy; the new database arrives with the last step, and only when every comparison holds.
 */
export async function migrateCases(
  { ownerRoot, ownerId, backupPath, stagingPath }: MigrationOrder,
  openDatabase = (path: string) => new GraphWorkerClient(path, callTimeoutMs),
): Promise<number> {
  const source = await inventory(ownerRoot);
  const copy = join(backupPath, 'account');
  await mkdir(backupPath, { recursive: true });
  // Copying into a folder that exists would mix both without complaint.
  await mkdir(copy);
  await cp(ownerRoot, copy, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
  const files = await inventory(copy);
  if (!sameInventory(files, source) || !sameInventory(await inventory(ownerRoot), source)) {
    throw new Error('备份期间案件数据发生变化，未切换存储；请关闭其他写入后重试。');
  }
  const saveManifest = (phase: GraphBackupManifest['phase'], cases?: GraphBackupManifest['cases']) => {
    const manifest: GraphBackupManifest = {
      version: 1,
      ownerId,
      createdAt: now(),
      phase,
      files,
      ...(cases && { cases }),
    };
    return writeFileAtomicQueued(join(backupPath, 'manifest.json'), JSON.stringify(manifest));
  };
  await saveManifest('copied');
  const digests = new Map<string, string>();
  for await (const matter of legacyCases(copy)) digests.set(matter.id, canonicalDigest(matter));
  await saveManifest(
    'validated',
    Array.from(digests, ([id, digest]) => ({ id, digest })),
  );

  const staged = databasePath(stagingPath);
  await mkdir(dirname(staged), { recursive: true });
  const client = openDatabase(staged);
  try {
    await storeCases(client, copy, ownerId, digests);
  } finally {
    await client.close();
  }

  if (!sameInventory(await inventory(ownerRoot), source)) {
    throw new Error('校验期间原案件发生变化，未切换存储；原案件和备份均保留。');
  }
  const target = dirname(databasePath(ownerRoot));
  if (await lstat(target).catch(() => undefined)) {
    throw new Error('发现已有办理图目录，未覆盖任何数据库；请保留现有数据后检查。');
  }
  await patiently(() => rename(dirname(staged), target));
  await syncDirectory(target);
  return digests.size;
}

async function storeCases(
  client: GraphWorkerClient,
  copy: string,
  ownerId: string,
  digests: ReadonlyMap<string, string>,
): Promise<void> {
  const storage = new CaseStorage(client);
  // An owner without cases gets his graph too.
  await client.call('create', []);
  const actor = { kind: 'system', id: 'verified-activation-migration', accountId: ownerId } as const;
  for await (const matter of legacyCases(copy)) {
    const graph = seedFromMatter(matter, { actor, at: now(), id: randomUUID });
    const signature = canonicalDigest({ matter, graph });
    await storage.write({ matter, graph, commandId: randomUUID(), signature });
    storage.forget(matter.id);
    const stored = await storage.readState(matter.id);
    storage.forget(matter.id);
    if (!stored || canonicalDigest(stored) !== signature) {
      throw new Error(`案件 ${matter.name} 的办理图写入后验证失败，迁移未发布。`);
    }
  }
  const incomplete = '办理图案件总数或内容验证失败，迁移未发布。';
  const stored = await storage.list();
  if (stored.length !== digests.size) throw new Error(incomplete);
  for (const { id } of stored) {
    const matter = await storage.readMatter(id);
    storage.forget(id);
    if (!matter || canonicalDigest(matter) !== digests.get(id)) throw new Error(incomplete);
  }
}
