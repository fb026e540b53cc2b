/**
 * Whether two records say the same. A member without a value is the same as none. Parts that are the same object aren't
 * looked through, so comparing a whole document costs nothing as long as nobody wrote it anew. Members with an ignored
 * name count nowhere.
 */
export function sameValue(one: unknown, other: unknown, ignored: readonly string[] = []): boolean {
  if (one === other) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false;
  if (Array.isArray(one) || Array.isArray(other)) {
    if (!Array.isArray(one) || !Array.isArray(other) || one.length !== other.length) return false;
    return one.every((item, index) => sameValue(item, other[index], ignored));
  }
  const [fields, others] = [one as Record<string, unknown>, other as Record<string, unknown>];
  const names = new Set([...Object.keys(fields), ...Object.keys(others)]);
  for (const name of names)
    if (!ignored.includes(name) && !sameValue(fields[name], others[name], ignored)) return false;
  return true;
}
