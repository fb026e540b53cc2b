/** `[[<anchor id>]]` in the text of a result. */
export const citation = /\[\[([^\]]+)\]\]/g;

/** The passages a text cites, each once, in the order of their first citation. */
export function citedIds(body: string): string[] {
  return [...new Set(Array.from(body.matchAll(citation), ([, id]) => id!))];
}
