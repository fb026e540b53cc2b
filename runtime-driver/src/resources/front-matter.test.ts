/*
 * Checks which fields and which body `readFrontMatter` takes from a text.
 */
import { expect, test } from 'vitest';
import { readFrontMatter } from './front-matter.ts';

// Each row holds a title, the text, its fields and its body. In the last row "---" isn't at the
// head, so the whole text stays body.
test.each<[string, string, Record<string, string>, string]>([
  [
    'plain and quoted',
    '---\nname: a # short\nTitle: "He said \\"no\\": never"\nwho: \'it\'\'s\'\n---\nBody\n',
    { name: 'a', title: 'He said "no": never', who: "it's" },
    'Body\n',
  ],
  [
    'folded, from Windows',
    '\uFEFF---\r\ndescription: >-\r\n  first\r\n  second\r\nname: b\r\n---\r\nBody',
    { description: 'first second', name: 'b' },
    'Body',
  ],
  ['lines kept', '---\ndescription: |\n  first\n  second\n---\n', { description: 'first\nsecond' }, ''],
  ['none', '# Title\n---\nname: x\n---\n', {}, '# Title\n---\nname: x\n---\n'],
])('%s', (_name, text, fields, body) => {
  expect(readFrontMatter(text)).toEqual({ fields, body });
});
