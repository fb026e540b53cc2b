/** "find-skills" reads "Find Skills". */
export function titleCase(text: string): string {
  // Doubled or outer separators leave empty pieces, which have no first letter.
  const words = text.split(/[-_]/).filter(Boolean);
  return words.map((word) => word[0]!.toUpperCase() + word.slice(1)).join(' ');
}
