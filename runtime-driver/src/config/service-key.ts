/**
 * One form for all ways to write a service's address, without a "/" at the end, so that paths can be appended.
 * Says nothing about whether the address is one: what is none comes back as it is.
 */
export function normalizeServiceKey(address: string): string {
  const text = address.trim();
  const parsed = URL.canParse(text) ? new URL(text).href : text;
  return parsed.replace(/\/+$/, '');
}
