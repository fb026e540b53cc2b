/** The text on one line, at most `limit` long, the "..." of a cut one included. */
export function shortenLine(text: string, limit: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= limit) return line;
  // A character beyond the basic plane takes two places: never leave half of one.
  return `${line
    .slice(0, limit - 3)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()}...`;
}
