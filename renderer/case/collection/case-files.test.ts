/*
 * Checks the rules by which files are filtered, grouped and marked, on small made-up files and
 * without rendering anything. `caseFile` builds a file with a single version; three such files
 * serve the filters and the groups, and the later tests build their own. One test changes the time
 * zone through the browser's debugging protocol, so the module needs a real browser that offers
 * it.
 */
import { expect, onTestFinished, test } from 'vitest';
import { cdp } from 'vitest/browser';
import type { CaseFile } from '../../../common/case.ts';
import type { CollectionSettings } from '../case-view.ts';
import { filesOnOldPapers, groupOf, matchingFiles, stateOf } from './case-files.ts';

/**
 * The name serves as the id too. `version` alters the single version, while `more` is laid over
 * the finished file, so `versions` given there replace the built one altogether.
 */
function caseFile(
  name: string,
  more: Partial<CaseFile> = {},
  version: Partial<CaseFile['versions'][number]> = {},
): CaseFile {
  const current = {
    id: 'v',
    documentId: 'v',
    hash: '',
    createdAt: '2026-03-05T00:00:00.000Z',
    origin: 'received' as const,
  };
  return { id: name, name, role: 'material', currentVersionId: 'v', versions: [{ ...current, ...version }], ...more };
}

/**
 * Reply.md is one second older than the other two, just across midnight UTC: with the browser in
 * that zone, 2026-03-05 lets the two pass and keeps the reply out.
 */
const files = [
  caseFile('Lease.DOCX', { relativePath: String.raw`Contracts\2019\Lease.DOCX`, source: 'Client', batch: 'May' }),
  caseFile('README', { category: 'reference' }),
  caseFile(
    'Reply.md',
    { relativePath: 'Letters/Reply.md' },
    { createdAt: '2026-03-04T23:59:59.000Z', reviewedAt: 'x' },
  ),
];

// Each row expects its names in the order of `files`. README has no dot, so `lastIndexOf` gives
// -1, the cut begins at 0 and the whole name becomes the type. The rows with filters of another
// tab expect all three files, since such settings stay stored without counting.
test.each<[string, CollectionSettings, 'materials' | 'results' | 'graph', string[]]>([
  [
    'any case of letters, and folders too',
    { listScroll: 0, search: 'contracts\\2019\\LEASE' },
    'materials',
    ['Lease.DOCX'],
  ],
  ['a name without a dot is its own type', { listScroll: 0, format: 'readme' }, 'materials', ['README']],
  ['the day itself', { listScroll: 0, since: '2026-03-05' }, 'results', ['Lease.DOCX', 'README']],
  ['a folder below others', { listScroll: 0, folder: 'Contracts/2019' }, 'materials', ['Lease.DOCX']],
  ['files without a batch', { listScroll: 0, group: 'batch', folder: 'Unsorted' }, 'materials', ['README', 'Reply.md']],
  [
    'without a category it is evidence',
    { listScroll: 0, category: 'evidence' },
    'materials',
    ['Lease.DOCX', 'Reply.md'],
  ],
  [
    'filters of another tab',
    { listScroll: 0, source: 'Client', batch: 'May', category: 'template' },
    'results',
    files.map(({ id }) => id),
  ],
  ['a status on the materials', { listScroll: 0, status: 'delivered' }, 'materials', files.map(({ id }) => id)],
  ['a status beside the graph', { listScroll: 0, status: 'reviewed' }, 'graph', ['Reply.md']],
])('%s', (_what, view, tab, names) => {
  expect(matchingFiles(files, tab, view).map(({ name }) => name)).toEqual(names);
});

test('An accent is found as a Mac packs it: a sign of its own', () => {
  // The name writes its é as two characters, e and U+0301, and the search as one. A plain
  // `includes` would miss it, so `searchForm` has to bring both to the same spelling.
  const reply = caseFile('Re\u0301ponse.pdf');
  expect(matchingFiles([...files, reply], 'materials', { listScroll: 0, search: 'réponse' })).toEqual([reply]);
});

test('a day begins when it does where the lawyer is', async () => {
  const browser = cdp() as unknown as { send: (method: string, options: object) => Promise<void> };
  const setPlace = (timezoneId: string) => browser.send('Emulation.setTimezoneOverride', { timezoneId });
  // Registered before the first change, so it runs even when an expectation fails and the zone
  // doesn't reach the tests after this one.
  onTestFinished(() => setPlace(''));
  const since = (day: string) => matchingFiles(files, 'results', { listScroll: 0, since: day }).length;
  // In Shanghai the day begins at 16:00 UTC on 4 March, before all three files; in New York at
  // 05:00 UTC on 5 March, after them all.
  await setPlace('Asia/Shanghai');
  expect(since('2026-03-05')).toBe(3);
  await setPlace('America/New_York');
  expect(since('2026-03-05')).toBe(0);
});

test('files at the root and files without a batch have a group too', () => {
  expect(files.map((file) => groupOf(file))).toEqual(['Contracts/2019', 'Case root', 'Letters']);
  expect(files.map((file) => groupOf(file, 'batch'))).toEqual(['May', 'Unsorted', 'Unsorted']);
});

// The upper rows carry less urgent signs as well: the first file is missing, failed to parse and
// was delivered, and only the move is told. With no sign at all, a document still waits for review
// while a material has nothing to tell.
test.each([
  ['File moved', caseFile('a', { missing: true }, { deliveredAt: 'x' }), 'failed'],
  ['Parsing failed', caseFile('a', {}, { deliveredAt: 'x' }), 'failed'],
  ['Delivered', caseFile('a', {}, { deliveredAt: 'x', reviewedAt: 'x' }), 'ready'],
  ['To review', caseFile('a', { role: 'document' }), 'ready'],
  [undefined, caseFile('a'), 'ready'],
] as const)('the most urgent state is told: %s', (text, file, reading) => {
  expect(stateOf(file, reading)?.text).toBe(text);
});

test('a result says when a paper that it cites was replaced, not when it was only saved again', () => {
  const paper = (name: string, hashes: readonly string[]) => {
    const [first] = caseFile(name).versions;
    const versions = hashes.map((hash, index) => {
      // The hashes a and b for lease give the versions lease-0 and lease-1, the last of which is
      // current.
      const id = `${name}-${index}`;
      return { ...first!, id, documentId: id, hash };
    });
    return caseFile(name, { versions, currentVersionId: versions.at(-1)!.id });
  };
  // A source begins with the id of the version it cites. The review is dated a day before the
  // papers' versions, so it can't count as one made after the change.
  const result = (name: string, source: string) =>
    caseFile(name, { role: 'document' }, { sources: [source], reviewedAt: '2026-03-04' });
  const results = [result('on the old one', 'lease-0-12'), result('on the new one', 'lease-1-12')];
  const others = [result('on one saved twice', 'reply-0-3'), caseFile('without sources')];
  // Only the lease changed its content, from a to b; both versions of the reply have the hash c.
  // So citing lease-0 counts as old, while citing lease-1 or reply-0 doesn't.
  const all = [paper('lease', ['a', 'b']), paper('reply', ['c', 'c']), ...results, ...others];
  expect([...filesOnOldPapers({ artifacts: [], files: all })]).toEqual([results[0]]);
  // This file was reviewed too, but changed evidence is asked for before the review and wins.
  expect(stateOf(results[0]!, 'ready', { isOnOldPapers: true })?.text).toBe('Evidence changed');
});
