import { accountSentencesEnglish } from './account-sentences.ts';
import { caseGraphSentencesEnglish } from './case-graph-sentences.ts';
import { caseSentencesEnglish, surroundingSentencesEnglish } from './case-sentences.ts';
import { systemFailuresEnglish } from './system-failures.ts';

/** Everything that comes to the page as a finished sentence and isn't English yet, in the order in which it is looked for. */
export const finishedSentencesEnglish: Readonly<Record<string, string>> = {
  ...systemFailuresEnglish,
  ...caseSentencesEnglish,
  ...caseGraphSentencesEnglish,
  ...accountSentencesEnglish,
  ...surroundingSentencesEnglish,
};
