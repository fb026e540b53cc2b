/*
 * Runs written answers through the fence filter in pieces of several sizes and expects the same
 * text each time.
 */
import { expect, test } from 'vitest';
import { createFenceFilter } from './plain-fences.ts';

const code = '```python\nx = `1`\n```\n';

test.each([
  ['a whole answer', '```markdown\n## Rent\n\nIt is **£1**.\n```', '## Rent\n\nIt is **£1**.\n\n'],
  [
    'a letter in an answer',
    'The letter:\n```md\nDear Sir\n```\nShall I send it?',
    'The letter:\n\nDear Sir\n\nShall I send it?',
  ],
  ['code', `Run \`ls\`:\n${code}\`a\` is it.`, `Run \`ls\`:\n${code}\`a\` is it.`],
  ['code within a text', `\`\`\`markdown\nSo:\n${code}Done.\n\`\`\`\nBye`, `So:\n${code}Done.\n\nBye`],
  ['a text that was cut off', '```markdown\nThe ren', 'The ren'],
])('the marks of code go around a text, not around code: %s', (_what, written, expected) => {
  // Size 1 tears every mark apart, while 1000 passes each of these answers whole.
  for (const size of [1, 3, 1000]) {
    const filter = createFenceFilter();
    let said = '';
    for (let from = 0; from < written.length; from += size) said += filter.take(written.slice(from, from + size));
    // A closing mark without a line break is held until `rest`, which gives a line break for it.
    expect(said + filter.rest()).toBe(expected);
  }
});
