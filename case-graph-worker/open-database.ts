import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync, type DatabaseSyncInstance as Database } from '@photostructure/sqlite';
import { syncDirectory } from '../base/atomic-json.ts';
import { patientlySync } from '../base/patiently.ts';
import { comeBackFromCopy, copiedAt } from './database-copy.ts';

/** Tables whose records have an identifier of their own within their case. */
const recordTables = {
  GraphNode: 'kind TEXT, currentRevisionId TEXT, createdAt TEXT, ordinal INTEGER',
  NodeRevision: 'nodeId TEXT, "commit" INTEGER, payload TEXT, ordinal INTEGER',
  GraphRelation: 'kind TEXT, fromId TEXT, toId TEXT, currentRevisionId TEXT, createdAt TEXT, ordinal INTEGER',
  RelationRevision: 'relationId TEXT, "commit" INTEGER, payload TEXT, ordinal INTEGER',
  CaseCommit: 'number INTEGER, payload TEXT, ordinal INTEGER',
  Audit: 'caseCommit INTEGER, payload TEXT, ordinal INTEGER',
  Grant: 'payload TEXT, ordinal INTEGER',
};

/** CaseEntry is what a list needs of a case, so that nobody reads whole records for it, and the last write. */
const caseTables = {
  CaseMeta: 'currentCommit INTEGER, baselineAt TEXT, schemaVersion INTEGER',
  Matter: 'caseId TEXT, payload TEXT',
  CaseEntry: 'commandId TEXT, payload TEXT',
  Receipt: 'caseId TEXT, commandId TEXT, signature TEXT, "commit" INTEGER',
  Layout: 'caseId TEXT, payload TEXT',
};

const tables = [
  ...Object.entries(caseTables).map(
    ([name, columns]) => `CREATE TABLE ${name} (id TEXT PRIMARY KEY NOT NULL, ${columns}) STRICT`,
  ),
  ...Object.entries(recordTables).flatMap(([name, columns]) => [
    `CREATE TABLE ${name} (id TEXT PRIMARY KEY NOT NULL, businessId TEXT, caseId TEXT, ${columns}) STRICT`,
    `CREATE INDEX ${name}Order ON ${name} (caseId, ordinal)`,
  ]),
  // For people who look into the file. As a view, the edges can't get out of step.
  `CREATE VIEW Links AS SELECT r.id, r.businessId, r.caseId, r.kind, r.fromId, r.toId, r.currentRevisionId,
    v.payload ->> 'archived' AS archived
    FROM GraphRelation r JOIN RelationRevision v ON v.id = json_array(r.caseId, r.currentRevisionId)`,
];

/** The form of the whole file. Files from before it was written down say 0. */
const version = 1;

const lockPatienceMs = 5000;
const damaged = '办理图数据库已损坏，未作任何改动。请保留数据库文件，从完整备份恢复或联系支持。';
const newer = '办理图数据库由较新版本的 Corvelane 保存，此版本无法打开，未作任何改动。请更新 Corvelane。';
const older = '办理图数据库由较早版本的 Corvelane 保存，缺少此版本需要的内容，未作任何改动。请联系支持。';

/** The last setting matters at every opening: otherwise the library doesn't flush a commit. */
const settings = `PRAGMA page_size = 8192; PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;
  PRAGMA cache_size = -131072; PRAGMA wal_autocheckpoint = 2048; PRAGMA synchronous = FULL`;

/** Whether there is a file, or what is left of one. */
export const isStored = (path: string) => existsSync(path) || existsSync(`${path}-wal`) || copiedAt(path) > 0;

/** Answers whether no table holds anything. */
export function isEmpty(database: Database): boolean {
  const holdsNothing = (name: string) => database.prepare(`SELECT 1 FROM ${name} LIMIT 1`).get() === undefined;
  return [...Object.keys(caseTables), ...Object.keys(recordTables)].every(holdsNothing);
}

/**
 * Opens the file, or makes it when there is none. Whatever is there already is never completed. A damaged one is kept aside
 * while its copy takes its place, and `restored` is told from when that is.
 */
export async function openDatabase(path: string, restored: (from: Date) => void = () => undefined): Promise<Database> {
  try {
    return await open(path);
  } catch (error) {
    if (failureText(error) !== damaged) throw error;
    const from = await comeBackFromCopy(path);
    if (!from) throw error;
    console.error(`[case-graph] a damaged database was replaced by its copy from ${from.toISOString()}`, error);
    restored(from);
    return open(path);
  }
}

