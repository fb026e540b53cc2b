/*
 * Checks that what the program says can be read in both languages. Helpers collect the sentences
 * from the sources with `{}` where a value comes in, and a sentence reader built from a
 * translation table has to find wording for them. Two further tests cover the refusal of a
 * malformed tool call and the names and descriptions of the skills that ship with the program.
 */
import { expect, test } from 'vitest';
import { legalBuiltinSkills } from '../main/shell/builtin-skills.ts';
import { checkArguments } from '../runtime-driver/src/agent/tool-arguments.ts';
import { createSentenceReader } from '../renderer/ui/program-sentences.ts';
import { chineseNamesEnglish } from '../renderer/ui/translations/chinese-names.ts';
import { chinese } from '../renderer/ui/translations/chinese.ts';
import { composerChinese } from '../renderer/ui/translations/composer-chinese.ts';
import { settingsChinese } from '../renderer/ui/translations/settings-chinese.ts';
import { finishedSentencesChinese, finishedSentencesEnglish } from '../renderer/ui/translations/finished-sentences.ts';
import { caseSentences, englishSentences } from './support/told-sentences.ts';

/**
 * A sentence that fails here needs its English wording in `renderer/ui/translations/case-sentences.ts`, as a lawyer would
 * put it. Blanks stand for what comes in: `{name}`, `{names}` for a list, `{message}` for another sentence.
 */
test('Whatever the case side says in Chinese, an English-speaking lawyer reads in English', async () => {
  const inEnglish = createSentenceReader(finishedSentencesEnglish);
  const sentences = await caseSentences();
  // Guards against a collector that finds next to nothing, with which the check below would pass
  // on an empty list.
  expect(sentences.length).toBeGreaterThan(150);
  const isRead = (text: string) => {
    // The blanks are filled with a 7, so that the reader gets a finished sentence. An answer that
    // still holds Chinese characters counts as unread.
    const english = inEnglish(text.replaceAll('{}', '7'));
    return english !== undefined && !/\p{Script=Han}/u.test(english);
  };
  expect(sentences.filter(({ text }) => !isRead(text)).map(({ file, text }) => `${file}: ${text}`)).toEqual([]);
});

/** The same the other way round, in `renderer/ui/translations/program-sentences.ts`. */
test('Whatever the program says in English, a Chinese lawyer reads in Chinese', async () => {
  // Where two tables share a key, the later one wins.
  const chineseTexts = { ...settingsChinese, ...composerChinese, ...chinese, ...finishedSentencesChinese };
  const inChinese = createSentenceReader(chineseTexts);
  const known = Object.keys(chineseTexts);
  const sentences = await englishSentences();
  expect(sentences.length).toBeGreaterThan(150);
  const isRead = (text: string) => {
    if (inChinese(text.replaceAll('{}', '7')) !== undefined) return true;
    // Whole clauses may come in, each of which makes a sentence of its own.
    const parts = text
      .replace(/\. \{\}$/, '.')
      .split('{}')
      .map((part) => part.replaceAll(/[$()*+./?[\\\]^{|}-]/g, '\\$&'));
    // The fixed parts must occur in a known sentence in this order: `Could not open {}: {}`
    // becomes `^Could not open .*: .*$`. A text without a blank has a single part and is refused,
    // since it should have been found directly. The `s` flag lets a blank span line breaks.
    return parts.length > 1 && known.some((sentence) => new RegExp(`^${parts.join('.*')}$`, 's').test(sentence));
  };
  expect(sentences.filter(({ text }) => !isRead(text)).map(({ file, text }) => `${file}: ${text}`)).toEqual([]);
});

test('Why a call of the agent was refused, a Chinese lawyer reads in Chinese', async () => {
  // The call below is wrong twice over: `n` is text instead of a number, and the required `m` is
  // missing.
  const parameters = { type: 'object', properties: { n: { type: 'number' } }, required: ['n', 'm'] };
  const tool = { name: 'count', label: '', description: '', parameters, execute: () => Promise.reject(new Error()) };
  // Acceptance is turned into text too, so a call that gets through fails the comparison instead
  // of passing unnoticed.
  const refusal = await checkArguments(tool, { n: 'x' }).then(String, (error: Error) => error.message);
  expect(createSentenceReader(finishedSentencesChinese)(refusal)).toBe('调用 count 的参数有误，未执行。');
});

test('An English-speaking lawyer knows what each skill that ships with the program does', () => {
  const skills = legalBuiltinSkills('resources');
  const texts = skills.flatMap(({ displayName = '', description }) => [displayName, description]);
  // Looks at the table's own keys, so a word such as `constructor` doesn't pass by inheritance.
  expect(texts.filter((text) => !Object.hasOwn(chineseNamesEnglish, text))).toEqual([]);
});
