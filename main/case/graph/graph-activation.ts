/*
 * Moves an owner's cases from their old files into a graph database, and keeps a small JSON record
 * of how far that has come. A request only writes the record as 'requested'; the preparation at a
 * later start carries it out, passing 'migrating' and ending in 'enabled' or 'failed'. Whether the
 * graph is in use is judged by the database file or its copy, while the record explains the cases
 * in which neither is there. The map of running migrations is shared, so the reported state can
 * tell a migration at work from one that was interrupted.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { GraphActivationStatus } from '../../../common/case.ts';
import { readJsonWithBackup, writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { now } from '../../../base/now.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { workerThread } from '../../../base/worker-thread.ts';
import { copyOf } from '../../../case-graph-worker/copy-path.ts';
import { databasePath } from './database-path.ts';
import { setEmptyDatabaseAside } from './empty-database.ts';
import type { MigrationOrder } from './migrate-cases.ts';

/**
 * An owner's cases live in files of their own until he asks for the case graph. The request is carried out at the next
 * start, in one verified step; until its very end the old files hold.
 */
interface GraphActivationRecord {
  version: 1;
  phase: 'requested' | 'migrating' | 'enabled' | 'failed';
  requestedAt: string;
  /** The backup of the latest migration. */
  backupPath?: string;
  error?: string;
  migratedCases?: number;
}

/**
 * Typed as unknown so that `includes` accepts a phase read from disk before it has been checked.
 */
const phases: readonly unknown[] = ['requested', 'migrating', 'enabled', 'failed'];

/** The migrations that run now, by the folder of their owner. */
const activations = new Map<string, Promise<boolean>>();

/** Two calls at once would keep each other from looking into a database. */
const emptyDatabases = new SerialQueues();

/** Where only its copy is left, the database comes back from that. */
export const hasCaseGraphDatabase = (ownerRoot: string) => {
  const path = databasePath(ownerRoot);
  return existsSync(path) || existsSync(copyOf(path));
};

export async function caseGraphEnabled(ownerRoot: string): Promise<boolean> {
  return hasCaseGraphDatabase(ownerRoot) || process.env['CORVELANE_CASE_GRAPH_ENABLED'] === '1';
}

export async function getGraphActivationState(ownerRoot: string, ownerId: string): Promise<GraphActivationStatus> {
  const enabled = hasCaseGraphDatabase(ownerRoot);
  // The answer for the two states that a new request must not overwrite: an unreadable record, and
  // an enabled graph whose database is gone.
  const blocked = { ownerId, enabled, needsRestart: false, canEnable: false };
  let record: GraphActivationRecord | undefined;
  try {
    record = await readActivation(ownerRoot);
  } catch (error) {
    return { ...blocked, error: textOf(error), blockedReason: '启用记录需要修复，现有案件未改变。' };
  }
  const backup = record?.backupPath !== undefined && { backupPath: record.backupPath };
  if (!enabled && record?.phase === 'enabled') {
    const error = '已启用的办理图数据库缺失，未退回旧记录。请保留案件数据并从完整备份恢复。';
    return { ...blocked, error, ...backup };
  }
  const inProgress = activations.has(ownerRoot);
  const isAsked = record?.phase === 'requested' || record?.phase === 'migrating';
  // A record that says 'migrating' while nothing runs here was left by an interrupted run, so it
  // asks for a restart just as 'requested' does. After 'failed' this is false and `canEnable`
  // becomes true, so the owner may ask again.
  const needsRestart = !enabled && isAsked && !inProgress;
  return {
    ownerId,
    enabled,
    needsRestart,
    canEnable: !enabled && !inProgress && !needsRestart,
    ...(inProgress && { blockedReason: '正在备份并校验迁移，完成前保留原案件存储。' }),
    ...(record?.error !== undefined && { error: record.error }),
    ...backup,
    ...(record?.migratedCases !== undefined && { migratedCases: record.migratedCases }),
  };
}

export async function requestGraphActivation(ownerRoot: string, ownerId: string): Promise<GraphActivationStatus> {
  const current = await getGraphActivationState(ownerRoot, ownerId);
  // Asking twice changes nothing: the first `requestedAt` stays.
  if (current.enabled || current.needsRestart) return current;
  if (!current.canEnable) throw new Error(current.blockedReason ?? '办理图暂时无法启用。');
  // The new record replaces the old one whole. The path of an earlier backup is carried over,
  // while an earlier error is dropped.
  const backupPath = (await readActivation(ownerRoot))?.backupPath;
  await saveActivation(ownerRoot, {
    version: 1,
    phase: 'requested',
    requestedAt: now(),
    ...(backupPath !== undefined && { backupPath }),
  });
  return getGraphActivationState(ownerRoot, ownerId);
}

