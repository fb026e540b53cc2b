/*
 * Drives the tree and fork dialogs together with the hook that controls them, in a browser page
 * and against mocked desktop requests. Thread renders the hook and, through keep, hands its
 * controller, the draft and a way to switch sessions to module variables, which the tests call and
 * read. Before each test the mocks are reset and Thread is rendered anew.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SessionTree, SessionTreeNode } from '../../common/session-tree.ts';
import { createEmptyDesktopAppState, type DesktopAppState } from '../../common/state.ts';
import { session, workspace } from '../testing/sample-cases.ts';
import { showPane } from '../testing/show.tsx';
import { ForkModal } from './fork-modal.tsx';
import { TreeModal } from './tree-modal.tsx';
import { useTreeForkModals } from './use-tree-fork-modals.ts';

/**
 * Children come last as rest arguments, so the calls below nest in the shape of the tree. A node
 * without any gets an empty array.
 */
const node = (id: string, role: string, preview: string, ...children: SessionTreeNode[]): SessionTreeNode => ({
  id,
  kind: 'message',
  role,
  title: role,
  preview,
  children,
});
/**
 * The thread parts after a1: one branch goes on through p2 to a2, where the thread stands now, and
 * the other holds p3 alone.
 */
const tree: SessionTree = {
  leafId: 'a2',
  roots: [
    node(
      'p1',
      'user',
      'Review',
      node(
        'a1',
        'assistant',
        'Done',
        node('p2', 'user', 'More', node('a2', 'assistant', 'Yes')),
        node('p3', 'user', 'Else'),
      ),
    ),
  ],
};

/**
 * The repository that both sessions belong to. The linked workspace below is a worktree that names
 * it as its root.
 */
const home = workspace('case', 'Case', [session('one', 'One', 0), session('two', 'Two', 0)]);
const linked = workspace('tree', 'Tree', [], { kind: 'worktree', rootWorkspaceId: 'case' });
const state: DesktopAppState = { ...createEmptyDesktopAppState(), workspaces: [home, linked], composerDraft: 'stored' };

const api = { getSessionTree: vi.fn(), navigateSessionTree: vi.fn(), forkThread: vi.fn() };
/**
 * Written anew at each render of Thread. Read them after every step, since a controller kept from
 * earlier would still have the closures of its own render.
 */
let modals: ReturnType<typeof useTreeForkModals>;
let draft: string;
let show: (id: string) => void;

function Thread() {
  const [id, setId] = useState('one');
  // Begins with text, so that a test can see the draft being emptied when the tree opens.
  const [held, setDraft] = useState('/tree');
  const controller = useTreeForkModals({
    selectedWorkspace: home,
    selectedSession: home.sessions.find((one) => one.id === id),
    selectedSessionKey: `case:${id}`,
    rootWorkspace: home,
    activeView: 'threads',
    // Trust is granted at once, so no question comes between a test and its request.
    askForGitTrust: async () => true,
    setComposerDraft: setDraft,
    focusComposer: () => undefined,
  });
  const { treeModalState, forkModalState } = controller;
  // Called during the render and not in an effect, so the variables are up to date as soon as
  // flushSync returns.
  keep(controller, held, setId);
  return (
    <>
      {treeModalState.open && (
        <TreeModal
          {...treeModalState}
          onClose={controller.closeTreeModal}
          onNavigate={controller.navigateTreeSelection}
        />
      )}
      {forkModalState.open && (
        <ForkModal
          {...forkModalState}
          copiedProjectId={controller.copiedProjectId}
          onClose={controller.closeForkModal}
          onSubmit={controller.handleForkSubmit}
        />
      )}
    </>
  );
}

function keep(controller: ReturnType<typeof useTreeForkModals>, held: string, setId: (id: string) => void): void {
  modals = controller;
  draft = held;
  // The switch is rendered before show returns, so the next line of a test already deals with the
  // other session.
  show = (id) => flushSync(() => setId(id));
}

/**
 * These two read the page at once and don't wait, unlike the locators used with expect.element.
 * After an asynchronous step they need vi.waitFor around them.
 */
const dialog = () => document.querySelector('[aria-modal="true"]');
const selected = () => document.querySelector('.session-tree-row.is-selected')?.textContent;
const button = (name: string) => page.getByRole('button', { name, exact: true });

beforeEach(async () => {
  // A reset drops the answers along with the recorded calls, which is why the tree has to be given
  // again below.
  for (const request of Object.values(api)) request.mockReset();
  api.getSessionTree.mockResolvedValue(tree);
  // The mocks take their place after the pane is shown, in time for the tests, which open a dialog
  // only afterwards.
  Object.assign(showPane(<Thread />).desktop, api);
  // The module variables are filled by a render, so no test may use modals before this has passed.
  await vi.waitFor(() => expect(draft).toBe('/tree'));
});