async function open(path: string): Promise<Database> {
  if (!existsSync(path)) {
    if (copiedAt(path) > 0) throw new Error(damaged);
    await create(path);
  }
  // A file that was cut to nothing would open as an empty database, and all cases would seem to be gone.
  if (!beginsLikeDatabase(path)) throw new Error(damaged);
  requireWritable(path);
  const database = new DatabaseSync(path, { timeout: lockPatienceMs });
  try {
    database.exec('PRAGMA locking_mode = EXCLUSIVE');
    const { user_version: found } = database.prepare('PRAGMA user_version').get() as { user_version: number };
    if (found > version) throw new Error(newer);
    const schema = database.prepare(`SELECT name FROM sqlite_schema`).all() as { name: string }[];
    const names = new Set(schema.map(({ name }) => name));
    const expected = [...Object.keys(caseTables), ...Object.keys(recordTables)];
    if (!expected.every((name) => names.has(name))) throw new Error(older);
    database.exec(settings);
    if (found < version) database.exec(`PRAGMA user_version = ${version}`);
    // Small, and read anyway: a file that was cut off is found out now and not in the middle of the work.
    database.prepare('SELECT id, payload FROM CaseEntry').all();
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** The folder arrives with the finished file: one without a database would keep older cases from being moved. */
async function create(path: string): Promise<void> {
  // The log of a database that was taken away would be read into the new one.
  if (existsSync(`${path}-wal`)) throw new Error(damaged);
  const folder = dirname(path);
  const unfinished = `${folder}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { recursive: true });
  const file = join(unfinished, basename(path));
  const database = new DatabaseSync(file, { timeout: lockPatienceMs });
  try {
    database.exec(settings);
    for (const table of tables) database.exec(table);
    database.exec(`PRAGMA user_version = ${version}`);
  } finally {
    database.close();
  }
  if (existsSync(folder)) {
    patientlySync(() => renameSync(file, path));
    rmSync(unfinished, { recursive: true });
  } else patientlySync(() => renameSync(unfinished, folder));
  await syncDirectory(path);
  await syncDirectory(folder);
}

/**
 * An open file that is deleted takes writes as before, and everything is gone when it is closed. Puts all of it back into
 * its place and closes the database; one that is still there stays open. Answers whether it had to.
 */
export async function bringBack(database: Database, path: string): Promise<boolean> {
  if (existsSync(path)) return false;
  mkdirSync(dirname(path), { recursive: true });
  const copy = `${path}.new`;
  rmSync(copy, { force: true });
  database.prepare('VACUUM INTO ?').run(copy);
  database.close();
  patientlySync(() => renameSync(copy, path));
  await syncDirectory(path);
  return true;
}

/** The database itself would speak of a broken disk. */
function requireWritable(path: string): void {
  try {
    for (const place of [path, dirname(path)]) accessSync(place, constants.W_OK);
  } catch (error) {
    throw new Error('办理图数据库所在位置不可写，案件未打开。请检查文件和文件夹的权限。', { cause: error });
  }
}

function beginsLikeDatabase(path: string): boolean {
  const file = openSync(path, 'r');
  try {
    const beginning = Buffer.alloc(16);
    readSync(file, beginning, 0, beginning.length, 0);
    return beginning.toString('latin1') === 'SQLite format 3\0';
  } finally {
    closeSync(file);
  }
}

const sentences: Readonly<Record<string, string>> = {
  SQLITE_CORRUPT: damaged,
  SQLITE_NOTADB: damaged,
  SQLITE_BUSY: '办理图数据库正被另一个程序使用。请关闭该程序，然后重新打开案件。',
  SQLITE_FULL: '磁盘空间不足，本次修改未保存；此前保存的内容不受影响。',
  SQLITE_READONLY: '办理图数据库无法写入，本次修改未保存。请检查文件权限。',
  SQLITE_CANTOPEN: '办理图数据库无法打开，请检查文件和权限。',
  SQLITE_IOERR: '读写办理图数据库时磁盘出错，本次操作未完成。请检查磁盘。',
};

/** What a failure of the database means to a lawyer; any other failure speaks for itself. */
export function failureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const name = 'sqliteCodeName' in error ? String(error.sqliteCodeName) : '';
  const kind = Object.keys(sentences).find((kind) => name === kind || name.startsWith(`${kind}_`));
  return kind ? sentences[kind]! : error.message;
}
