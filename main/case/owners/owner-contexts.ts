import type { CaseAccount } from '../account/case-account.ts';
import { LifecycleSteps } from './lifecycle-steps.ts';
import type { OwnerCaseContext } from './owner-context.ts';

/**
 * The opened contexts of all owners. One is opened when its cases are first needed; what closes them runs on the
 * lifecycle, for which whoever needs a context waits.
 */
export class OwnerContexts {
  readonly lifecycle = new LifecycleSteps();
  /** Set when the program ends: what an agent still wants then must not open anything anew. */
  isClosed = false;
  /** Settles whose cases these are, when the first of them is needed. Must not fail. */
  beforeFirst: () => Promise<void> = async () => undefined;
  private begun: Promise<void> | undefined;
  private readonly account: CaseAccount;
  private readonly open: (ownerId: string) => Promise<OwnerCaseContext>;
  private readonly opening = new Map<string, Promise<OwnerCaseContext>>();
  private readonly opened = new Map<string, OwnerCaseContext>();
  private readonly failures = new Map<string, string>();

  constructor(account: CaseAccount, open: (ownerId: string) => Promise<OwnerCaseContext>) {
    this.account = account;
    this.open = open;
  }

  /** The contexts that stand open; those being opened are not among them. */
  get ready(): readonly OwnerCaseContext[] {
    return [...this.opened.values()];
  }

  get(ownerId: string): OwnerCaseContext | undefined {
    return this.opened.get(ownerId);
  }

  /** Why the owner's cases could not be opened the last time. */
  failureOf(ownerId: string): string | undefined {
    return this.failures.get(ownerId);
  }

  /** The context of the present owner. */
  async current(): Promise<OwnerCaseContext> {
    if (this.isClosed) throw new Error('应用正在退出，暂不能处理案件。');
    await (this.begun ??= this.beforeFirst());
    await this.lifecycle.completed();
    const { ownerId } = this.account;
    const context = await this.contextOf(ownerId);
    if (this.account.ownerId !== ownerId) throw new Error('案件账号已切换，请重新操作');
    return context;
  }

  /** Waits for the contexts that are being opened now, whatever becomes of them. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.opening.values());
  }

  /** Forgets all of them: the next need opens new ones. */
  clear(): void {
    this.opening.clear();
    this.opened.clear();
  }

  private contextOf(ownerId: string): Promise<OwnerCaseContext> {
    const known = this.opening.get(ownerId);
    if (known) return known;
    const opening = this.open(ownerId).then(
      (context) => {
        if (this.opening.get(ownerId) === opening) this.opened.set(ownerId, context);
        this.failures.delete(ownerId);
        return context;
      },
      (error: unknown) => {
        // The next need tries again: a drive that was away may be back.
        if (this.opening.get(ownerId) === opening) this.opening.delete(ownerId);
        this.failures.set(ownerId, error instanceof Error ? error.message : String(error));
        throw error;
      },
    );
    this.opening.set(ownerId, opening);
    return opening;
  }
}
