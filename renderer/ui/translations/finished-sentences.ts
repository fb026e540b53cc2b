import { accountSentencesChinese, accountSentencesEnglish } from './account-sentences.ts';
import { caseGraphSentencesEnglish } from './case-graph-sentences.ts';
import { caseSentencesEnglish, surroundingSentencesEnglish } from './case-sentences.ts';
import { programSentencesChinese } from './program-sentences.ts';
import { systemFailuresChinese, systemFailuresEnglish } from './system-failures.ts';

/** Everything that comes to the page as a finished sentence and isn't English yet, in the order in which it is looked for. */
export const finishedSentencesEnglish: Readonly<Record<string, string>> = {
  ...systemFailuresEnglish,
  ...caseSentencesEnglish,
  ...caseGraphSentencesEnglish,
  ...accountSentencesEnglish,
  ...surroundingSentencesEnglish,
};

/** The same for Chinese lawyers, of what comes in English. */
export const finishedSentencesChinese: Readonly<Record<string, string>> = {
  ...systemFailuresChinese,
  ...programSentencesChinese,
  ...accountSentencesChinese,
};
