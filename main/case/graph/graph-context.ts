import type { Actor, Matter } from '../../../common/case.ts';
import type { CaseGraphState } from '../../../common/graph-records.ts';
import type { Receipt, StoredCase } from '../../../case-graph-worker/messages.ts';
import type { MatterStore } from '../record/matter-store.ts';
import type { CaseEntry } from '../record/case-entry.ts';
import type { PutCaseInput } from './case-storage.ts';
import type { TrustedContext } from '../../../common/case-graph/trusted-context.ts';

/**
 * What reading, changing and publishing a case's graph work with. `CaseGraphService` is this with those operations as its
 * methods.
 */
export interface GraphContext {
  readonly store: MatterStore;
  context(actor?: Actor): TrustedContext;
  /** Shared, and never changed in place. */
  state(id: string): Promise<StoredCase>;
  listMatters(): Promise<readonly CaseEntry[]>;
  receipt(id: string, commandId: string): Promise<Receipt | undefined>;
  put(input: PutCaseInput): Promise<{ commit: number }>;
  persist(matter: Matter, graph: CaseGraphState, expectedCommit: number, payload: unknown): Promise<void>;
}
