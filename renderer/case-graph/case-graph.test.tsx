import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { showGraph } from './testing.tsx';

test('a pressed card tells what it rests on, and opens beside the graph; the second press keeps it open', async () => {
  const { bridges, host } = await showGraph();
  await page.getByRole('heading', { name: '起草答辩状' }).dblClick();
  await expect.element(page.getByRole('region', { name: '起草答辩状' })).toHaveTextContent('第 9.2 条的三十日期限');
  await expect
    .poll(() => host.onPreviewNode.mock.calls.map(([node, options]) => [node.id, options.pin]).at(-1))
    .toEqual(['draft', true]);
  await expect
    .poll(() => bridges.legal.graphGetLayout!('jiangbei'))
    .toMatchObject({ selectedNodeId: 'draft', selectedNodeRevisionId: 'draft-r24', selectedReadonly: false });
});
