import { appendTerminalReplay, emptyTerminalReplay, readTerminalReplay } from '../../common/terminal-replay.ts';

const LONGEST_PIECE = 131_072;
const PAUSE_MS = 8;

/**
 * A terminal's output on its way to the page, which takes less than a program can print. It shares one ordered channel
 * with all else that the page is told: only one piece is under way at a time, and of what waits only the end is kept.
 */
export class TerminalOutput {
  private readonly send: (text: string) => Promise<void>;
  private waiting = emptyTerminalReplay;
  private isBusy = false;

  /** The promise of `send` ends when the page has the text. */
  constructor(send: (text: string) => Promise<void>) {
    this.send = send;
  }

  add(text: string): void {
    this.waiting = appendTerminalReplay(this.waiting, text);
    if (!this.isBusy) this.sendNext();
  }

  /** Sends all that waits, before the page is told something that holds it too. */
  flush(): void {
    const text = readTerminalReplay(this.waiting);
    this.clear();
    if (text) this.send(text).catch(reportFailure);
  }

  clear(): void {
    this.waiting = emptyTerminalReplay;
  }

  private sendNext(): void {
    const text = readTerminalReplay(this.waiting);
    this.isBusy = text !== '';
    if (!this.isBusy) return;
    this.waiting = appendTerminalReplay(emptyTerminalReplay, text.slice(LONGEST_PIECE));
    const pause = new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    Promise.all([this.send(text.slice(0, LONGEST_PIECE)).catch(reportFailure), pause]).then(
      () => this.sendNext(),
      reportFailure,
    );
  }
}

function reportFailure(error: unknown): void {
  console.error('corvelane: the output of a terminal could not be sent:', error);
}
