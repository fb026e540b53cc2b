/*
 * Moves the lists of a case graph between SQLite rows and the forms that the rest of the worker
 * uses. Reading turns rows into JSON texts, or into the maps by which a write is judged; writing
 * inserts what is added and updates what is changed. The size of each map is the ordinal of the
 * next row, so the maps have to match the tables exactly. The rows of a write are therefore stored
 * first, by comparison with the maps as they were, and only then are the same changes taken into
 * the maps.
 */
import type { DatabaseSyncInstance as Database } from '@photostructure/sqlite';
import type { GraphNode, GraphRelation, Grant } from '../common/graph-records.ts';
import type { Changes, Incoming } from './judge-write.ts';
import type { KnownCase } from './known-case.ts';
import type { CaseWrite, GraphList } from './messages.ts';

export type Run = (sql: string, ...values: readonly (string | number | Uint8Array)[]) => void;

interface StoredList {
  table: string;
  /** The record of one row as JSON text. */
  text: string;
}

const payload = 'payload';
/**
 * Nodes and relations have no payload column, so their text is put together from columns; a field
 * that isn't named here would not come back. `businessId` is the record's own identifier, while
 * the column `id` holds the scoped one.
 */
const node = `json_object('id', businessId, 'caseId', caseId, 'kind', kind, 'currentRevisionId', currentRevisionId,
  'createdAt', createdAt)`;
const relation = `json_object('id', businessId, 'caseId', caseId, 'kind', kind, 'from', fromId, 'to', toId,
  'currentRevisionId', currentRevisionId, 'createdAt', createdAt)`;

const storedLists: Record<GraphList, StoredList> = {
  nodes: { table: 'GraphNode', text: node },
  nodeRevisions: { table: 'NodeRevision', text: payload },
  relations: { table: 'GraphRelation', text: relation },
  relationRevisions: { table: 'RelationRevision', text: payload },
  commits: { table: 'CaseCommit', text: payload },
  audit: { table: 'Audit', text: payload },
  grants: { table: 'Grant', text: payload },
};

/** A record's identifier across all cases. */
export const scopedId = (caseId: string, id: string) => JSON.stringify([caseId, id]);

const rowsAtOnce = 200;

/**
 * The JSON texts of a list, in the order in which its records were stored. A few rows at a time: an open row iterator of
 * the library doesn't survive a pause.
 */
export function* storedTexts(database: Database, list: GraphList, caseId: string): Generator<Uint8Array> {
  const { table, text } = storedLists[list];
  // Table and expression come from the constants above and can't be bound as parameters; the case
  // identifier is bound. The cast hands the text over as bytes.
  const some = database.prepare(
    `SELECT CAST(${text} AS BLOB) AS text FROM ${table} WHERE caseId = ? AND ordinal >= ? ORDER BY ordinal LIMIT ${rowsAtOnce}`,
  );
  // `first` is an ordinal, not a row count, so paging relies on ordinals running from 0 without
  // gaps. With 450 records the queries start at 0, 200 and 400, and the last one ends the loop
  // with 50 rows. With exactly 400 the third finds nothing and ends it.
  for (let first = 0; ; first += rowsAtOnce) {
    const rows = some.all(caseId, first) as { text: Uint8Array }[];
    for (const row of rows) yield row.text;
    if (rows.length < rowsAtOnce) return;
  }
}

export function storedText(database: Database, list: GraphList, caseId: string, id: string): string {
  const { table, text } = storedLists[list];
  const row = database.prepare(`SELECT ${text} AS text FROM ${table} WHERE id = ?`).get(scopedId(caseId, id));
  // The row has to exist, or this throws. `judgeWrite` keeps to that by asking only for records
  // that are already in the known maps.
  return (row as { text: string }).text;
}

/** Reads what the next write is judged by. */
export function readKnownLists(
  database: Database,
  caseId: string,
): Omit<KnownCase, 'command' | 'currentCommit' | 'baselineAt' | 'record'> {
  // The map is filled by ordinal, and that order counts: `judgeWrite` compares it with the order
  // of the histories in a whole case.
  const records = <Value extends { id: string }>(list: GraphList) => {
    const found = new Map<string, Value>();
    for (const text of storedTexts(database, list, caseId)) {
      const value = JSON.parse(Buffer.from(text).toString()) as Value;
      found.set(value.id, value);
    }
    return found;
  };
  // `owner` goes into the query as an SQL expression, so it may be a column or a literal. Payloads
  // aren't read here.
  const owners = (table: string, owner: string) => {
    const rows = database.prepare(
      `SELECT businessId AS id, ${owner} AS owner FROM ${table} WHERE caseId = ? ORDER BY ordinal`,
    );
    return new Map((rows.all(caseId) as { id: string; owner: string }[]).map(({ id, owner }) => [id, owner]));
  };
  return {
    nodes: records<GraphNode>('nodes'),
    nodeRevisions: owners('NodeRevision', 'nodeId'),
    relations: records<GraphRelation>('relations'),
    relationRevisions: owners('RelationRevision', 'relationId'),
    commits: owners('CaseCommit', `''`),
    audit: owners('Audit', `''`),
    grants: records<Grant>('grants'),
  };
}

