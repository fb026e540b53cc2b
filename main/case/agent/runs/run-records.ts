/*
 * Keeps the story of one run inside its case: start, events, session file and end. `begin` adds
 * the run and hands out the log; the private constructor leaves no other way to one. Later writes
 * go through `change`, which finds the run by its id, alters it within `store.mutate` and
 * publishes the resulting case.
 */
import type { Matter, RunRecord } from '../../../../common/case.ts';
import { now } from '../../../../base/now.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';

const longestEvent = 20_000;

interface RunStart extends Pick<RunRecord, 'id' | 'kind' | 'instruction'> {
  /** What the lawyer reads first in the run's log. */
  greeting: string;
}

/** What a case keeps of a model's task. */
export class RunLog {
  private readonly store: MatterStore;
  private readonly publish: ReportMatter;
  private readonly caseId: string;
  private readonly runId: string;
  /** Each event is a change of its own, and they must stay in order. */
  private lastEvent: Promise<unknown> = Promise.resolve();

  private constructor(store: MatterStore, publish: ReportMatter, caseId: string, runId: string) {
    this.store = store;
    this.publish = publish;
    this.caseId = caseId;
    this.runId = runId;
  }

  static async begin(
    store: MatterStore,
    publish: ReportMatter,
    caseId: string,
    { id, kind, instruction, greeting }: RunStart,
  ): Promise<{ log: RunLog; matter: Matter }> {
    const startedAt = now();
    const events = [{ at: startedAt, kind: 'progress', text: greeting }];
    const matter = await store.mutate(caseId, (matter) => {
      matter.runs.push({ id, kind, instruction, status: 'running', startedAt, events });
    });
    publish(matter);
    return { log: new RunLog(store, publish, caseId, id), matter };
  }

  /** The run goes on meanwhile; `end` waits for all of them. */
  add(kind: 'tool' | 'assistant', text: string): void {
    // The time is taken now, not when the queue gets to the event. Of a longer text the beginning
    // is kept.
    const event = { at: now(), kind, text: text.slice(0, longestEvent) };
    // The catch belongs to each link of the chain: without it, one event that failed would make
    // all later ones be skipped.
    this.lastEvent = this.lastEvent
      .then(() => this.change((run) => void run.events.push(event)))
      .catch((error: unknown) => console.error('[case-runs] an event of a run could not be kept', error));
  }

  async keepSessionFile(sessionFile: string): Promise<void> {
    await this.change((run) => void (run.sessionFile = sessionFile));
  }

  /**
   * Covers the events added before the call. It doesn't reject, since `add` has already caught
   * their failures.
   */
  async eventsKept(): Promise<void> {
    await this.lastEvent;
  }

  async end(status: RunRecord['status'], error?: string): Promise<void> {
    await this.change((run) => {
      run.status = status;
      run.finishedAt = now();
      if (error !== undefined) run.error = error;
    });
  }

  /**
   * A run that is no longer in the case is passed over quietly; the case is published all the
   * same.
   */
  private async change(change: (run: RunRecord) => void): Promise<void> {
    const matter = await this.store.mutate(this.caseId, (matter) => {
      const run = matter.runs.find((run) => run.id === this.runId);
      if (run) change(run);
    });
    this.publish(matter);
  }
}
