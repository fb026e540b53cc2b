import { withoutCitations } from '../cited-sentences.ts';
import { withoutOpenCitation } from '../links.ts';
import { markOpenBold } from './open-bold.ts';
import { readMarkdown } from './read-markdown.ts';
import { textOf } from './text-of.ts';

/** More than any row shows; a preview may be a whole answer. */
const LONGEST = 400;

/** A text without any of these says what is written, and there may be thousands of rows. */
const SIGNS = /[*_`~#>|\\[&<]|^[ \t]*(?:[-+] |[-=]+$)/m;

/** The beginning of a message as one plain line: a row has no room for headings, lists, emphasis and citations. */
export function plainPreview(message: string): string {
  const beginning = withoutCitations(withoutOpenCitation(message.slice(0, LONGEST)))
    // What a prompt carries for the agent alone, also where it was cut off.
    .replace(/<corvelane_case_context>.*/s, '')
    // A message may come as one line, with the signs of a quoted letter in it, and end in the middle of a link.
    .replace(/^>.*|.* > > .*/s, (quoted) => quoted.replace(/(^| )>(?: >)* /g, '$1'))
    .replace(/ [-*+] (?=\[)/g, ' ')
    .replace(/!?\[([^\]]*)\]\([^)]*$|\[(?=[^\]]*$)|\*\*$/g, '$1');
  return (
    (SIGNS.test(beginning) ? wordsOf(beginning) : beginning)
      // So may a table; what stands below its head has no words.
      .replace(/\|[ \t]*:?-+:?[ \t]*(?=\|)/g, '|')
      .replace(/[|\s]+/g, ' ')
      .trim()
  );
}

function wordsOf(markdown: string): string {
  const tree = readMarkdown(markdown);
  markOpenBold(tree);
  return textOf(tree);
}
