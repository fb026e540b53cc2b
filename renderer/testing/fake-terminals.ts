/*
 * Imitates terminals by echoing input; no shell is started. Sessions are grouped into roots, one
 * for each pair of workspace and scope, and a change puts a new root in the map. Output is kept in
 * a session's `replay` and also pushed as an event, so a panel opened later can show what was
 * printed before.
 */
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { TerminalRootSnapshot, TerminalSessionSnapshot } from '../../common/services.ts';
import { updateSession } from '../ui/terminal-keys.ts';
import type { PushEvent } from './fake-state.ts';

const PROMPT = 'ann@chambers:~/Cases/Whitlock v Pryce$ ';

/** Terminals that write back what is typed. They run on while the panel is hidden. */
export function fakeTerminals(push: PushEvent) {
  const roots = new Map<string, TerminalRootSnapshot>();
  // Not lowered on closing, so ids and titles are not reused: after `terminal-2` is closed, the
  // next is `terminal-3`.
  let count = 0;

  // Gives the key along with the root, since callers need it to store the changed root. An id
  // found in no root throws.
  const rootOf = (terminalId: string) =>
    [...roots].find(([, { sessions }]) => sessions.some(({ id }) => id === terminalId)) ?? raise();
  const change = (terminalId: string, update: (session: TerminalSessionSnapshot) => TerminalSessionSnapshot) => {
    const [key, root] = rootOf(terminalId);
    // Falls back to the old root if `updateSession` yields nothing.
    const changed = updateSession(root, terminalId, update) ?? root;
    roots.set(key, changed);
    return changed;
  };
  // Stores before it pushes, so a listener that asks for the root already finds the data in
  // `replay`.
  const print = (terminalId: string, data: string) => {
    change(terminalId, (session) => ({ ...session, replay: session.replay + data }));
    push('onTerminalData', { terminalId, data });
  };
  const create = (workspaceId: string, scopeId: string) => {
    const key = `${workspaceId} ${scopeId}`;
    const sessions = roots.get(key)?.sessions ?? [];
    // The limit holds for one root. Throwing before the counter moves means a refused terminal
    // uses up no number.
    if (sessions.length >= 8) throw new Error('At most 8 terminals can be open here.');
    const id = `terminal-${++count}`;
    const made = { id, workspaceId, cwd: '/', shell: '/bin/bash', title: `Terminal ${count}`, truncated: false };
    const session: TerminalSessionSnapshot = { ...made, status: 'running', replay: PROMPT };
    const root = { workspaceId, rootKey: key, activeSessionId: id, sessions: [...sessions, session] };
    roots.set(key, root);
    return root;
  };

  return {
    ensureTerminalPanel: async (workspaceId, scopeId) =>
      roots.get(`${workspaceId} ${scopeId}`) ?? create(workspaceId, scopeId),
    createTerminalSession: async (workspaceId, scopeId) => create(workspaceId, scopeId),
    setActiveTerminalSession: async (_workspaceId, _scopeId, terminalId) => {
      const [key, root] = rootOf(terminalId);
      const changed = { ...root, activeSessionId: terminalId };
      roots.set(key, changed);
      return changed;
    },
    async writeTerminal(terminalId, data) {
      // Enter becomes a line break and a fresh prompt: 'ls\r' prints 'ls' and then the prompt on
      // the next line. The delete character steps back, overwrites with a space and steps back
      // again.
      const line = data.replaceAll('\r', `\r\n${PROMPT}`).replaceAll('\u007f', '\b \b');
      print(terminalId, line);
    },
    resizeTerminal: async () => undefined,
    // Keeps the id but cuts `replay` down to the prompt. No event is pushed; the caller gets the
    // new root.
    restartTerminalSession: async (terminalId) =>
      change(terminalId, (session) => ({ ...session, status: 'running', replay: PROMPT })),
    async closeTerminalSession(terminalId) {
      const [key, root] = rootOf(terminalId);
      const sessions = root.sessions.filter(({ id }) => id !== terminalId);
      // Removed first, so closing the last terminal leaves no empty root behind and
      // `ensureTerminalPanel` will create a new one.
      roots.delete(key);
      if (sessions.length === 0) return null;
      // Closing the active terminal activates the last one left: of 1, 2 and 3 with 2 active,
      // closing 2 selects 3.
      const activeSessionId = root.activeSessionId === terminalId ? sessions.at(-1)!.id : root.activeSessionId;
      const changed = { ...root, sessions, activeSessionId };
      roots.set(key, changed);
      return changed;
    },
    setTerminalTitle: async (terminalId, title) => void change(terminalId, (session) => ({ ...session, title })),
  } satisfies Partial<CorvelaneApp>;
}

function raise(): never {
  throw new Error('This terminal was closed.');
}
