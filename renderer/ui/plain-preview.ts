/** More than any row shows; a preview may be a whole answer. */
const LONGEST = 400;

/** The beginning of a message as one plain line: a row has no room for headings, lists, emphasis and citations. */
export function plainPreview(message: string): string {
  return (
    message
      .slice(0, LONGEST)
      // What a prompt carries for the agent alone, also where it was cut off.
      .replace(/<corvelane_case_context>.*/s, '')
      // A message may come as one line, and end in the middle of a link.
      .replace(/ [-*+] (?=\[)/g, ' ')
      .replace(/\s*\[\[[\da-f-]*\]\]|!?\[([^\]]*)\]\([^)]*(?:\)|…$)|\[(?=[^\]]*…$)/gi, '$1')
      .replace(/^[ \t]*(?:```.*|#{1,6}[ \t]|>[ \t]?|[-*+][ \t])/gm, '')
      // The line below the head of a table.
      .replace(/\|[ \t]*:?-+:?[ \t]*(?=\|)/g, '|')
      .replace(/:?-{3,}:?|\*\*|__|~~|`|\||\*(?=\S)(.+?)\*/g, '$1')
      .replace(/\s+/g, ' ')
      .trim()
  );
}
