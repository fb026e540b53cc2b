/** What is pasted along with a key, such as a line break or a full-width sign, would only fail at the first question. */
export function checkedKey(text: string): string {
  const key = text.trim();
  if (!key) throw new Error('Enter a key.');
  if (!/^[\x21-\x7e]+$/.test(key)) throw new Error('This key holds signs that no key has. Copy it again.');
  return key;
}
