/** Changes to a record; an optional field given as `undefined` is taken away. */
export type Changes<Record> = {
  [Field in keyof Record]?: object extends Pick<Record, Field> ? Record[Field] | undefined : Record[Field];
};

/** A changed copy of the record. */
export function changed<Record extends object>(record: Record, changes: Changes<Record>): Record {
  const copy = { ...record, ...changes };
  for (const [field, value] of Object.entries(changes)) {
    if (value === undefined) delete copy[field as keyof Record];
  }
  return copy as Record;
}
