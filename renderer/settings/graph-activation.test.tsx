/*
 * Tests the panel that turns on the case graph, from saving drafts through enabling to the
 * restart. showPanel renders it with a fake draft saver and fake bridge functions, whose steps go
 * into one list, so that a test can check the order across both. Tests change the reported status
 * with tell and send account events with push.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { GraphActivationStatus } from '../../common/case.ts';
import { showPane } from '../testing/show.tsx';
import { GraphActivation } from './graph-activation.tsx';
import { GraphRestartPreparation } from './graph-restart-preparation.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });

function showPanel(first: Partial<GraphActivationStatus> = {}) {
  const steps: string[] = [];
  // Replaced as a whole by enabling and by tell; the bridge reads the variable at each call and so
  // gives the latest one.
  let status: GraphActivationStatus = { ownerId: 'a', enabled: false, needsRestart: false, canEnable: true, ...first };
  const saveDraft = vi.fn(async (ownerId: string, ready: boolean) => void steps.push(`draft ${ownerId} ${ready}`));
  const bridges = showPane(
    <GraphRestartPreparation value={saveDraft}>
      <GraphActivation />
    </GraphRestartPreparation>,
  );
  bridges.legal.getGraphActivationStatus = () => status;
  bridges.legal.enableCaseGraph = () => {
    steps.push('enable');
    return (status = { ...status, needsRestart: true, canEnable: false });
  };
  bridges.legal.restartForGraphActivation = () => void steps.push('restart');
  return {
    ...bridges,
    steps,
    saveDraft,
    // Notifies nobody: the panel learns of the change when it next asks for the status.
    tell: (changes: Partial<GraphActivationStatus>) => (status = { ...status, ...changes }),
  };
}

test('what is written is saved before the graph is asked for, and once more before the restart', async () => {
  const { steps } = showPanel();
  await button('Enable and restart').click();
  await expect.element(button('Saving drafts and restarting…')).toBeDisabled();
  expect(steps).toEqual(['draft a false', 'enable', 'draft a true', 'restart']);
});

test('a draft that can’t be saved stops everything, and says why', async () => {
  const { steps, saveDraft } = showPanel();
  // Replaces the fake for one call, so the failed save logs no step; the empty list at the end
  // shows that neither enabling nor a restart came after it.
  saveDraft.mockRejectedValueOnce(new Error('Restart draft storage is busy.'));
  await button('Enable and restart').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Restart draft storage is busy.');
  await expect.element(button('Enable and restart')).toBeEnabled();
  expect(steps).toEqual([]);
});

test('a reason that forbids it goes away by itself', async () => {
  const { tell } = showPanel({ canEnable: false, blockedReason: 'An agent is running.' });
  await button('Check again').click();
  await expect.element(page.getByText('An agent is running.')).toBeVisible();
  await expect.element(button('Enable and restart')).toBeDisabled();
  // The reason is given as undefined because the spread would otherwise keep the old one. No click
  // or event follows, so the panel has to ask again on its own.
  tell({ canEnable: true, blockedReason: undefined as never });
  await expect.element(button('Enable and restart')).toBeEnabled();
});

test('another account’s status takes the place of what was under way; a mere prompt changes nothing', async () => {
  const { push, steps, tell, saveDraft } = showPanel();
  // Lets the test end the draft save by hand, after account b has taken over.
  let saved = () => {};
  saveDraft.mockReturnValueOnce(new Promise((resolve) => (saved = () => resolve(undefined))));
  await button('Enable and restart').click();
  push('onAccountChanged', { ownerChanged: false });
  await expect.element(button('Preparing case graph…')).toBeVisible();
  tell({ ownerId: 'b' });
  push('onAccountChanged', { ownerChanged: true });
  await expect.element(button('Enable and restart')).toBeEnabled();
  saved();
  // Gives leftovers of the old run time to act; checked at once, the empty list would prove
  // little.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(steps).toEqual([]);
});
