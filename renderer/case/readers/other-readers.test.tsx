/*
 * Browser tests for three readers: a file of the folder, a graph node and the comparison of two
 * versions. Requests are answered by functions set on the bridges that `showPane` returns, and a
 * test swaps them between presses to play the next answer. Small builders make nodes, relations
 * and cases with just the fields the tests need.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Matter } from '../../../common/case.ts';
import type { CaseGraphNode, CaseGraphRelation, CaseGraphSnapshot } from '../../../common/graph-records.ts';
import type { WorkspaceFilePreview } from '../../../common/workspace-files.ts';
import { onThisMachine } from '../../testing/busy-machine.ts';
import { show, showPane } from '../../testing/show.tsx';
import type { ReadingState } from '../case-resource.ts';
import { NodeReader } from './node-reader.tsx';
import { TextComparison } from './text-comparison.tsx';
import { WorkspaceFileReader } from './workspace-file-reader.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * Stands in for the host of the reader, which is given its reading state from outside. Changes are
 * partial, so they are merged into what was there.
 */
function FolderFile({ onReading }: { onReading: (changes: ReadingState) => void }) {
  const [reading, setReading] = useState<ReadingState>({});
  return (
    <WorkspaceFileReader
      resource={{ kind: 'workspace-file', workspaceId: 'harbour', path: 'Notes/call.log', title: 'call.log' }}
      reading={reading}
      onReading={(changes) => {
        onReading(changes);
        setReading((before) => ({ ...before, ...changes }));
      }}
      onActivate={() => undefined}
    />
  );
}

test('A file of the folder is shown as it is now, and says why it can not be', async () => {
  const bridges = showPane(<FolderFile onReading={vi.fn()} />);
  // Replaces the stub only; the reader shows the new answer after the next Refresh. The text also
  // serves as the revision, so another text is another revision, and `more` comes last so that it
  // can override the other fields.
  const answer = (text: string, more: Partial<WorkspaceFilePreview> = {}) => {
    const data = new TextEncoder().encode(text).toBase64();
    const file = { path: 'Notes/call.log', format: 'txt' as const, sizeBytes: 300_000, truncated: false };
    bridges.desktop.previewWorkspaceFile = () => ({ ...file, revision: text, data, ...more });
  };
  // A stub that throws makes the request fail, and its message is expected in the alert.
  bridges.desktop.previewWorkspaceFile = () => {
    throw new Error('The file is gone');
  };
  await button('Refresh').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The file is gone');
  answer('The landlord called.', { truncated: true });
  await button('Refresh').click();
  await expect.element(page.getByText('The landlord called.')).toBeVisible();
  await expect.element(page.getByText('Showing the first 200 KB of this file.')).toBeVisible();
  answer('', { unavailable: 'unsupported' });
  await button('Refresh').click();
  await expect
    .element(page.getByText('Preview is unavailable for this format. Open it in its application.'))
    .toBeVisible();
  // Opening the file can fail as well, separately from its preview, and must say so in the same
  // way.
  bridges.desktop.openWorkspaceFile = () => {
    throw new Error('No application for this file');
  };
  await button('Open file').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('No application for this file');
});

/**
 * Revisions are from commit 4 and named after the node, as in `n0-1`, so that a test can tell them
 * from another commit or an older revision.
 */
const graphNode = (id: string, kind: CaseGraphNode['kind'], title: string): CaseGraphNode => ({
  id,
  caseId: 'case',
  kind,
  currentRevisionId: `${id}-1`,
  createdAt: '',
  revision: {
    id: `${id}-1`,
    nodeId: id,
    commit: 4,
    at: '',
    actor: { kind: 'human', id: 'ann' },
    data: { title },
    archived: false,
    review: { status: 'pending' },
  },
});

/**
 * Without a target the key is left out altogether rather than set to undefined, since spreading
 * `false` adds nothing.
 */
const relation = (kind: CaseGraphRelation['kind'], from: string, to: string, target?: string): CaseGraphRelation => ({
  id: `${kind}-${from}-${to}`,
  caseId: 'case',
  kind,
  from,
  to,
  currentRevisionId: '',
  createdAt: '',
  revision: {
    id: '',
    relationId: '',
    commit: 4,
    at: '',
    actor: { kind: 'human', id: 'ann' },
    archived: false,
    ...(target !== undefined && { targetRevisionId: target }),
  },
});

