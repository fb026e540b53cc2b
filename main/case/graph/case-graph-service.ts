/*
 * Keeps the record and the graph of each case in step and guards both against a change of account.
 * A save reads the stored pair, computes the next graph from the new record and writes both at
 * once, tied to the commit it started from; the first save of a case seeds the graph instead.
 * Reads pass a check of the account before and after. The maps hold only what is under way or what
 * a window shows, so nothing in them survives a restart. A store must be bound before the first
 * save.
 */
import { randomUUID } from 'node:crypto';
import type { Actor, Matter } from '../../../common/case.ts';
import type {
  CaseCommit,
  CaseGraphChangeRequest,
  CaseGraphDiff,
  CaseGraphGrantRequest,
  CaseGraphLayout,
  CaseGraphNode,
  CaseGraphQuery,
  CaseGraphRestoreRequest,
  CaseGraphSnapshot,
  CaseGraphState,
  CaseGraphTrace,
  Grant,
} from '../../../common/graph-records.ts';
import { now } from '../../../base/now.ts';
import type { Receipt, StoredCase } from '../../../case-graph-worker/messages.ts';
import type { CaseGraphOperations, FileHistoryChange, GraphWindow } from '../record/case-graph.ts';
import type { MatterStore } from '../record/matter-store.ts';
import * as changing from './change.ts';
import type { CaseEntry } from '../record/case-entry.ts';
import { CaseStorage, type PutCaseInput } from './case-storage.ts';
import { databasePath } from './database-path.ts';
import { digest } from './digest.ts';
import { checkMigration } from './first-save.ts';
import { GraphWorkerClient } from './graph-worker-client.ts';
import type { GraphContext } from './graph-context.ts';
import { plannedStages, type Stage, stagesTouched, type Touch } from '../../../common/case-graph/stages.ts';
import { requireAgentSave } from './host-policy.ts';
import { checkLayout, emptyLayout, withMoved } from './layout.ts';
import { inTurns } from '../../../base/turn-taker.ts';
import { graphAt, prepareGraph } from '../../../common/case-graph/graph-at.ts';
import { invalidateGrantsForAccount } from '../../../common/case-graph/grants.ts';
import { seedInTurns } from './from-record/seed-from-matter.ts';
import { syncInTurns } from './from-record/sync-matter-graph.ts';
import type { TrustedContext } from '../../../common/case-graph/trusted-context.ts';
import { recordFileHistory } from './record-file-history.ts';
import * as reading from './read-graph.ts';
import { traceSources } from '../../../common/case-graph/trace-sources.ts';

/**
 * The case graph of one owner. Every save of a case becomes one write of its record and its graph; whatever windows and
 * agents ask goes through here, to functions in files of their subject.
 */
export class CaseGraphService implements CaseGraphOperations, GraphContext {
  readonly root: string;
  readonly ownerId: string;
  /**
   * Set by `bind`, not by the constructor, because store and service need each other. Saving,
   * loading an unknown case and revoking grants all use it.
   */
  store!: MatterStore;
  private readonly active: () => boolean;
  private readonly database: GraphWorkerClient;
  private readonly storage: CaseStorage;
  /**
   * First saves under way, by case. An entry goes when its save settles, whether it succeeded or
   * failed, so a failed one can be tried again.
   */
  private readonly firstSaves = new Map<string, Promise<void>>();
  /**
   * Loads under way, shared by all who ask for the same case meanwhile. This is no cache: the
   * entry goes as soon as the load settles.
   */
  private readonly loading = new Map<string, Promise<StoredCase>>();
  /** The window that last told how it shows a case's graph, by case. */
  private readonly windows = new Map<string, GraphWindow>();
  /** The last choice of a node that has been worked on, by case. */
  private readonly ended = new Map<string, number>();
  private isClosed = false;
  private closing: Promise<void> | undefined;

  /**
   * `active` tells whether the owner is still the one who works here; `restored` is told when the database was damaged, and
   * from when its cases are.
   */
  constructor(
    root: string,
    ownerId: string,
    active: () => boolean = () => true,
    restored: (from: Date) => void = () => undefined,
  ) {
    this.root = root;
    this.ownerId = ownerId;
    this.active = active;
    this.database = new GraphWorkerClient(databasePath(root));
    // Set before the first call goes to the database, so that a restoration while opening isn't
    // missed.
    this.database.onRestored = restored;
    this.storage = new CaseStorage(this.database);
  }

  bind(store: MatterStore): void {
    this.store = store;
  }

  /**
   * Refuses a closed service as well, also while it is still closing.
   */
  assertActive(): void {
    if (this.isClosed || !this.active()) throw new Error('案件账号已切换，请重新打开当前案件');
  }

  /**
   * Gives one operation its actor and a single time for all it records, while `id` makes a new
   * identifier at each call. Without an actor given, the store's current one counts, and without
   * that the system.
   */
  context(actor: Actor = this.store.actor ?? this.systemActor('case-service')): TrustedContext {
    this.assertActive();
    return { actor, at: now(), id: randomUUID };
  }

