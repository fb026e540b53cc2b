/*
 * Checks which versions kept beside a file still wait, and which of their changes the current
 * version lacks. Each row lists the texts of one file in order; waitingBeside builds versions,
 * documents and artifacts from them, runs waitingVersions and keys the changes by version id. Ids
 * come from positions, so madeFrom '1' and the key 2 mean the first and second text of the row.
 */
import { expect, test } from 'vitest';
import type { ArtifactRecord, CaseFile, DocumentRecord, FileVersion } from './case.ts';
import { waitingVersions } from './waiting-changes.ts';

type Given = { text: string } & Partial<FileVersion>;

const letter = 'Dear Ms Ward,\nPay 5,000 by May. We rely on the lease.\nYours';
const changed = letter.replace('5,000', '6,000');
const beside = { text: changed, madeFrom: '1', conflict: true } as const;
/**
 * Whole sentences, though only the figure differs: the lease sentence of the same line stays out.
 */
const change = { quote: 'Pay 5,000 by May.', replacement: 'Pay 6,000 by May.' };

/** What waits beside the last of these versions that is in the file: the changes of each, with the passages to write them to. */
function waitingBeside(given: readonly Given[], parents: Record<string, string> = {}) {
  const versions = given.map(({ text, ...fields }, index): FileVersion => {
    const id = String(index + 1);
    // The text serves as hash, so equal texts count as equal content. What a row gives comes last
    // and wins. The date has room for one digit, so at most nine versions.
    return { id, documentId: id, hash: text, createdAt: `2027-01-0${id}`, origin: 'user', ...fields };
  });
  const documents = given.map(({ text }, index) => {
    // Version and line, both from 1: 3-3 is the payment line after an added line has moved it
    // down.
    const passages = text.split('\n').map((line, place) => ({ id: `${index + 1}-${place + 1}`, text: line }));
    return { id: String(index + 1), anchors: passages };
  });
  const artifacts = versions.flatMap(({ artifactId: id }) => (id ? [{ id, parentId: parents[id] }] : []));
  // A row needs at least one version without conflict; the last of these is current, even when a
  // kept one follows.
  const current = versions.findLast(({ conflict }) => !conflict)!;
  const file: CaseFile = { id: 'f', name: 'a.docx', role: 'document', currentVersionId: current.id, versions };
  const papers = { artifacts: artifacts as ArtifactRecord[], documents: documents as unknown as DocumentRecord[] };
  return Object.fromEntries(waitingVersions(papers, file).map(({ version, changes }) => [version.id, changes]));
}

// An empty object means that nothing waits. With 7,000 in the file the change stays done, because
// version 3 had 6,000; with 5,000 back it waits again, at 4-2.
test.each<[string, Given[], ReturnType<typeof waitingBeside>]>([
  ['waits', [{ text: letter }, beside], { 2: [{ ...change, passage: '1-2' }] }],
  [
    'waits on when somebody adds a line or edits another sentence',
    [
      { text: letter },
      beside,
      { text: letter.replace('\n', '\nRe: the flat\n').replace('lease', 'contract'), madeFrom: '1' },
    ],
    { 2: [{ ...change, passage: '3-3' }] },
  ],
  [
    'has no place where the sentence says something else by now',
    [{ text: letter }, beside, { text: letter.replace('May', 'June') }],
    { 2: [change] },
  ],
  [
    'is done when the file has had its words, whatever they are by now',
    [
      { text: letter },
      beside,
      { text: changed, madeFrom: '1' },
      { text: letter.replace('5,000', '7,000'), madeFrom: '3' },
    ],
    {},
  ],
  [
    'waits again when the old words are back',
    [{ text: letter }, beside, { text: changed, madeFrom: '1' }, { text: letter, madeFrom: '3' }],
    { 2: [{ ...change, passage: '4-2' }] },
  ],
  ['is done when the file has its words', [{ text: letter }, beside, { text: `${changed}\nAnna`, madeFrom: '1' }], {}],
  ['is done when the current version goes on from it', [{ text: letter }, beside, { text: 'x', madeFrom: '2' }], {}],
  [
    'is decided by a later review, also when the file changes after that',
    [{ text: letter, reviewedAt: '2027-01-09' }, beside, { text: `${letter}!` }],
    {},
  ],
  [
    'is named once when another one goes on from it',
    [{ text: letter }, beside, { text: `${changed}\nAnna`, madeFrom: '2', conflict: true }],
    {
      3: [
        { ...change, passage: '1-2' },
        { quote: 'Yours', replacement: 'Yours\nAnna', passage: '1-3' },
      ],
    },
  ],
  [
    'may take out a paragraph',
    [{ text: letter }, { text: letter.replace(/\nPay.*/, ''), madeFrom: '1', conflict: true }],
    { 2: [{ quote: letter.split('\n')[1]!, replacement: '', passage: '1-2' }] },
  ],
])('A change beside the file %s', (_, given, expected) => {
  expect(waitingBeside(given)).toEqual(expected);
});

test('Of a draft that was kept beside the file, the next one has everything', () => {
  // With madeFrom cleared, only the artifact's parent links the second draft to the first.
  const drafts = [
    { text: letter, artifactId: 'a' },
    { ...beside, madeFrom: undefined, artifactId: 'b' },
  ] as Given[];
  expect(Object.keys(waitingBeside(drafts, { b: 'a' }))).toEqual(['2']);
  // The text has none of the changed words, so the chain from c to b must settle it.
  expect(waitingBeside([...drafts, { text: 'new', artifactId: 'c' }], { b: 'a', c: 'b' })).toEqual({});
});
