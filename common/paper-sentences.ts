import type { CaseFile, FileVersion } from './case.ts';
import { type CitedSentence, citedIn, sentencesIn, withoutCitations } from './cited-sentences.ts';
import { papersIn } from './links.ts';
import { readMarkdown } from './markdown/read-markdown.ts';
import { textOf } from './markdown/text-of.ts';
import { withoutTags } from './markdown/without-tags.ts';
import { type Papers, resultOf } from './paper-sources.ts';
import { lineOf } from './version-line.ts';

/** The program loads this when it is needed: with the reader of Markdown, for which no start should wait. */

/** Which sentence of a version rests on what. One that was changed outside may not stand in the text any more. */
export function sentencesOf(matter: Papers, file: CaseFile, version: FileVersion): readonly CitedSentence[] {
  for (const one of lineOf(matter, file, version)) {
    if (one.sentences) return one.sentences;
    const result = resultOf(matter, one);
    if (result) return citedSentences(result.body);
  }
  return [];
}

/** Every sentence of a Markdown text that cites something: whole, without Markdown's signs, a table's row as a row. */
export function citedSentences(body: string): CitedSentence[] {
  return sentencesIn(body).flatMap((sentence) => {
    const [sources, papers] = [citedIn(sentence), papersIn(sentence)];
    if (sources.length + papers.length === 0) return [];
    return [{ text: plain(withoutCitations(sentence)), sources, ...(papers.length > 0 && { papers }) }];
  });
}

function plain(sentence: string): string {
  const text = sentence.trim();
  if (!text.startsWith('|')) return wordsOf(text).replace(/^\d{1,3}[.)] +/, '');
  return text
    .split(/(?<!\\)\|/)
    .map(wordsOf)
    .filter(Boolean)
    .join(' · ');
}

function wordsOf(text: string): string {
  return textOf(readMarkdown(withoutTags(text)))
    .replaceAll('\n', ' ')
    .trim();
}
