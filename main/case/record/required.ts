/** The identifier of a case or a document, which also names files on disk. */
export function requireId(value: unknown): string {
  if (typeof value !== 'string' || !/^[a-zA-Z0-9-]{1,100}$/.test(value)) throw new Error('无效的案件或材料标识');
  return value;
}

export function requireText(value: unknown, label: string, limit = 4000): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text || (value as string).length > limit) throw new Error(`${label}不能为空，且不能超过 ${limit} 字符`);
  return text;
}
