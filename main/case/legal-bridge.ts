import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import { resolve } from 'node:path';
import type { SelectedTranscript } from '../../common/transcript.ts';
import { unreadPapers } from '../../common/unread-papers.ts';
import { now } from '../../base/now.ts';
import type { PromptedSession } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { listCaseFolderFiles } from '../threads/workspace-files.ts';
import { papersNotInCopy } from '../threads/worktrees.ts';
import type { CaseGraphOpener } from './record/case-graph.ts';
import { AccountMutationGate } from './account/account-mutation-gate.ts';
import { followAccount } from './owners/account-changes.ts';
import { type CaseAccount, createLocalAccount, type FirmAccount } from './account/case-account.ts';
import type { CaseSide, PublishCaseEvent } from './owners/case-side.ts';
import { casesOfParents } from './owners/cases-above.ts';
import { assertIdleForUpdate, closeCaseSide } from './owners/closing.ts';
import { FolderWatchers } from './owners/folder-watchers.ts';
import { openOwnerContext } from './owners/open-owner-context.ts';
import type { ProjectCaseContext } from './owners/owner-context.ts';
import { OwnerContexts } from './owners/owner-contexts.ts';
import { ProjectBindings } from './owners/project-bindings.ts';
import { prepareManagedSession } from './owners/managed-session.ts';
import { type CaseAnswers, createCaseAnswers } from './requests/answer-requests.ts';

/** Through this the rest of the main process reaches the case side. */
export interface LegalBridge {
  readonly account: CaseAccount;
  readonly firm: FirmAccount | undefined;
  /** Fails while something runs that an update would interrupt. */
  assertIdleForUpdate(): Promise<void>;
  close(): Promise<void>;
  /** Gives the session the model that the firm's managed service chose. */
  prepareSession(session: PromptedSession): Promise<void>;
  /**
   * The case of the project in this folder, brought up to date with it, for the agent of a session; refuses a prompt by
   * failing.
   */
  forPath(folder: string, sessionId?: string): Promise<ProjectCaseContext>;
}

export interface LegalOptions {
  store: DesktopAppStore;
  driver: CaseSide['driver'];
  shell: Shell;
  /** Where the case side keeps its files. */
  root: string;
  /** Whose cases are shown; one owner on this machine when absent. */
  account?: CaseAccount;
  /** The account of the firm's service, where one is configured; stands in place of `account`. */
  firm?: FirmAccount | undefined;
  /** Absent in a version without case graphs. */
  graphs?: CaseGraphOpener;
  /** Answers the windows' requests from now on; only the application's own page is heard. */
  handle: (answers: CaseAnswers) => void;
  /** Tells all windows, each of which shows the application's own page. */
  publish: PublishCaseEvent;
  /** The conversation that a window shows. */
  transcriptIn: (window: ShellWindow) => Promise<SelectedTranscript | null>;
  /** Restarts the application after everything is saved; the check is made before the point of no return. */
  restartForActivation: (assertReady: () => void | Promise<void>) => Promise<void>;
}

/** Brings the case side to life. It opens no case: the first window waits for this. */
export function registerLegalIpc(options: LegalOptions): LegalBridge {
  const side = createCaseSide(options);
  options.handle(createCaseAnswers(side));
  const stopFollowing = side.firm && followAccount(side, side.firm);
  return {
    account: side.account,
    firm: side.firm,
    assertIdleForUpdate: () => assertIdleForUpdate(side),
    async close() {
      stopFollowing?.();
      side.firm?.stop();
      await closeCaseSide(side);
    },
    prepareSession: (session) => prepareManagedSession(side, session),
    forPath: (folder, sessionId) => projectContext(side, folder, sessionId),
  };
}

function createCaseSide(options: LegalOptions): CaseSide {
  const startupAt = now();
  const { firm, account = firm ?? createLocalAccount() } = options;
  const owners = new OwnerContexts(account, (ownerId) => openOwnerContext(side, ownerId, startupAt));
  const side: CaseSide = {
    root: options.root,
    application: options.store,
    driver: options.driver,
    shell: options.shell,
    account,
    firm,
    owners,
    gate: new AccountMutationGate(),
    bindings: new ProjectBindings(),
    watchers: new FolderWatchers(),
    graphs: options.graphs,
    openGraphs: new Set(),
    publish: options.publish,
    transcriptIn: options.transcriptIn,
    restart: options.restartForActivation,
    observedOwner: account.ownerId,
    importCount: 0,
    isRequestingGraph: false,
    isRestarting: false,
  };
  return side;
}

async function projectContext(side: CaseSide, folder: string, sessionId?: string): Promise<ProjectCaseContext> {
  const assertNoRestart = () => {
    if (side.isRestarting) throw new Error('正在保存草稿并重启，暂不能修改案件。');
  };
  assertNoRestart();
  const path = resolve(folder);
  const workspace = side.application.state.workspaces.find((workspace) => resolve(workspace.path) === path);
  if (!workspace) throw new Error('当前对话未关联项目');
  const owner = await side.owners.current();
  const { id } = await side.bindings.caseOf(owner, workspace);
  assertNoRestart();
  const { matter, notice } = await owner.files.syncAnyway(id);
  const { store, files, graph } = owner;
  const parents = sessionId === undefined ? [] : await casesOfParents(side.application, store, sessionId);
  const above = parents.filter((parent) => parent !== id);
  const policy = above.length > 0 ? owner.policy.heldAlsoBy(above) : owner.policy;
  return {
    store,
    files,
    policy,
    graph,
    snapshot: matter,
    publish: (matter) => side.publish('onChanged', matter),
    ...(notice && { notice: notice.message }),
    ...(workspace.rootWorkspaceId && { notInCopy: await papersNotInCopy(side.application, workspace.id) }),
    otherFiles: unreadPapers((await listCaseFolderFiles(path)).files, matter),
  };
}
