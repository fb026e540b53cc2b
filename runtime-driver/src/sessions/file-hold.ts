import { takeLease } from './lease.ts';
import type { Lease } from './lease.ts';
import type { SessionFile } from './session-file.ts';

/** The right to write a thread's file. Whoever needs it in this process shares one lease, until the last one lets go. */
export class FileHold {
  private readonly file: SessionFile;
  private readonly surface: string;
  private readonly onLost: () => void;
  private readonly onNews: () => void;
  private lease: Lease | undefined;
  private users = 0;
  /** How much of the file those who listen here know of. */
  private toldSize: number;

  /**
   * `onLost` is called when another process has taken over: by then nothing more can be written. `onNews` is called
   * when another one has written since the file was last written, or told of, here.
   */
  constructor(file: SessionFile, surface: string, onLost: () => void, onNews: () => void) {
    this.file = file;
    this.surface = surface;
    this.onLost = onLost;
    this.onNews = onNews;
    this.toldSize = file.knownSize;
  }

  /** All that is known of the file at this moment has been told. */
  noteTold(): void {
    this.toldSize = this.file.knownSize;
  }

  get isTaken(): boolean {
    return this.users > 0;
  }

  /** Throws when another process has the thread in hand. Every `take` needs its `letGo`. */
  async take(): Promise<void> {
    const isFirst = this.users === 0;
    if (isFirst) {
      this.lease = takeLease(this.file.path, this.surface, () => {
        this.file.lose();
        this.onLost();
      });
      this.file.regain();
    }
    this.users++;
    try {
      await this.file.refresh();
      // For those who come later it may be an answer that is arriving here.
      if (isFirst) {
        this.file.keepCutOffAnswer();
        this.file.settleQueue();
        if (this.file.knownSize !== this.toldSize) this.onNews();
      }
    } catch (error) {
      this.letGo();
      throw error;
    }
  }

  letGo(): void {
    if (--this.users > 0) return;
    const { lease } = this;
    this.lease = undefined;
    try {
      this.file.release();
    } finally {
      this.noteTold();
      lease?.release();
    }
  }

  async during<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    await this.take();
    try {
      return await work();
    } finally {
      this.letGo();
    }
  }
}
