const mostNames = 10;
const longestName = 120;

/** Its end tells more of a long path than its beginning. */
export function shortName(name: string, longest: number): string {
  return name.length > longest ? `…${name.slice(-longest)}` : name;
}

/**
 * The lines that tell something of these files. A model has to read them, too, and who sent the folder chose how many names
 * there are, and how long.
 */
export function noticeOfFiles(names: readonly string[], tell: (names: string) => string): string[] {
  if (names.length === 0) return [];
  const others = names.length - mostNames;
  const notice = tell(
    names
      .slice(0, mostNames)
      .map((name) => shortName(name, longestName))
      .join('、'),
  );
  return others > 0 ? [notice, `此外还有 ${others} 个，未在此列出。`] : [notice];
}
