/*
 * Holds the rules by which sentences keep their sources through edits, and by which a source or a
 * fact counts as outdated. The cases are built in memory from two small makers of versions and
 * files, and most share one contract whose older version was replaced. A source such as "old-1"
 * names a passage of the document "old", so the ids of versions and the sources must match.
 */
import { expect, test } from 'vitest';
import type { CaseFile, FactRecord, FileVersion, Matter } from './case.ts';
import { sentencesOf } from './paper-sentences.ts';
import { isOutdated, replacedSources, sentencesAfter } from './paper-sources.ts';

/**
 * The id serves as document and hash too, so two versions with different ids count as different
 * texts. Dates are compared as strings: `at` must stay a single digit, or their order breaks.
 */
const version = (id: string, at: number, more: Partial<FileVersion> = {}): FileVersion => ({
  id,
  documentId: id,
  hash: id,
  createdAt: `2027-01-0${at}`,
  origin: 'agent',
  ...more,
});
/**
 * The last version given is the current one, so at least one is needed.
 */
const file = (id: string, ...versions: FileVersion[]): CaseFile => ({
  id,
  name: `${id}.docx`,
  role: 'material',
  currentVersionId: versions.at(-1)!.id,
  versions,
});
/**
 * Replaced on the 4th: a review on the 3rd doesn't cover that, one on the 7th does.
 */
const contract = file('contract', version('old', 1), version('new', 4));

