/*
 * Runs caseToolText over one sample answer a row and compares the whole text, line breaks
 * included, under an English translator.
 */
import { expect, test } from 'vitest';
import { createTranslator } from '../ui/i18n.tsx';
import { caseToolText } from './case-tool-text.ts';

/**
 * The page label comes out as "Page 2" in the first row. The second row puts a line label in its
 * place, and the text then names Passage 4, after the number in the id.
 */
const passage = { id: 'd-4', text: '月租金五千元', label: '第 2 页' };

test.each<[string, object, string]>([
  [
    'case_search',
    { total: 1, matches: [{ ...passage, name: '合同.pdf' }, { text: 1 }] },
    '合同.pdf · Page 2\n月租金五千元',
  ],
  ['read_source', { ...passage, label: '第 5 行', name: 'a.txt' }, 'a.txt · Passage 4\n月租金五千元'],
  ['read_case_file', { name: 'a.txt', text: ['月租金五千元 [[d-4]]', '押金 [[d-5]]'] }, '月租金五千元\n押金'],
  // As conversations of earlier versions have it.
  ['read_case_file', { name: 'a.txt', text: '月租金五千元 [[d-4]]\n押金 [[d-5]]' }, '月租金五千元\n押金'],
  [
    'read_case_file',
    { files: [{ name: 'a.txt', relativePath: '证据/a.txt' }, { name: 'b.txt' }] },
    '证据/a.txt\nb.txt',
  ],
  ['organize_case_files', { changes: [{ fromPath: 'a', toPath: 'b/a', error: '已占用' }] }, 'a → b/a\n已占用'],
  ['save_result', { message: '已保存草稿', outputs: [] }, '已保存草稿'],
  [
    'case_graph_apply',
    { message: '修改已保存，新的工作版本不继承旧的人工确认。' },
    'The change is saved. It needs to be confirmed again.',
  ],
  ['a_tool_of_an_extension', { message: 'x' }, ''],
])('the answer of %s reads as text', (toolName, answer, text) => {
  const t = createTranslator('en');
  const output = { content: [{ type: 'text', text: JSON.stringify(answer) }] };
  expect(caseToolText({ toolName, output }, t)).toBe(text);
  // This text passes the check for an opening brace and fails only in parsing. For every tool of
  // the table that has to give an empty text, not an exception.
  expect(caseToolText({ toolName, output: { content: [{ type: 'text', text: '{来源不属于当前案件' }] } }, t)).toBe('');
});