  readMatter(id: string): Promise<Matter | undefined> {
    return this.whileActive(() => this.storage.readMatter(id));
  }

  listMatters(): Promise<readonly CaseEntry[]> {
    return this.whileActive(() => this.storage.list());
  }

  /** The case as it is stored. One that isn't in the graph yet comes in now. */
  state(id: string): Promise<StoredCase> {
    return this.whileActive(() => {
      // Two windows that ask for the same new case at once get one load between them, and so one
      // first save.
      const loading = this.loading.get(id) ?? this.load(id).finally(() => this.loading.delete(id));
      this.loading.set(id, loading);
      return loading;
    });
  }

  /**
   * Reads the stored pair, and for a case that isn't there saves the store's record first and then
   * reads again. A refused migration ends the load at that save, so the caller sees its message.
   */
  private async load(id: string): Promise<StoredCase> {
    let stored = await this.storage.readState(id);
    if (!stored) {
      await this.saveMatter(await this.store.get(id));
      stored = await this.storage.readState(id);
    }
    if (!stored) throw new Error('案件图不存在');
    await inTurns(prepareGraph(stored.graph));
    return stored;
  }

  /**
   * Checks the account only before the write. Once something is stored the caller is told so, even
   * if the account has changed meanwhile.
   */
  async put(input: PutCaseInput): Promise<{ commit: number }> {
    this.assertActive();
    return this.storage.write(input);
  }

  /** Stores a record and its graph under a command of its own. `payload` is what the operation was asked for. */
  async persist(matter: Matter, graph: CaseGraphState, expectedCommit: number, payload: unknown): Promise<void> {
    await this.put({ matter, graph, commandId: randomUUID(), signature: digest(payload), expectedCommit });
  }

  /**
   * Derives the next graph from the stored one and the new record. When two saves meet on a new
   * case, the first seeds commit 0; the second waits, reads that commit and syncs its own record
   * onto it. If the first fails, the waiting one fails with the same error.
   */
  async saveMatter(matter: Matter): Promise<void> {
    // Taken before anything is awaited, so a save after a change of account fails before it reads.
    const context = this.context();
    let previous = await this.storage.readState(matter.id);
    if (!previous) {
      // Nothing is awaited between this look and the entry that `saveFirst` makes, so two callers
      // can't both believe they are first.
      const running = this.firstSaves.get(matter.id);
      if (!running) return this.saveFirst(matter, context);
      await running;
      previous = await this.storage.readState(matter.id);
    }
    if (!previous) throw new Error('案件图初始化失败');
    const graph = await syncInTurns(previous.graph, matter, context, previous.matter);
    // Compares the graphs before and after, so it has to come once the new one is computed and
    // before anything is written. A refused save leaves the stored case untouched.
    if (context.actor.kind === 'agent') requireAgentSave(previous, graph);
    // If another commit came after the graph was read, the write is refused instead of overwriting
    // it.
    await this.put({ matter, graph, commandId: randomUUID(), expectedCommit: previous.graph.currentCommit });
  }

  /** Others who save the same case meanwhile wait for it. */
  private saveFirst(matter: Matter, context: TrustedContext): Promise<void> {
    const save = async () => {
      // Comes before seeding and writing, so a case that may not migrate yet stays as it is.
      await checkMigration(this.store, matter);
      const graph = await seedInTurns(matter, context);
      await this.put({ matter, graph, commandId: randomUUID() });
    };
    // The clean-up runs in a later turn at the earliest, so it can't delete the entry before the
    // next line has set it.
    const saving = save().finally(() => this.firstSaves.delete(matter.id));
    this.firstSaves.set(matter.id, saving);
    return saving;
  }

  async receipt(id: string, commandId: string): Promise<Receipt | undefined> {
    return this.whileActive(() => this.database.call('receipt', [id, commandId]));
  }

  snapshot(id: string, commit?: number, rootNodeId?: string, query?: CaseGraphQuery): Promise<CaseGraphSnapshot> {
    return reading.snapshot(this, id, commit, rootNodeId, query);
  }

  node(id: string, nodeId: string, revisionId?: string): Promise<CaseGraphNode> {
    return reading.node(this, id, nodeId, revisionId);
  }

  revisionForFile(id: string, fileId: string, versionId: string): Promise<CaseGraphNode> {
    return reading.revisionForFile(this, id, fileId, versionId);
  }

  async traceSources(id: string, nodeId: string, revisionId?: string): Promise<CaseGraphTrace> {
    // This calls the imported function, not the method of the same name.
    return traceSources((await this.state(id)).graph, nodeId, revisionId);
  }

  history(id: string): Promise<readonly CaseCommit[]> {
    return reading.history(this, id);
  }

  diff(id: string, from: number, to: number): Promise<CaseGraphDiff> {
    return reading.diff(this, id, from, to);
  }

