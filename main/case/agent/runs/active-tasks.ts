/** The tasks of models that work on cases now, one for each case at most. */
export class ActiveTasks {
  private readonly tasks = new Map<string, CaseTask>();
  /** With those whose work is over, but whose end isn't written down yet. */
  private readonly unfinished = new Set<CaseTask>();

  get busy(): boolean {
    return this.unfinished.size > 0;
  }

  /** Nothing may be waited for between the question and the claim, or two could begin. */
  claim(caseId: string): CaseTask {
    if (this.tasks.has(caseId)) throw new Error('当前案件已有任务正在运行');
    const task: CaseTask = new CaseTask(
      () => this.tasks.get(caseId) === task && this.tasks.delete(caseId),
      () => this.unfinished.delete(task),
    );
    this.tasks.set(caseId, task);
    this.unfinished.add(task);
    return task;
  }

  async cancel(caseId: string): Promise<void> {
    await this.tasks.get(caseId)?.cancel();
  }

  /** Comes back when all have written down how they ended. */
  async endAll(): Promise<void> {
    await Promise.all([...this.unfinished].map((task) => Promise.all([task.cancel(), task.ended])));
  }
}

/** One task, and how it is stopped, also before its session is there. */
export class CaseTask {
  isCancelled = false;
  session: { abort(): Promise<void> } | undefined;
  /** Lets the next task of the case begin: before this one's end is told, or whoever hears of it would be refused. */
  readonly makeRoom: () => void;
  /** Its end is written down. */
  readonly free: () => void;
  readonly ended: Promise<void>;

  constructor(makeRoom: () => void, forget: () => void) {
    let end: () => void;
    this.ended = new Promise((resolve) => (end = resolve));
    this.makeRoom = makeRoom;
    this.free = () => {
      makeRoom();
      forget();
      end();
    };
  }

  readonly cancel = async (): Promise<void> => {
    this.isCancelled = true;
    await this.session?.abort();
  };

  assertWanted(): void {
    if (this.isCancelled) throw new Error('任务已取消');
  }
}
