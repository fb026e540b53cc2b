import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import { type CaseEvents, caseRequests, type CaseRequests } from '../../../common/requests/case.ts';
import type { Actions } from '../../../common/requests/request.ts';
import type { PromptedSession, RunStatus } from '../../../runtime-driver/src/types.ts';
import type { SessionRef } from '../../../common/state.ts';
import type { DesktopAppStore } from '../../store/store.ts';

/** Through this the rest of the main process reaches the case side. */
export interface LegalBridge {
  account: {
    /** Reports the end of the managed model run that the session had, if it had one. */
    endModelRun(sessionId: string, status: RunStatus): Promise<void>;
  };
  /** Fails while something runs that an update would interrupt. */
  assertIdleForUpdate(): Promise<void>;
  close(): Promise<void>;
  /** Gives the session the model that the firm's managed service chose. */
  prepareSession(session: PromptedSession): Promise<void>;
  /** Binds the folder's project to its case and brings the case's files up to date; refuses the prompt by failing. */
  forPath(folder: string): Promise<void>;
}

/** One action for each case request. It is given the asking window, to which its dialogs belong. */
export type CaseActions = Actions<typeof caseRequests, [ShellWindow]>;

export interface LegalOptions {
  store: DesktopAppStore;
  shell: Shell;
  /** Where the case side keeps its files. */
  root: string;
  /**
   * Answers the case requests from now on; only the application's own page is heard. `rule` stands around every
   * action: it runs it, keeps it waiting, or refuses it by failing.
   */
  handle: (
    actions: CaseActions,
    rule: (request: { name: keyof CaseRequests; window: ShellWindow }, run: () => unknown) => unknown,
  ) => void;
  /** The thread that the window shows, whatever others show. */
  shownSession: (window: ShellWindow) => SessionRef | undefined;
  /** Tells all windows, each of which shows the application's own page. */
  publish: <Name extends keyof CaseEvents>(event: Name, payload: CaseEvents[Name]) => void;
  /** Restarts the application after everything is saved; the check is made before the point of no return. */
  restartForActivation: (assertReady: () => void | Promise<void>) => Promise<void>;
}

/** This version has no cases yet: each request about one says so, and agents work on the folders alone. */
export async function registerLegalIpc({ store, handle }: LegalOptions): Promise<LegalBridge> {
  const unavailable = async () => {
    const inChinese = store.state.language === 'zh-CN';
    throw new Error(inChinese ? '当前版本尚不支持案件功能。' : 'Cases are not available in this version yet.');
  };
  const actions = Object.fromEntries(Object.keys(caseRequests).map((name) => [name, unavailable]));
  handle(actions as unknown as CaseActions, (_request, run) => run());
  return {
    account: { endModelRun: async () => undefined },
    async assertIdleForUpdate() {
      const sessions = store.state.workspaces.flatMap((workspace) => workspace.sessions);
      if (sessions.some((session) => session.status === 'running')) throw new Error('busy');
    },
    close: async () => undefined,
    async prepareSession() {
      throw new Error(
        store.state.language === 'zh-CN'
          ? '当前版本尚不支持事务所统一管理的模型。'
          : 'Models managed by the firm are not available in this version yet.',
      );
    },
    forPath: async () => undefined,
  };
}
