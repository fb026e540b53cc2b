/** What a case graph refuses. Pages tell the kinds apart by their names. */

/** A rule of the graph is broken. */
export class GraphValidationError extends Error {
  override name = 'GraphValidationError';
}

/** The actor may not do this, or not here. */
export class GraphPermissionError extends Error {
  override name = 'GraphPermissionError';
}

/** The request was prepared against another commit. It is given back, so that nothing typed is lost. */
export class GraphConflictError extends Error {
  override name = 'GraphConflictError';
  readonly actual: number;
  readonly expected: number;
  readonly candidate: unknown;

  constructor(actual: number, expected: number, candidate: unknown) {
    super('案件已在其他操作中更新；本次候选修改未覆盖当前数据。');
    this.actual = actual;
    this.expected = expected;
    this.candidate = structuredClone(candidate);
  }
}

export function requireValue(condition: unknown, message: string): asserts condition {
  if (!condition) throw new GraphValidationError(message);
}

export function text(value: unknown, label: string, limit: number): asserts value is string {
  const isGiven = typeof value === 'string' && value.trim() !== '' && value.length <= limit;
  requireValue(isGiven, `${label}不能为空且不得超过${limit}字。`);
}

/** Node and relation ids end up in keys, paths and addresses. */
export function identity(value: unknown): asserts value is string {
  text(value, '对象标识', 500);
  // oxlint-disable-next-line no-control-regex -- these are what is refused
  requireValue(!/[\s/\\\0-\x1f]/.test(value), '对象标识不能包含路径或控制字符。');
}