// Each row gives a name, the quotation, its replacement and the sentences expected. Citing "new-1"
// drops "old-1", because both belong to the contract and "new" is the later version. Where the
// replacement cites both, "old-1" comes back through the sentence's own citations.
test.each<[string, string, string, [string, string[]][]]>([
  [
    'a word of a cited sentence',
    '五千',
    '六千',
    [
      ['租金六千元。', ['old-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
  [
    'a source of a newer version',
    '五千',
    '六千[[new-1]]',
    [
      ['租金六千元。', ['new-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
  [
    'both versions',
    '五千',
    '五千，后为六千[[old-1]][[new-1]]',
    [
      ['租金五千，后为六千元。', ['old-1', 'new-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
  ['a sentence taken out', '租金五千元。', '', [['押金一万元。', ['old-2']]]],
  [
    'a sentence that has its own source in the place of another',
    '租金五千元',
    '租金按年支付[[note-1]]',
    [
      ['租金按年支付。', ['note-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
  [
    'one that names nothing in the place of another',
    '租金五千元。',
    '租金按年支付。',
    [
      ['租金按年支付。', ['old-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
  [
    'a new sentence behind them',
    '一万元。',
    '一万元。已付清[[note-1]]。',
    [
      ['租金五千元。', ['old-1']],
      ['押金一万元。', ['old-2']],
      ['已付清。', ['note-1']],
    ],
  ],
  [
    'paragraphs in the place of a few words',
    '以上。',
    '一、付款\n租金已付[[note-1]]。押金未付[[note-2]]。\n二、解除',
    [
      ['租金五千元。', ['old-1']],
      ['押金一万元。', ['old-2']],
      ['租金已付。', ['note-1']],
      ['押金未付。', ['note-2']],
    ],
  ],
  [
    'words that nothing is cited for',
    '以上',
    '以下',
    [
      ['租金五千元。', ['old-1']],
      ['押金一万元。', ['old-2']],
    ],
  ],
])('An edit keeps what the others rest on: %s', (_, quote, replacement, expected) => {
  // "以上。" has no entry here, so an edit within it touches no sentence and can only add those that
  // cite something.
  const sentences = [
    { text: '租金五千元。', sources: ['old-1'] },
    { text: '押金一万元。', sources: ['old-2'] },
  ];
  const edit = { passage: '租金五千元。押金一万元。以上。', quote, replacement };
  const after = sentencesAfter({ artifacts: [], files: [contract] }, sentences, edit);
  expect(after.map(({ text, sources }) => [text, sources])).toEqual(expected);
});

test('Signs of any kind may stand in a sentence, and printed numbers in its passage', () => {
  const sentences = [{ text: 'HY-24/3 (new) costs $5*2. [sic] {a}', sources: ['old-1'] }];
  // The passage has a second blank and a printed "[1]" that the sentence lacks. Both are passed
  // over when the sentence is looked up, yet stay in the result, which is cut from the passage.
  // "[sic]" is compared letter by letter.
  const edit = { passage: 'HY-24/3 (new)  costs $5*2.[1] [sic] {a}', quote: '$5', replacement: '$6' };
  const [after] = sentencesAfter({ artifacts: [], files: [] }, sentences, edit);
  expect(after).toEqual({ text: 'HY-24/3 (new)  costs $6*2.[1] [sic] {a}', sources: ['old-1'] });
});

test('A paragraph is known behind its number', () => {
  const sentences = [{ text: '6. She left at noon.', sources: ['old-1'] }];
  const edit = {
    passage: '6. She left at noon.',
    quote: 'noon',
    replacement: 'one [[note-1]]',
  };
  const after = sentencesAfter({ artifacts: [], files: [] }, sentences, edit);
  // Words of the old sentence are left, so "old-1" stays, ahead of the newly cited "note-1".
  expect(after).toEqual([{ text: 'She left at one.', sources: ['old-1', 'note-1'] }]);
});

test('The cell of a row is edited, and the row goes on resting on its sources', () => {
  const rows = [
    { text: '3月 · 5,000', sources: ['old-1'] },
    { text: '4月 · 7,000', sources: ['old-2'] },
  ];
  // The passage is one cell, not the row. The first row has a cell equal to it and is joined again
  // around the new figure; the second has none and passes through unchanged.
  const edit = { passage: '5,000', quote: '5,000', replacement: '6,000' };
  expect(sentencesAfter({ artifacts: [], files: [] }, rows, edit)).toEqual([
    { text: '3月 · 6,000', sources: ['old-1'] },
    rows[1],
  ]);
});

test('A replaced source marks a paper through every edit, until somebody reviews it', () => {
  const sources = ['old-1', 'note-1'];
  // Only the first version names the result, and each later one is tied to its forerunner by
  // `madeFrom`. The edit of the 5th thus has just the review of the 3rd behind it and is still
  // marked, while that of the 8th has the one of the 7th.
  const [first, edited, reviewed, later] = [
    version('a', 2, { artifactId: 'draft', sources, reviewedAt: '2027-01-03' }),
    version('b', 5, { madeFrom: 'a', sources }),
    version('c', 6, { madeFrom: 'b', sources, reviewedAt: '2027-01-07' }),
    version('d', 8, { madeFrom: 'c', sources }),
  ];
  const draft = file('draft', first, edited, reviewed, later);
  const artifacts = [{ id: 'draft', body: '租金五千元[[old-1]]，已付[[note-1]]。' }] as Matter['artifacts'];
  // The note has a single version, which is its current one, so "note-1" is never marked.
  const matter = { artifacts, files: [contract, file('note', version('note', 1)), draft] };
  const marked = draft.versions.map((one) => [...replacedSources(matter, draft, one).keys()]);
  expect(marked).toEqual([['old-1'], ['old-1'], [], []]);
  // No version carries sentences of its own, so they are read from the body of the result at the
  // beginning of the line.
  expect(sentencesOf(matter, draft, later)).toEqual([{ text: '租金五千元，已付。', sources }]);
});

test('A fact is out of date when its paper was replaced, until a lawyer confirms it', () => {
  const matter = { artifacts: [], files: [contract] };
  const outdated = (kind: FactRecord['kind'], ...changes: string[]) => {
    const history = changes.map((changedAt) => ({ text: '租金五千元', kind, changedAt }));
    return isOutdated(matter, { id: 'f', text: '租金五千元', kind, sources: ['old-1'], history });
  };
  // A mere record has no confirmation to count from, so even a change on the 9th doesn't help it.
  // A confirmation on the 1st came before the replacement.
  expect([outdated('record'), outdated('record', '2027-01-09'), outdated('confirmed', '2027-01-01')]).toEqual([
    true,
    true,
    true,
  ]);
  // The last entry of the history gives the date: the 9th lies behind the 4th.
  expect(outdated('confirmed', '2027-01-01', '2027-01-09')).toBe(false);
});
