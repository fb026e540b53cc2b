import { legalRequestMessages } from '../../../bridge/messages.ts';
import type { LegalEvents } from '../../../common/legal-requests.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import type { PromptedSession, RunStatus } from '../../../runtime-driver/src/types.ts';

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

export interface LegalOptions {
  store: DesktopAppStore;
  /** Where the case side keeps its files. */
  root: string;
  /** Answers a request from now on; only the application's own page is heard. */
  handle: (message: string, handler: (...args: unknown[]) => unknown, refusal: string) => void;
  /** Tells all windows, each of which shows the application's own page. */
  publish: <Name extends keyof LegalEvents>(event: Name, payload: LegalEvents[Name]) => void;
  /** Restarts the application after everything is saved; the check is made before the point of no return. */
  restartForActivation: (assertReady: () => void | Promise<void>) => Promise<void>;
}

/** This version has no cases yet: each request about one says so, and agents work on the folders alone. */
export async function registerLegalIpc({ store, handle }: LegalOptions): Promise<LegalBridge> {
  const unavailable = () => {
    const inChinese = store.state.language === 'zh-CN';
    return new Error(inChinese ? '当前版本尚不支持案件功能。' : 'Cases are not available in this version yet.');
  };
  for (const message of Object.values(legalRequestMessages)) {
    handle(message, () => Promise.reject(unavailable()), '不允许的请求来源');
  }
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
