/*
 * Checks the state transitions of the workbench as plain functions, without rendering the hook.
 * The tests share one saved record, and the enter helper starts from the initial state unless it
 * is given another.
 */
import { expect, test } from 'vitest';
import { caseReady, enterWorkspace, initialState, selectModule } from './use-workbench.ts';

const saved = {
  lastCaseId: 'old case',
  visible: true,
  layouts: { open: { visible: true }, shut: { visible: false }, odd: { visible: 'yes' } },
  categories: { w1: 'case', w2: 'changes', w3: 'anything' },
};
const enter = (workspaceId: string, caseId: string, held = initialState) =>
  enterWorkspace(held, saved, workspaceId, caseId);

// Visibility follows the case, the module follows the workspace. "yes" isn't true, so "odd" stays
// shut, and an unknown or missing category gives files. "old case" has no layout of its own and
// takes the visible of the whole record.
test.each([
  ['w1', 'open', true, 'graph'],
  ['w2', 'shut', false, 'changes'],
  ['w3', 'odd', false, 'files'],
  ['w4', 'old case', true, 'files'],
  ['w4', 'new case', false, 'files'],
])('%s of "%s" opens as it was left', (workspaceId, caseId, visible, module) => {
  expect(enter(workspaceId, caseId)).toMatchObject({ visible, module, mode: visible ? 'workbench' : 'conversation' });
});

test('another folder of the same case keeps the workbench open', () => {
  const open = selectModule(enter('w2', 'shut'), 'results');
  // The held visibility beats the false saved for "shut", but the choice of a module isn't carried
  // along.
  expect(enter('w3', 'shut', open)).toMatchObject({ visible: true, module: 'files', chosen: false });
  // Entering the same place must return the very same object, not an equal one.
  expect(enter('w2', 'shut', open)).toBe(open);
  expect(enter('', '', open)).toBe(initialState);
});

test('whether the graph is to be set up is known before the next case has said it', () => {
  const told = caseReady(enter('w1', 'open'), 'w1', { tab: 'materials', graphAvailable: false });
  // What the case in w1 said is carried into the next case.
  expect(enter('w2', 'shut', told).graphAvailable).toBe(false);
  const afterStart = enterWorkspace(initialState, { ...saved, graphAvailable: false }, 'w1', 'open');
  expect(afterStart.graphAvailable).toBe(false);
  expect(enter('w1', 'open').graphAvailable).toBeUndefined();
});

test('what the case remembers gives way to what was chosen meanwhile', () => {
  const entered = enter('w1', 'open');
  const remembered = { tab: 'results', graphAvailable: true } as const;
  expect(caseReady(entered, 'w1', remembered)).toMatchObject({ module: 'results', caseTab: 'results' });
  expect(caseReady(entered, 'elsewhere', remembered)).toBe(entered);
  const chosen = selectModule(selectModule(entered, 'materials'), 'materials');
  // A choice made meanwhile keeps its tab, while graphAvailable is still taken from the answer.
  expect(caseReady(chosen, 'w1', remembered)).toMatchObject({ module: 'materials', graphAvailable: true });
  expect(chosen.navigationRevision).toBe(2);
  // Files is no case tab, so neither the remembered tab nor the count moves.
  expect(selectModule(chosen, 'files')).toMatchObject({ caseTab: 'materials', navigationRevision: 2 });
});