/** Stores what a write brings, in the open transaction. */
export function writeChanges(run: Run, caseId: string, changes: Changes, known: KnownCase | undefined): void {
  // Ordinals go on from the number of records known: with three stored, two new ones get 3 and 4.
  // `valuesOf` must give its values in the order of `columns`.
  const add = <Value extends { id: string }>(
    table: string,
    { added }: { added: readonly Incoming<Value>[] },
    before: ReadonlyMap<string, unknown> | undefined,
    columns: string,
    valuesOf: (record: Incoming<Value>) => readonly (string | number | Uint8Array)[],
  ) => {
    // Payloads come as bytes, which a TEXT column of a STRICT table refuses without the cast.
    // `nodeId,"commit",payload` becomes `?,?,CAST(? AS TEXT)`; a blank after a comma would keep
    // `payload` from being recognised.
    const marks = columns.replace(/[^,]+/g, (name) => (name === 'payload' ? 'CAST(? AS TEXT)' : '?'));
    const sql = `INSERT INTO ${table} (id, businessId, caseId, ordinal, ${columns}) VALUES (?, ?, ?, ?, ${marks})`;
    let ordinal = before?.size ?? 0;
    for (const record of added) {
      run(sql, scopedId(caseId, record.value.id), record.value.id, caseId, ordinal++, ...valuesOf(record));
    }
  };
  add('GraphNode', changes.nodes, known?.nodes, 'kind,currentRevisionId,createdAt', ({ value }) => [
    value.kind,
    value.currentRevisionId,
    value.createdAt,
  ]);
  add(
    'GraphRelation',
    changes.relations,
    known?.relations,
    'kind,fromId,toId,currentRevisionId,createdAt',
    ({ value }) => [value.kind, value.from, value.to, value.currentRevisionId, value.createdAt],
  );
  add('NodeRevision', changes.nodeRevisions, known?.nodeRevisions, 'nodeId,"commit",payload', ({ value, text }) => [
    value.nodeId,
    value.commit,
    text,
  ]);
  add(
    'RelationRevision',
    changes.relationRevisions,
    known?.relationRevisions,
    'relationId,"commit",payload',
    ({ value, text }) => [value.relationId, value.commit, text],
  );
  add('CaseCommit', changes.commits, known?.commits, 'number,payload', ({ value, text }) => [value.number, text]);
  add('Audit', changes.audit, known?.audit, 'caseCommit,payload', ({ value, text }) => [value.caseCommit, text]);
  add('Grant', changes.grants, known?.grants, 'payload', ({ text }) => [text]);

  // Only this column needs an update, since `judgeWrite` refuses a node or relation that differs
  // in anything else.
  const setCurrent = (
    table: string,
    changed: readonly Incoming<GraphNode | GraphRelation>[],
    before: 'nodes' | 'relations',
  ) => {
    for (const { value } of changed) {
      // A whole case brings every stored record as changed, so those with the same revision are
      // passed over. This needs `known` as it was before the write.
      if (known?.[before].get(value.id)?.currentRevisionId === value.currentRevisionId) continue;
      run(
        `UPDATE ${table} SET currentRevisionId = ? WHERE id = ?`,
        value.currentRevisionId,
        scopedId(caseId, value.id),
      );
    }
  };
  setCurrent('GraphNode', changes.nodes.changed, 'nodes');
  setCurrent('GraphRelation', changes.relations.changed, 'relations');
  // A revocation lies inside the payload, so the whole text is replaced.
  for (const { value, text } of changes.grants.changed) {
    run('UPDATE "Grant" SET payload = CAST(? AS TEXT) WHERE id = ?', text, scopedId(caseId, value.id));
  }
}

/** Takes a write that is stored into what is known of its case. */
export function knownAfter(
  known: KnownCase | undefined,
  write: CaseWrite,
  changes: Changes,
  record: Uint8Array,
): KnownCase {
  const grow = <Value extends { id: string }, Known>(
    before: Map<string, Known> | undefined,
    { added, changed }: { added: readonly Incoming<Value>[]; changed: readonly Incoming<Value>[] },
    knownOf: (value: Value) => Known,
  ) => {
    // The maps of `known` are extended in place, not copied, so the write must be stored by now.
    // Setting an existing key keeps its position, and new keys follow in the order in which their
    // rows got ordinals.
    const grown = before ?? new Map<string, Known>();
    for (const { value } of [...changed, ...added]) grown.set(value.id, knownOf(value));
    return grown;
  };
  return {
    command: write.commandId,
    currentCommit: write.currentCommit,
    baselineAt: write.baselineAt,
    nodes: grow(known?.nodes, changes.nodes, (node) => node),
    nodeRevisions: grow(known?.nodeRevisions, changes.nodeRevisions, ({ nodeId }) => nodeId),
    relations: grow(known?.relations, changes.relations, (relation) => relation),
    relationRevisions: grow(known?.relationRevisions, changes.relationRevisions, ({ relationId }) => relationId),
    commits: grow(known?.commits, changes.commits, () => ''),
    audit: grow(known?.audit, changes.audit, () => ''),
    grants: grow(known?.grants, changes.grants, (grant) => grant),
    record,
  };
}