test('a thread goes back to an earlier prompt by the keyboard alone', async () => {
  // The failure is used up by the first try, and every later one gets the answer below.
  api.navigateSessionTree.mockRejectedValueOnce(new Error('The session is busy.'));
  api.navigateSessionTree.mockResolvedValue({ state: { ...state, revision: 5 }, result: { editorText: 'Else' } });
  flushSync(() => modals.openTreeModal());
  expect(draft).toBe('');
  await expect.element(page.getByRole('searchbox')).toHaveFocus();
  expect(selected()).toContain('← current');
  await expect.element(button('Already here')).toBeDisabled();
  // The first Enter does nothing, because the selected entry is where the thread already stands.
  // The arrows then lead to p3, the last row.
  await userEvent.keyboard('{Enter}{ArrowDown}{ArrowDown}');
  expect(selected()).toBe('└─   user: Else');
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Switch branch')).toHaveFocus();
  await userEvent.click(page.getByRole('button', { name: /^Summarize with custom prompt/ }));
  await expect.element(button('Switch branch')).toBeDisabled();
  // The keys go to whatever has the focus, so this also shows that the choice above put it into
  // the text field. The blanks around the text are gone from the request checked below.
  await userEvent.keyboard(' the dates ');
  await userEvent.click(button('Switch branch'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('The session is busy.');
  // The dialog has kept its step, selection and instructions after the error, so a second click is
  // enough to send them again.
  await userEvent.click(button('Switch branch'));
  await vi.waitFor(() => expect(dialog()).toBeNull());
  expect(api.navigateSessionTree).toHaveBeenLastCalledWith({ workspaceId: 'case', sessionId: 'one' }, 'p3', {
    summarize: true,
    customInstructions: 'the dates',
  });
  // The text that came back with the answer is now the draft.
  expect(draft).toBe('Else');
});

test('a search opens branches and selects what it finds; one that finds nothing leaves nothing selected', async () => {
  flushSync(() => modals.openTreeModal());
  await expect.element(page.getByRole('searchbox')).toHaveFocus();
  await userEvent.keyboard('{ArrowLeft}');
  await userEvent.keyboard('else');
  expect(selected()).toContain('user: Else');
  await userEvent.fill(page.getByRole('searchbox'), 'nowhere');
  await expect.element(page.getByText('No matching nodes.')).toBeVisible();
  // Nothing is selected while no entry matches, and that disables the button.
  await expect.element(button('Continue')).toBeDisabled();
  // With an empty search every listed entry matches, so the selection goes to the first row and
  // not back to the current one.
  await userEvent.clear(page.getByRole('searchbox'));
  expect(selected()).toBe('· user: Review');
  await userEvent.click(button('Cancel'));
  expect(dialog()).toBeNull();
});

test('an answer that comes after the dialog was closed or the thread was left is dropped', async () => {
  // Each request leaves its resolver here in the order of the calls, so the test decides when each
  // is answered.
  const answers: ((tree: SessionTree) => void)[] = [];
  api.getSessionTree.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  flushSync(() => modals.openTreeModal());
  await userEvent.keyboard('{Escape}');
  flushSync(() => modals.openTreeModal());
  // The answer to the first, closed dialog must not fill the second, which still waits for its
  // own.
  answers[0]!({ roots: [node('old', 'user', 'Old')] });
  await expect.element(page.getByText('Loading the conversation…')).toBeVisible();
  show('two');
  answers[1]!(tree);
  // Gives the handlers of the answer a turn before the check that no dialog has come back.
  await Promise.resolve();
  expect(dialog()).toBeNull();
});

test('a fork names the answer, the repository and the place it goes on', async () => {
  api.forkThread.mockResolvedValue({ ...state, revision: 6 });
  // 302 characters go in with the blanks, and the preview shows 280.
  flushSync(() => modals.openForkModal(2, ` ${'x'.repeat(300)} `));
  await expect.element(button('Fork conversation')).toHaveFocus();
  expect(document.querySelector('.fork-preview')!.textContent).toHaveLength(280);
  await userEvent.click(button('New separate copy'));
  await userEvent.click(button('Fork conversation'));
  await vi.waitFor(() => expect(dialog()).toBeNull());
  expect(api.forkThread).toHaveBeenCalledWith({
    sourceWorkspaceId: 'case',
    sourceSessionId: 'one',
    rootWorkspaceId: 'case',
    environment: 'worktree',
    sourceMessageIndex: 2,
    position: 'after',
  });
});
