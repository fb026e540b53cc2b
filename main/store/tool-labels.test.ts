/*
 * Tables of calls and expected wordings pin down what the conversation view says about a tool
 * call, its result, its duration and a whole run. The label tests go through `toolLabel`, so a row
 * also fixes which rule wins when a call fits several. The later tests take the helpers directly:
 * one-line details, rounding of times, cutting of long text, and the file names that a run summary
 * counts.
 */
import { expect, test } from 'vitest';
import {
  exploredFile,
  detailFromOutput,
  formatElapsedDuration,
  summaryLabel,
  toolLabel,
  truncate,
} from './tool-labels.ts';

test.each([
  ['Read', { path: 'notes/a.md' }, 'Read notes/a.md'],
  ['read', undefined, 'Read a file'],
  ['grep', { pattern: 'rent', path: '.' }, 'Searched for “rent”'],
  ['grep', { pattern: 'rent', path: 'Letters' }, 'Searched for “rent” in Letters'],
  ['find', { pattern: '*.docx' }, 'Looked for files named “*.docx”'],
  ['ls', { path: '.' }, 'Looked through the project folder'],
  ['bash', { command: 'ls -la' }, 'Ran a command: ls -la'],
  ['web_search', {}, 'Searched with web_search'],
  ['open_page', { path: ' ', url: 'b' }, 'Explored b'],
  ['list_threads', { query: 'x' }, 'Listed the conversations'],
  ['read_thread', { title: 'Appeal' }, 'Read a conversation: Appeal'],
  ['create_child_thread', undefined, 'Started a child conversation'],
  ['bash', 'curl https://example.org', 'Searched curl https://example.org'],
])('%s with %j is "%s"', (name, input, label) => {
  expect(toolLabel(name, input)).toBe(label);
});

/**
 * Wraps the value as JSON inside a text part, so a label that needs a name has to parse it from
 * there.
 */
const answerOf = (value: object) => ({ content: [{ type: 'text', text: JSON.stringify(value) }] });

// The `read_source` row with quotes has a `"name"` inside its `text` value, and the label must
// still show the outer `name`. Artifacts without a title are skipped, and the separator follows
// the script of the titles.
test.each([
  ['case_search', { query: '逾期 违约金' }, undefined, 'Searched the materials: 逾期 违约金'],
  ['case_search', { query: '' }, undefined, 'Looked through the materials'],
  ['case_search', { query: 'rent', scope: 'facts' }, undefined, 'Searched the facts: rent'],
  ['read_source', { sourceId: 'a1-3' }, undefined, 'Checked the original'],
  [
    'read_source',
    { sourceId: 'a1-3' },
    answerOf({ text: 'he wrote "name":"x"', name: '"A" 合同.pdf' }),
    'Checked the original: "A" 合同.pdf',
  ],
  ['read_source', { sourceId: 'a1-3' }, answerOf({}), 'Checked the original'],
  ['read_case_file', { fileId: '' }, answerOf({ files: [{ name: 'a.pdf' }] }), 'Listed the case files'],
  [
    'save_result',
    { artifacts: [{ title: '起诉状' }, {}, { title: '证据目录' }] },
    {},
    'Saved results: 起诉状、证据目录',
  ],
  ['save_result', { artifacts: [{ title: 'Claim' }, { title: 'Reply' }] }, {}, 'Saved results: Claim, Reply'],
  ['save_result', undefined, undefined, 'Saved results'],
  ['edit_case_file', {}, answerOf({ conflict: false, name: 'a.docx' }), 'Edited a document: a.docx'],
  ['edit_case_file', {}, answerOf({ conflict: true, name: 'a.docx' }), 'Kept a change beside the document: a.docx'],
  ['case_stage_enter', { title: '起草' }, { details: {} }, 'Began the stage: 起草'],
  ['case_stage_enter', { title: '起草' }, { details: { stagePaused: true } }, 'Waiting for your release: 起草'],
])('the case tool %s with %j and the answer %j reads "%s"', (name, input, output, label) => {
  expect(toolLabel(name, input, output)).toBe(label);
});

// A blank `message` doesn't hide the content, and the image part adds nothing to the line.
test.each([
  [{ content: [{ type: 'text', text: 'a\nb' }, { type: 'image' }], message: ' ' }, 'a b'],
  [{ stderr: 'broken', content: [] }, 'broken'],
  [{ pages: 2 }, '{"pages":2}'],
  ['done', 'done'],
  [undefined, undefined],
])('the result %j reads "%s"', (output, detail) => {
  expect(detailFromOutput(output)).toBe(detail);
});

// Seconds are rounded before they are split: 59,600 ms become 60 s and so `1m`, never `60s`.
// Negative spans are raised to one second.
test.each([
  [400, '1s'],
  [59_600, '1m'],
  [61_000, '1m 1s'],
  [3_600_000, '60m'],
  [-5, '1s'],
])('%i ms are %s', (elapsed, label) => {
  const start = new Date(1_000_000_000);
  expect(formatElapsedDuration(start.toISOString(), new Date(+start + elapsed).toISOString())).toBe(label);
});

test('long lines are cut to exactly the limit', () => {
  // The blanks collapse to one, then 79 characters stay (`a `, 77 times `b`) and the ellipsis is
  // the 80th.
  expect(truncate(`a \n\t${'b'.repeat(200)}`, 80)).toBe(`a ${'b'.repeat(77)}…`);
  expect(truncate('b'.repeat(80), 80)).toHaveLength(80);
  // The first 640 characters are all blank, so the shortcut finds nothing and the whole text has
  // to be read.
  expect(truncate(`${' '.repeat(1000)}end`)).toBe('end');
});

test('a run is summed up by what it explored, else by its tools', () => {
  const run = { startedAt: '', toolCount: 4, searchCount: 1, files: new Set(['a', 'b', 'c']) };
  expect(summaryLabel(run)).toBe('Explored 3 files, 1 search');
  expect(summaryLabel({ ...run, searchCount: 0, files: new Set<string>(), toolCount: 1 })).toBe('Used 1 tool');
  expect(summaryLabel({ ...run, searchCount: 0, files: new Set<string>(), toolCount: 0 })).toBeUndefined();
});

test('a file that is read in several pieces is one file, and a list of files is none', () => {
  const calls = [
    ['read', { path: 'Lease.docx', offset: 1 }],
    ['read', { path: 'Lease.docx', offset: 200 }],
    ['ls', { path: 'Letters' }],
    ['read_case_file', {}],
    ['case_graph_read', {}],
    ['read_case_file', { fileId: 'f1' }, answerOf({ name: 'Notice.pdf' })],
  ] as const;
  // Calls that name no file give `undefined`, which the set holds once and the filter below
  // removes.
  const files = new Set(calls.map(([name, input, output]) => exploredFile(name, input, output)));
  expect([...files].filter(Boolean)).toEqual(['Lease.docx', 'Notice.pdf']);
});