test('A node lists what it is joined to, once for each relation and 50 at a time', async () => {
  const fact = graphNode('fact', 'fact', 'Rent was paid late');
  // At 50 a page, 120 nodes give the ranges 1–50, 51–100 and 101–120, so the last page is not
  // full.
  const others = Array.from({ length: 120 }, (_, index) => graphNode(`n${index}`, 'source', `Source ${index}`));
  // Both relations join the fact to n0, in opposite directions, so n0 has to appear twice. The
  // first one points to the revision `n0-old`, while the node itself stands at `n0-1`.
  const relations = [relation('basedOn', 'fact', 'n0', 'n0-old'), relation('relatedTo', 'n0', 'fact')];
  const onOpen = vi.fn();
  const bridges = showPane(
    <NodeReader
      matterId="case"
      resource={{ kind: 'node', node: fact, title: 'Rent was paid late', snapshot: { commit: 7 } }}
      onOpen={onOpen}
      onSource={vi.fn()}
    />,
  );
  // Only the offset is heeded: each page holds the fact, its 50 or fewer sources and the same two
  // relations.
  bridges.legal.graphSnapshot = (_id, commit, _root, query) => {
    const offset = query?.offset ?? 0;
    const shown = others.slice(offset, offset + 50);
    const result = { total: 120, offset, limit: 50, matchedNodeIds: shown.map(({ id }) => id) };
    return { commit, nodes: [fact, ...shown], relations, query: result } as unknown as CaseGraphSnapshot;
  };
  await expect.element(page.getByText('Results: 120 · 1–50')).toBeVisible();
  // The commit must be 7, from the snapshot the node was opened from, not 4 from its revision.
  expect(bridges.asked.findLast(({ name }) => name === 'graphSnapshot')?.args).toEqual([
    'case',
    7,
    undefined,
    { relatedToNodeId: 'fact', offset: 0, limit: 50 },
  ]);
  const rows = page.getByRole('listitem');
  await expect.element(rows.nth(0)).toHaveTextContent('Source 0Source · Based on · Cited version');
  await expect.element(rows.nth(1)).toHaveTextContent('Source 0Source · Related');
  // Two buttons bear this name. The first belongs to the relation with a target, so it must open
  // `n0-old` instead of the current revision.
  await button('Source 0').nth(0).click();
  expect(onOpen.mock.lastCall?.[1].revisionId).toBe('n0-old');
  await button('Next resources').click();
  await button('Next resources').click();
  await expect.element(page.getByText('Results: 120 · 101–120')).toBeVisible();
  await expect.element(button('Next resources')).toBeDisabled();
});

/**
 * Each argument is one version, given as its lines. They become passages with ordinals from 1, and
 * version and document share an id: the first is `v0`, the second `v1`.
 */
function caseWith(...texts: string[][]): Matter {
  const versions = texts.map((_, index) => ({ id: `v${index}`, documentId: `v${index}` }));
  const documents = texts.map((lines, index) => ({
    id: `v${index}`,
    format: 'txt',
    status: 'ready',
    anchors: lines.map((text, place) => ({ text, ordinal: place + 1 })),
  }));
  return { files: [{ id: 'f', name: 'Draft.txt', versions }], documents, artifacts: [] } as unknown as Matter;
}

// In the first case only "c" may count as added; "b" must not look changed because a line now
// follows it. The expected text has a true minus sign, not a hyphen.
test.each([
  ['an added last line counts alone', ['a', 'b'], ['a', 'b', 'c'], '+1 −0'],
  ['equal texts', ['a'], ['a'], 'No text changes.'],
])('Two versions are compared: %s', async (_, before, after, expected) => {
  const ref = (versionId: string) => ({ fileId: 'f', versionId });
  show(<TextComparison matter={caseWith(before, after)} left={ref('v0')} right={ref('v1')} />);
  await expect.element(page.getByText(expected)).toBeVisible();
});

test('Two long texts in quite another order do not hold up the window', async () => {
  // As 7919 is prime, each text holds the same numbers two or three times, but in another order:
  // 0, 31, 62 in one and 0, 37, 74 in the other. So they share many lines but few in sequence,
  // which is hard on a comparison.
  const lines = (seed: number) => Array.from({ length: 20_000 }, (_, index) => `${(index * seed) % 7919}`);
  const matter = caseWith(lines(31), lines(37));
  const from = performance.now();
  show(
    <TextComparison matter={matter} left={{ fileId: 'f', versionId: 'v0' }} right={{ fileId: 'f', versionId: 'v1' }} />,
  );
  // The elapsed time is taken before `onThisMachine` is awaited, so working out the limit doesn't
  // count towards it.
  expect(performance.now() - from).toBeLessThan(await onThisMachine(2000));
  expect(document.querySelector('.comparison')).toBeNull();
});