/** Carries out a request from before `startupAt`. Answers whether the owner has a case graph afterwards. */
export async function prepareGraphActivation(
  ownerRoot: string,
  ownerId: string,
  {
    startupAt,
    onBegin,
    migrate = migrateInThread,
  }: { startupAt: string; onBegin?: () => void; migrate?: (order: MigrationOrder) => Promise<number> },
): Promise<boolean> {
  const running = activations.get(ownerRoot);
  if (running) return running;
  // An unreadable record counts as no request here: an existing database is still used, and
  // without one nothing is migrated.
  const request = await readActivation(ownerRoot).catch(() => undefined);
  if (request?.phase !== 'enabled') {
    // This has to come before the check below, which goes by the existence of the file alone and
    // would take an empty database for a finished migration.
    await emptyDatabases.run(ownerRoot, () =>
      setEmptyDatabaseAside(ownerRoot, placeFor(ownerRoot, '.graph-backups', newStamp())),
    );
  }
  if (hasCaseGraphDatabase(ownerRoot)) {
    // The program ended right after the database had arrived. Were it ever lost, the old files must not count again.
    if (request?.phase === 'migrating') await saveActivation(ownerRoot, { ...request, phase: 'enabled' });
    return true;
  }
  if (request?.phase === 'enabled') throw new Error('已启用的办理图数据库缺失，未退回旧 JSON 记录。');
  const isAsked = request?.phase === 'requested' || request?.phase === 'migrating';
  // With a start at 10:00, a request from 09:50 is carried out now and one from 10:05 waits for
  // the next start. The times are compared as texts, so both must have the same format.
  if (!isAsked || request.requestedAt >= startupAt) return false;
  // Another call may have begun while the record was read.
  const activation = activations.get(ownerRoot) ?? activate(ownerRoot, ownerId, request, migrate);
  // Nothing is awaited between the lookup and this line, so two calls can't both start a migration
  // for the same folder.
  activations.set(ownerRoot, activation);
  onBegin?.();
  return activation.finally(() => activations.delete(ownerRoot));
}

/**
 * Colons and dots are replaced to make the time usable as a folder name; the UUID keeps two stamps
 * from the same moment apart.
 */
const newStamp = () => `${now().replace(/[:.]/g, '-')}-${randomUUID()}`;

/**
 * Lies beside the owner's folder, not in it: for `/data/anna` and '.graph-backups' it is
 * `/data/.graph-backups/anna/<stamp>`.
 */
const placeFor = (ownerRoot: string, folder: string, stamp: string) =>
  join(dirname(ownerRoot), folder, basename(ownerRoot), stamp);

async function activate(
  ownerRoot: string,
  ownerId: string,
  { requestedAt }: GraphActivationRecord,
  migrate: (order: MigrationOrder) => Promise<number>,
): Promise<boolean> {
  const stamp = newStamp();
  const backupPath = placeFor(ownerRoot, '.graph-backups', stamp);
  // Keeps the time of the original request, so that after an interruption the next start still
  // finds it older than itself and tries again.
  const record = { version: 1, requestedAt, backupPath } as const;
  try {
    // Written before any work, so that a start after an interruption can tell that a database it
    // finds came from this migration.
    await saveActivation(ownerRoot, { ...record, phase: 'migrating' });
    const order = { ownerRoot, ownerId, backupPath, stagingPath: placeFor(ownerRoot, '.graph-staging', stamp) };
    const migratedCases = await migrate(order);
    await saveActivation(ownerRoot, { ...record, phase: 'enabled', migratedCases });
    return true;
  } catch (error) {
    console.error('[case-graph] the cases could not be moved into a case graph', error);
    // The database may have arrived although saving 'enabled' failed. The graph then counts, and
    // the record left at 'migrating' is corrected by the next preparation.
    if (hasCaseGraphDatabase(ownerRoot)) return true;
    // A failed migration isn't repeated by itself at the next start; it takes a new request.
    await saveActivation(ownerRoot, { ...record, phase: 'failed', error: textOf(error) });
    return false;
  }
}

async function migrateInThread(order: MigrationOrder): Promise<number> {
  const thread = workerThread('graph-migration.worker.js', () => '办理图迁移意外中断，原案件未改变。');
  try {
    return (await thread.request('migrate', order)) as number;
  } finally {
    await thread.stop(new Error('办理图迁移已结束。'));
  }
}

const activationPath = (ownerRoot: string) => join(ownerRoot, 'graph-activation.json');

/**
 * Answers undefined only when there is no record and no sign of damage. Damage throws instead, so
 * that it isn't mistaken for an owner who never asked.
 */
async function readActivation(ownerRoot: string): Promise<GraphActivationRecord | undefined> {
  const { value, corrupted } = await readJsonWithBackup(activationPath(ownerRoot));
  if (value === undefined) {
    if (corrupted) throw new Error('办理图启用记录损坏；已有案件数据未改变，请保留备份后重试。');
    return undefined;
  }
  // The file may hold a plain `null`, which passes the check above; the optional access below
  // turns it into the format error.
  const record = value as GraphActivationRecord | null;
  if (record?.version !== 1 || !phases.includes(record.phase)) throw new Error('不支持的办理图启用记录格式。');
  return record;
}

async function saveActivation(ownerRoot: string, record: GraphActivationRecord): Promise<void> {
  await writeFileAtomicQueued(activationPath(ownerRoot), JSON.stringify(record));
}

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
