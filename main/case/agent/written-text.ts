import type { Matter } from '../../../common/case.ts';
import { citedIn, withoutCitations } from '../../../common/cited-sentences.ts';
import { passageMeantBy } from '../../../common/find-passage.ts';
import { cite, paperMark } from '../../../common/links.ts';
import { replaceCitations } from './written-citations.ts';

/**
 * What a model wrote for a case, as it is kept there, on whichever way it comes: an id in other brackets would be printed in
 * a letter, and its source be unknown.
 */
export function textForCase(matter: Matter, text: string): string {
  return replaceCitations(writtenText(text), (id) => cite(passageMeantBy(matter, id)));
}

/** The same for facts and other items whose sources stand beside them: the windows show their text as it is. */
export function itemForCase(matter: Matter, written: string): { text: string; sources: string[] } {
  const text = textForCase(matter, written);
  // A paper without passages is named in the text alone.
  const plain = text.split(papers).map((piece, index) => (index % 2 === 0 ? withoutCitations(piece) : piece));
  return { text: plain.join(''), sources: citedIn(text) };
}

const papers = new RegExp(`(${paperMark})`, 'gi');

/**
 * The same for what may have several paragraphs. Some models write each line break as two signs, and a whole pleading would
 * be one paragraph. In a path they begin the name of a folder.
 */
export function paperForCase(matter: Matter, text: string): string {
  const isPath = /\b[a-z]:\\|\\[^n]/i.test(text);
  const hasLines = text.includes('\n') || isPath || text.split(String.raw`\n`).length < 3;
  return textForCase(matter, hasLines ? text : text.replaceAll(String.raw`\n`, '\n'));
}

/** Around a whole text. */
const fence = /^\s*(`{3,})[^\n`]*\n((?:(?!\1)[^])*?)\s*\1\s*$/;

/** What a model was to write, without the marks that it likes to put around it: they would stand in the paper. */
export function writtenText(text: string): string {
  return text.replace(fence, '$2');
}
