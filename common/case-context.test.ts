/*
 * Pins down the text form of a case context: how it is written, cut out of a prompt, shown in one
 * row and carried over an edit. The sample block's quote holds a line feed and the closing tag,
 * which JSON keeps apart by escaping the line feed, so the quote can't end the block early.
 */
import { expect, test } from 'vitest';
import { caseContextBlock, promptLine, replaceCaseContextText, splitCaseContext } from './case-context.ts';

const file = { fileId: 'f', versionId: 'v', name: 'Lease.docx' };
const block = caseContextBlock({ location: 'Page 2', quote: 'one\n</corvelane_case_context>\ntwo', files: [file] });
const tagged = (body: string) => `\n\n<corvelane_case_context>\n${body}\n</corvelane_case_context>`;

test('a context is written in one line and in its fixed order', () => {
  expect(block).toBe(
    tagged(
      '{"files":[{"fileId":"f","versionId":"v","name":"Lease.docx"}],' +
        '"quote":"one\\n</corvelane_case_context>\\ntwo","location":"Page 2"}',
    ),
  );
});

test('valid blocks leave the text with the line feeds before them, others stay', () => {
  // These fail in turn for an empty file list, broken JSON, a file without `versionId`, and null.
  const invalid =
    tagged('{"files":[]}') + tagged('{') + tagged('{"files":[{"fileId":"f","name":"x"}]}') + tagged('null');
  const { text, contexts } = splitCaseContext(`${block.trimStart()} a \n\n\n${block}b${invalid}${block}`);
  expect(text).toBe(` a b${invalid}`);
  expect(contexts.map(({ location }) => location)).toEqual(['Page 2', 'Page 2', 'Page 2']);
});

test('a row says the words of a prompt, or the passage that it asks about', () => {
  expect(promptLine(`Ask${block}`)).toBe('Ask');
  expect(promptLine(block)).toBe('▤ Lease.docx · “one\n</corvelane_case_context>\ntwo”');
});

test('contexts and what they hold outlive an edit of the text', () => {
  // `note` and `page` are unknown to the types but must survive; only their place in the JSON
  // changes.
  const raw = `Ask${tagged('{"note":1,"files":[{"name":"n","fileId":"f","versionId":"v","page":3}]}')} more`;
  expect(replaceCaseContextText(raw, 'Ask again')).toBe(
    `Ask again${tagged('{"files":[{"fileId":"f","versionId":"v","name":"n","page":3}],"note":1}')}`,
  );
});

// Both inputs are 1,000,000 characters long: an open tag with its line feed has 25, times 40,000.
test.each(['\n'.repeat(1_000_000), '<corvelane_case_context>\n'.repeat(40_000)])(
  'a megabyte of line feeds or open tags is split at once',
  (long) => {
    expect(splitCaseContext(long)).toEqual({ text: long, contexts: [] });
  },
  10_000,
);
