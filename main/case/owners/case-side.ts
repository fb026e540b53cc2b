import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import type { Actor } from '../../../common/case.ts';
import type { CaseEvents } from '../../../common/requests/case.ts';
import type { SelectedTranscript } from '../../../common/transcript.ts';
import type { CorvelaneSdkDriver } from '../../../runtime-driver/src/index.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import type { CaseGraphOpener, CaseGraphOperations } from '../record/case-graph.ts';
import type { AccountMutationGate } from '../account/account-mutation-gate.ts';
import type { CaseAccount, FirmAccount } from '../account/case-account.ts';
import type { FolderWatchers } from './folder-watchers.ts';
import type { OwnerCaseContext } from './owner-context.ts';
import type { OwnerContexts } from './owner-contexts.ts';
import type { ProjectBindings } from './project-bindings.ts';

/** What the case side consists of for as long as the program runs. */
export interface CaseSide {
  /** The folder that holds the cases of all owners. */
  readonly root: string;
  readonly application: DesktopAppStore;
  /** The part of the runtime driver that works outside threads. */
  readonly driver: Pick<CorvelaneSdkDriver, 'createTaskSession'>;
  readonly shell: Shell;
  readonly account: CaseAccount;
  /** The same account, where it is one of the firm's service. */
  readonly firm: FirmAccount | undefined;
  readonly gate: AccountMutationGate;
  readonly owners: OwnerContexts;
  readonly bindings: ProjectBindings;
  readonly watchers: FolderWatchers;
  /** Absent in a version without case graphs. */
  readonly graphs: CaseGraphOpener | undefined;
  readonly openGraphs: Set<CaseGraphOperations>;
  /** Tells every window. */
  readonly publish: PublishCaseEvent;
  /** The conversation that a window shows. */
  readonly transcriptIn: (window: ShellWindow) => Promise<SelectedTranscript | null>;
  /** Saves everything and starts the program anew; the check is made before and after the case side closes. */
  readonly restart: (assertReady: () => void) => Promise<void>;

  /** Whose cases the windows were last told to show. */
  observedOwner: string;
  /** How many requests read materials now. */
  importCount: number;
  /** Set while the wish for a case graph is written down. */
  isRequestingGraph: boolean;
  /** Set while the program saves everything for a restart: nothing new may begin. */
  isRestarting: boolean;
}

export type PublishCaseEvent = <Name extends keyof CaseEvents>(event: Name, payload: CaseEvents[Name]) => void;

/** What a handler knows beside the page's arguments. */
export interface CaseRequest {
  /** The window that asks: dialogs belong to it. */
  readonly window: ShellWindow;
  /** The cases of the owner who was there when the request began. */
  readonly owner: OwnerCaseContext;
}

/** For what only an account of the firm's service can do. */
export function requireFirm({ firm, account }: CaseSide): FirmAccount {
  if (firm) return firm;
  throw new Error(account.snapshot.authorization.message ?? '尚未配置账号服务');
}

/** The lawyer at the windows. */
export function humanActor({ snapshot, ownerId }: CaseAccount): Actor {
  return { kind: 'human', id: snapshot.user?.id ?? ownerId, accountId: ownerId };
}

/** Waits for work on a case and tells the windows how the case stands then. */
export async function publishing<Result>(
  side: CaseSide,
  { owner }: CaseRequest,
  id: string,
  work: Promise<Result>,
): Promise<Result> {
  const result = await work;
  side.publish('onChanged', await owner.store.get(id));
  return result;
}
