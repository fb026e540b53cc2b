/*
 * Approves a pending stage in a browser page and expects the notice about the next message and one
 * call of `onReleased`. The wrapper holds the case in state, so the stubbed answer comes back to
 * the controls as their new `matter`.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Matter } from '../../common/case.ts';
import { showPane } from '../testing/show.tsx';
import { ExecutionPolicyControls } from './execution-policy-controls.tsx';

function Controls({ first, onReleased }: { first: Matter; onReleased: () => void }) {
  const [matter, setMatter] = useState(first);
  return <ExecutionPolicyControls matter={matter} onMatter={setMatter} onReleased={onReleased} />;
}

test('Whoever releases a stage is told what makes the agent go on', async () => {
  // This first pane only supplies a case to build on.
  const matter = await showPane(null).legalApp.project('harbour');
  const policy = { mode: 'collaborative', commandPermission: 'any', revision: 2 } as const;
  const pendingStage = { id: 'b', title: 'Drafting', requestedBy: 'thread', requestedAt: '' };
  const onReleased = vi.fn();
  const waiting = { ...matter, executionPolicy: { ...policy, pendingStage } };
  const { legal } = showPane(<Controls first={waiting} onReleased={onReleased} />);
  // The answer has no `pendingStage`; the approval notice stays hidden as long as there is one.
  legal.approveExecutionStage = () => ({ ...matter, executionPolicy: { ...policy, activeStage: pendingStage } });
  await page.getByRole('button', { name: 'Approve stage' }).click();
  await expect.element(page.getByText('Approved: Drafting')).toHaveTextContent(/Send your next message/);
  expect(onReleased).toHaveBeenCalledOnce();
});
