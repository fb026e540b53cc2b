/*
 * Sets up a conversation in a large case without a model or a real window: a fake shell with one
 * page, a bridge, and the extension's hooks caught in a plain object. What the bridge publishes
 * passes through the page connection to that page, while `beginTurn` calls the caught hook
 * directly. Whoever opens the thread must call `end` when done.
 */
import { createFakeShell, type FakePage } from '../desktop-shell/src/index.ts';
import { createEmptyDesktopAppState } from '../common/state.ts';
import { type LegalBridge, registerLegalIpc } from '../main/case/legal-bridge.ts';
import { createLegalThreadExtension } from '../main/case/conversation/thread-extension.ts';
import { PageConnection } from '../main/shell/page-connection.ts';
import type { DesktopAppStore } from '../main/store/store.ts';
import type { ExtensionContext, ExtensionHooks } from '../runtime-driver/src/types.ts';
import { type LargeCase, openLargeCase } from './large-case.ts';

export interface CaseThread {
  large: LargeCase;
  bridge: LegalBridge;
  /** Everything that happens to a prompt before the model is asked; answers the system prompt. */
  beginTurn: () => Promise<string>;
  /** What the one open window was sent. */
  sent: FakePage['sent'];
  end: () => Promise<void>;
}

/** A thread in the folder of a large case, with one window that is told of each change. */
export async function openCaseThread(): Promise<CaseThread> {
  const large = await openLargeCase();
  const shell = createFakeShell();
  const size = { width: 1, height: 1, minWidth: 1, minHeight: 1 };
  const { page } = await shell.createWindow({ ...size, backgroundColor: '', title: '' });
  const connection = new PageConnection(page, 'bench');
  // The path must be the folder of the case, since `beginTurn` asks the bridge for that folder and
  // the hook gets it as its `cwd`.
  const project = {
    id: 'case',
    name: 'Bench',
    path: large.folder,
    lastOpenedAt: '',
    kind: 'primary',
    sessions: [],
  } as const;
  const application = { state: { ...createEmptyDesktopAppState('en'), workspaces: [project] } };
  const bridge = registerLegalIpc({
    store: application as unknown as DesktopAppStore,
    driver: { createTaskSession: () => Promise.reject(new Error('No model is needed.')) },
    shell,
    root: `${large.store.root}-side`,
    handle: () => undefined,
    publish: (event, payload) => connection.send(event, payload),
    transcriptIn: async () => null,
    restartForActivation: async () => undefined,
  });

  // Handlers are kept by name as the extension registers them. One is kept per name, so a second
  // for the same event would replace the first.
  const hooks: Partial<ExtensionHooks> = {};
  await createLegalThreadExtension(() => bridge)({
    on: (name, handler) => void (hooks[name] = handler),
    registerTool: () => undefined,
    registerCommand: () => undefined,
    getActiveTools: () => [],
    setActiveTools: () => undefined,
    registerProvider: () => undefined,
    setModel: async () => true,
    setThinkingLevel: () => undefined,
  });
  const context = {
    cwd: large.folder,
    sessionId: 'thread',
    ui: { notify: () => undefined },
  } as unknown as ExtensionContext;
  return {
    large,
    bridge,
    sent: page.sent,
    async beginTurn() {
      // This runs before the hook in each turn, so its time is part of whatever a caller measures
      // around `beginTurn`.
      await bridge.forPath(large.folder);
      const answer = await hooks.before_agent_start!({ systemPrompt: '' }, context);
      return (answer as { systemPrompt: string }).systemPrompt;
    },
    async end() {
      // The bridge goes first, while the case that it works on is still there.
      await bridge.close();
      await large.end();
    },
  };
}
