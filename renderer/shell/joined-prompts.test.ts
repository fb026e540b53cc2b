import { expect, test } from 'vitest';
import { promptForSkill } from './joined-prompts.ts';

test.each([
  ['', '/skill:timeline ', '/skill:timeline '],
  ['从一月开始\n列到今天', '/skill:timeline ', '/skill:timeline 从一月开始\n列到今天'],
  ['/skill:timeline ', '/skill:evidence ', '/skill:evidence '],
  ['/skill:timeline 从一月开始', '/skill:evidence ', '/skill:evidence 从一月开始'],
  ['从一月开始', 'Create a new skill.', '从一月开始\n\nCreate a new skill.'],
])('"%s" with %s', (written, skill, prompt) => {
  expect(promptForSkill(written, skill)).toBe(prompt);
});
