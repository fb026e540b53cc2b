/*
 * Checks how prompts from buttons and skills are merged with what is already written. The results
 * are compared as whole strings or taken apart again into text and case contexts, since a context
 * travels inside the prompt.
 */
import { expect, test } from 'vitest';
import { caseContextBlock, splitCaseContext } from '../../common/case-context.ts';
import { joinPrompts, promptForSkill, promptToGoOnWith } from './joined-prompts.ts';

// A command replaces an earlier command and goes in front of the words; a skill that is plain text
// goes behind them, after an empty line.
test.each([
  ['', '/skill:timeline ', '/skill:timeline '],
  ['从一月开始\n列到今天', '/skill:timeline ', '/skill:timeline 从一月开始\n列到今天'],
  ['/skill:timeline ', '/skill:evidence ', '/skill:evidence '],
  ['/skill:timeline 从一月开始', '/skill:evidence ', '/skill:evidence 从一月开始'],
  ['从一月开始', 'Create a new skill.', '从一月开始\n\nCreate a new skill.'],
])('"%s" with %s', (written, skill, prompt) => {
  expect(promptForSkill(written, skill)).toBe(prompt);
});

// The Chinese sentence ends in its own full stop, not in ".", so no blank is added.
test.each([
  ['Revise the selected passage.', 'Revise the selected passage. '],
  ['修改选中内容。', '修改选中内容。'],
])('What is typed behind "%s" stands apart from it', (instruction, shown) => {
  const context = caseContextBlock({ files: [{ fileId: 'f', versionId: 'v', name: 'Lease.docx' }] });
  const prompt = promptToGoOnWith(instruction + context);
  expect(splitCaseContext(prompt)).toMatchObject({ text: shown, contexts: [{ files: [{ fileId: 'f' }] }] });
});

test('a button that is pressed again adds only what is new', () => {
  const about = (quote: string) =>
    `Revise the passage. ${caseContextBlock({ files: [{ fileId: 'f', versionId: 'v', name: 'Lease.docx' }], quote })}`;
  const first = joinPrompts('Hello', about('Rent'));
  expect(splitCaseContext(first)).toMatchObject({
    text: 'Hello\n\nRevise the passage. ',
    contexts: [{ quote: 'Rent' }],
  });
  expect(joinPrompts(first, about('Rent'))).toBe(first);
  // The sentence is there already, but the quote is new: only the second context is appended.
  const { text, contexts } = splitCaseContext(joinPrompts(first, about('Term')));
  expect([text, contexts.map(({ quote }) => quote)]).toEqual(['Hello\n\nRevise the passage. ', ['Rent', 'Term']]);
});
