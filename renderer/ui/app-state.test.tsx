/*
 * Checks how the page's copy of the state takes in answers and pushes that overtake each other,
 * and when a component is drawn again. Fake bridges stand in for the main process, and each test
 * sets up their answers before it draws, because the hook asks as soon as it is mounted. `Held`
 * writes what the hook returns as text and hands its setter out through `setSnapshot`, which is
 * therefore usable only after `Held` has been shown.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createEmptyDesktopAppState, getSelectedSession, type DesktopAppState } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import { installFakeBridges } from '../testing/fake-bridges.ts';
import { session, workspace } from '../testing/sample-cases.ts';
import { show, showPane } from '../testing/show.tsx';
import { updateSnapshot, useAppState, useDesktopAppState, useRequests, type SetSnapshot } from './app-state.tsx';

let setSnapshot: SetSnapshot;

function Held() {
  const [snapshot, { set }, transcript] = useDesktopAppState();
  return (
    <output
      ref={() => void (setSnapshot = set)}
    >{`${snapshot?.revision ?? '-'} ${transcript?.sessionId ?? '-'}`}</output>
  );
}

/**
 * `more` is spread last, so it wins over the empty state and the revision.
 */
const state = (revision: number, more: Partial<DesktopAppState> = {}) => ({
  ...createEmptyDesktopAppState(),
  revision,
  ...more,
});
const transcript = (sessionId: string): SelectedTranscript => ({ workspaceId: 'w', sessionId, transcript: [] });
/**
 * An `output` element has the role `status` by itself.
 */
const held = () => page.getByRole('status');

test('an older state never replaces a newer one, and the newest timeline is what was pushed', async () => {
  const bridges = installFakeBridges();
  let answer = (_value: DesktopAppState) => {};
  // The hook's request stays open until the test calls `answer`, so a push can arrive first.
  bridges.desktop.getState = () => new Promise((resolve) => (answer = resolve));
  bridges.desktop.getSelectedTranscript = () => transcript('fetched');
  show(<Held />);
  bridges.push('onStateChanged', state(6));
  bridges.push('onSelectedTranscriptChanged', transcript('pushed'));
  await expect.element(held()).toHaveTextContent('6 pushed');
  answer(state(5));
  // The text is already right at this moment, so the check below would pass before a wrong
  // replacement could be drawn. The pause gives it time to appear.
  await new Promise((resolve) => setTimeout(resolve, 30));
  await expect.element(held()).toHaveTextContent('6 pushed');

  // The caller still learns what its own request came to.
  const refused = await updateSnapshot(bridges.corvelaneApp, setSnapshot, async () => state(4, { lastError: 'No' }));
  // Revision 4 is below the held 6, so the page keeps 6, yet the caller gets its own state with
  // the error.
  expect(refused.lastError).toBe('No');
  await expect.element(held()).toHaveTextContent('6 pushed');
  // An equal revision does replace the held state, since only a greater held one is kept: 6 > 6 is
  // false.
  await updateSnapshot(bridges.corvelaneApp, setSnapshot, async () => state(6, { lastError: 'equal' }));
  bridges.push('onSelectedTranscriptChanged', null);
  await expect.element(held()).toHaveTextContent('6 -');
});

// The state and the timeline are fetched by separate promises. The rejected one is only logged,
// which the spy keeps out of the output, and revision 5 is shown with no thread.
test('a thread that cannot be read keeps the window from nothing else', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const bridges = installFakeBridges();
  bridges.desktop.getState = () => state(5);
  bridges.desktop.getSelectedTranscript = () => Promise.reject(new Error('damaged'));
  show(<Held />);
  await expect.element(held()).toHaveTextContent('5 -');
  report.mockRestore();
});

test('a view is drawn again only when its part of the state changes, and sees the answer to its own request', async () => {
  let drawn = 0;
  function Language() {
    const { change } = useRequests();
    const language = useAppState((part) => part.language);
    drawn++;
    return (
      <button onClick={() => void change((app) => app.setLanguage('zh-CN')).catch(reportError)}>{language}</button>
    );
  }
  const bridges = showPane(<Language />);
  const button = page.getByRole('button');
  await expect.element(button).toHaveTextContent('en');
  const before = drawn;
  // This makes a new state, but `select` still returns the same language string, so React has no
  // reason to draw `Language` again.
  bridges.change({ composerDraft: 'typed elsewhere' });
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(drawn).toBe(before);
  await button.click();
  await expect.element(button).toHaveTextContent('zh-CN');
});

// The session `s` exists, but in workspace `b`, while `a` is selected.
test('a session is selected only in the selected workspace', () => {
  const workspaces = [workspace('a', 'A', []), workspace('b', 'B', [session('s', 'S', 0)])];
  expect(
    getSelectedSession(state(1, { workspaces, selectedWorkspaceId: 'a', selectedSessionId: 's' })),
  ).toBeUndefined();
});
