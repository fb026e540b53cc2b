/*
 * Draws the case graph in a browser page over fake bridges, with spies in place of the page's
 * callbacks. `showGraph` renders `OpenCase` and normally waits until a card can be seen.
 * `OpenCase` loads the matter, follows its changes, and hands its `setActive` out so that a test
 * can hide and show the graph.
 */
import { useEffect, useState } from 'react';
import { expect, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Matter } from '../../common/case.ts';
import type { FakeBridgeOptions } from '../testing/fake-bridges.ts';
import { ExecutionPolicyControls } from '../case/execution-policy-controls.tsx';
import { sampleDesk } from '../testing/sample-cases.ts';
import { sampleGraph } from '../testing/sample-graph.ts';
import { showPane } from '../testing/show.tsx';
import { useRequests } from '../ui/app-state.tsx';
import { CaseGraph, type CaseGraphProps } from './case-graph.tsx';

/** The graph of the sample case, as it is when its first page is drawn, and what it asked of the page around it. */
export async function showGraph(options: FakeBridgeOptions = {}, isReadable = true) {
  await page.viewport(1100, 900);
  const host = { onOpenFile: vi.fn(), onSource: vi.fn(), onPrompt: vi.fn(), onPreviewNode: vi.fn() };
  // Does nothing until the effect in `OpenCase` puts the real setter here. The function returned
  // below reads `current` at each call, so it reaches the setter even if that arrives later.
  const setActive = { current: (_active: boolean) => {} };
  // The options are spread last, so a test's own desk or graph replaces the sample.
  const bridges = showPane(
    <div style={{ display: 'flex', flexDirection: 'column', height: '100vh' }}>
      <OpenCase {...host} onReady={(set) => (setActive.current = set)} />
    </div>,
    { desk: sampleDesk('zh-CN'), graph: sampleGraph(true), ...options },
  );
  // A card is hidden, and takes no focus, until the canvas has measured it.
  const isSeen = () => document.querySelector('.node')?.checkVisibility({ visibilityProperty: true });
  // A test in which no card will become visible passes `false`, or this poll would fail.
  if (isReadable) await expect.poll(isSeen).toBe(true);
  return { bridges, host, setActive: (active: boolean) => setActive.current(active) };
}

type OpenCaseProps = Omit<CaseGraphProps, 'active' | 'matter'> & {
  onReady: (setActive: (active: boolean) => void) => void;
};

function OpenCase({ onReady, ...host }: OpenCaseProps) {
  const { legal } = useRequests();
  const [matter, setMatter] = useState<Matter>();
  const [active, setActive] = useState(true);
  useEffect(() => {
    onReady(setActive);
    // The desk has to hold a case with this id. If the request fails, the error is logged and no
    // graph is drawn.
    legal.project('jiangbei').then(setMatter, console.error);
    return legal.onChanged(setMatter);
  }, [legal, onReady]);
  return (
    matter && (
      <>
        <CaseGraph active={active} matter={matter} {...host} />
        <footer>
          <ExecutionPolicyControls matter={matter} onMatter={setMatter} onReleased={() => undefined} />
        </footer>
      </>
    )
  );
}