  grants(id: string): Promise<readonly Grant[]> {
    return reading.grants(this, id);
  }

  async layout(id: string): Promise<CaseGraphLayout> {
    // Brings a case into the graph that isn't there yet, and fails for one that can't be loaded.
    await this.state(id);
    const stored = await this.whileActive(() => this.database.call('getLayout', [id]));
    return (stored as CaseGraphLayout | undefined) ?? emptyLayout;
  }

  /**
   * Without a window given, the case counts as shown from now on, with nothing selected.
   */
  async saveLayout(
    id: string,
    layout: CaseGraphLayout,
    moved?: readonly string[],
    window: GraphWindow = { isOpen: () => true, selectionFor: () => undefined },
  ): Promise<void> {
    checkLayout(layout, (await this.state(id)).graph);
    // With `moved`, the stored layout is read again and combined with the new one; without it the
    // new layout replaces the stored one whole.
    const shown = moved ? withMoved(await this.layout(id), layout, moved) : layout;
    await this.whileActive(() => this.database.call('saveLayout', [id, shown]));
    // Comes last, so a layout that was refused or couldn't be stored doesn't change which window
    // counts.
    this.windows.set(id, window);
  }

  isShown(id: string): boolean {
    return this.windows.get(id)?.isOpen() ?? false;
  }

  /**
   * The window's current choice, unless work on it has ended. If the window says 3 and 3 was
   * ended, the answer is undefined; once it says 4, the answer is 4. Only the last ended number is
   * kept, so a new choice needs a number different from that one.
   */
  selectionFor(id: string, sessionId: string): number | undefined {
    const selection = this.isShown(id) ? this.windows.get(id)!.selectionFor(sessionId) : undefined;
    return selection === this.ended.get(id) ? undefined : selection;
  }

  endSelection(id: string, selection: number): void {
    this.ended.set(id, selection);
  }

  recordFileHistory(id: string, change: FileHistoryChange): Promise<number> {
    return recordFileHistory(this, id, change);
  }

  change(
    id: string,
    request: CaseGraphChangeRequest,
    actor: Actor,
    cancelled?: () => boolean,
    hostAuthorized?: boolean,
  ): Promise<CaseGraphSnapshot> {
    return changing.change(this, id, request, actor, cancelled, hostAuthorized);
  }

  restore(id: string, request: CaseGraphRestoreRequest, actor: Actor): Promise<CaseGraphSnapshot> {
    return changing.restore(this, id, request, actor);
  }

  grant(id: string, request: CaseGraphGrantRequest, actor: Actor): Promise<Grant> {
    return changing.grant(this, id, request, actor);
  }

  revoke(id: string, grantId: string, actor: Actor): Promise<void> {
    return changing.revoke(this, id, grantId, actor);
  }

  authorizeLegacyEdit(id: string, nodeId: string, hostAuthorized?: boolean): Promise<void> {
    return changing.authorizeLegacyEdit(this, id, nodeId, hostAuthorized);
  }

  async stages(id: string): Promise<readonly Stage[]> {
    return plannedStages(graphAt((await this.state(id)).graph));
  }

  async stagesTouched(id: string, touches: readonly Touch[]): Promise<readonly Stage[]> {
    return stagesTouched(graphAt((await this.state(id)).graph), touches);
  }

  /** With `revoke`, agents lose first what they were granted. When that fails, the graph stays open. */
  close(revoke = false): Promise<void> {
    if (this.closing) return this.closing;
    if (this.isClosed) return Promise.resolve();
    // Set before anything is awaited, so new requests are refused while the closing is still under
    // way.
    this.isClosed = true;
    const close = async () => {
      try {
        // Has to come before the database closes, since it reads and writes there.
        if (revoke) await this.revokeGrants();
        await this.database.close();
      } catch (error) {
        // Lets requests in again and allows another call of `close`, which would otherwise return
        // at once as if all were done.
        this.isClosed = false;
        throw error;
      } finally {
        this.closing = undefined;
      }
    };
    return (this.closing = close());
  }

  private async revokeGrants(): Promise<void> {
    // Built by hand, because `context` would refuse: the service already counts as closed here.
    // For the same reason the storage is used directly, without `whileActive`.
    const context = { actor: this.systemActor('account-switch'), at: now(), id: randomUUID };
    // One case after the other. A failure ends the loop, and the cases before it have already lost
    // their grants.
    for (const entry of await this.storage.list()) {
      await this.store.serial(entry.id, () =>
        this.storage.changeGrants(entry, (graph) => invalidateGrantsForAccount(graph, this.ownerId, context)),
      );
    }
  }

  private systemActor(id: string): Actor {
    return { kind: 'system', id, accountId: this.ownerId };
  }

  /** An answer that comes after a change of account is nobody's any more. */
  private async whileActive<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.assertActive();
    const result = await operation();
    this.assertActive();
    return result;
  }
}
