import { citationMark, citedIds, paperMark } from './links.ts';

/**
 * What the agent writes as `[[<passage id>]]` behind each fact, taken out of the text: papers for others are printed
 * without it, and the window shows which sentence rests on what.
 */

/** Other words in such brackets are the text's own. */
const mark = `(?:${citationMark}|${paperMark})`;
/** Several in a row, and the brackets that hold nothing else. */
const marks = `${mark}(?:[ ,;，、；]*${mark})*`;
/** What leads to a citation goes with it: "(see)" and "，见。" would be left. */
const see = String.raw`(?:详见|参见|见|see(?: also)?) *`;
const lead = String.raw`(?:${see}|(?:证据来源|来源|出处|依据|证据|sources?|evidence) *[:：] *)`;
const written = String.raw`(?:[（(] *${lead}?${marks} *[)）]|[，,；;] *${see}${marks}(?=[ \t]*(?:[。.；;）)\n]|$))|${marks})`;
const atStart = new RegExp(String.raw`^([ \t]*)(?:${lead}${marks}(?=[ \t]*$)|${written})[ \t]*`, 'gim');
const elsewhere = new RegExp(String.raw`(?<![ \t])[ \t]*${written}`, 'gi');
/** Chinese has no blanks between its sentences, so that behind a citation was only there to set it off. */
const inChinese = new RegExp(
  String.raw`(?<=[\p{Script=Han}。，；：、！？）》」]”?)[ \t]*${written}[ \t]+(?=[\p{Script=Han}\d“《（「])`,
  'giu',
);

/** The text without its citations, and without the blanks that set them off. */
export function withoutCitations(text: string): string {
  return text.replace(atStart, '$1').replace(inChinese, '').replace(elsewhere, '');
}

export interface CitedSentence {
  text: string;
  /** The ids of the passages that it rests on. */
  sources: string[];
  /** Papers without passages, with the place in each. */
  papers?: string[];
}

/** The passages among what a text names in such brackets, each once, in the order of their first citation. */
export function citedIn(text: string): string[] {
  return citedIds(text).filter((id) => /^\S+-\d+$/.test(id));
}

/**
 * Behind a full stop and what it takes along: closing signs and citations. In doubt there is no end, since half a sentence
 * may say the opposite. `No. 5` and `Mr. Roe` end none, nor does a quotation in the middle of one.
 */
const sentenceEnd = new RegExp(
  String.raw`(?<=[。！？](?: *${mark})*)(?! *\[\[)(?=[^"”’」』）)\s])|` +
    String.raw`(?<=(?<!\b(?:\p{L}|Mr|Mrs|Ms|Dr|Prof|Ltd|Co|Inc|Corp|Hon|St|vs|Messrs))[.!?]["”’)]*(?: *${mark})*)\s+(?=["“‘(]?\p{Lu})`,
  'u',
);

/** The full stop behind a paragraph's number ends no sentence. */
const onlyNumber = /^\s*(?:\d{1,3}[.)])?\s*$/;

/** The sentences of a text, each with its citations. A table's row is one. */
export function sentencesIn(text: string): string[] {
  return text
    .split('\n')
    .flatMap((line) => (/^\s*\|/.test(line) ? [line] : line.split(sentenceEnd)))
    .filter((sentence) => !onlyNumber.test(sentence));
}

/** The sentences of a text, whole, that the part from `start` to `end` touches. */
export function sentencesAround(text: string, start: number, end: number): string {
  let from = 0;
  for (const { index, 0: gap } of text.matchAll(new RegExp(sentenceEnd, 'gu'))) {
    if (index <= start && index + gap.length < text.length) from = index + gap.length;
    if (index >= Math.max(end, start + 1)) return text.slice(from, index).trim();
  }
  return text.slice(from).trim();
}
