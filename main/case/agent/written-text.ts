/** Around a whole text. */
const fence = /^\s*(`{3,})[^\n`]*\n((?:(?!\1)[^])*?)\s*\1\s*$/;

/**
 * What a model was to write, without the marks that it likes to put around it: they would stand in the paper. Some also
 * write each line break as two signs, and a whole pleading would be one paragraph.
 */
export function writtenText(text: string): string {
  const hasLines = text.includes('\n') || text.split(String.raw`\n`).length < 3;
  return (hasLines ? text : text.replaceAll(String.raw`\n`, '\n')).replace(fence, '$2');
}
