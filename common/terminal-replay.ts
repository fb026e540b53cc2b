/** Characters of a terminal's output that are kept to show it again. */
const TERMINAL_REPLAY_BUFFER_LENGTH = 1_000_000;

/**
 * The last output of a terminal. It comes in a hundred thousand small pieces a second, so the end is cut off only when
 * as much again has come: joining is put off until then, or until somebody reads it.
 */
export interface TerminalReplay {
  readonly before: string;
  readonly recent: string;
  /** Something has been dropped from its beginning. */
  readonly truncated: boolean;
}

export const emptyTerminalReplay: TerminalReplay = { before: '', recent: '', truncated: false };

export function appendTerminalReplay(replay: TerminalReplay, text: string): TerminalReplay {
  const recent = replay.recent + text;
  const truncated = replay.truncated || replay.before.length + recent.length > TERMINAL_REPLAY_BUFFER_LENGTH;
  return recent.length < TERMINAL_REPLAY_BUFFER_LENGTH
    ? { before: replay.before, recent, truncated }
    : { before: recent.slice(-TERMINAL_REPLAY_BUFFER_LENGTH), recent: '', truncated };
}

export function readTerminalReplay({ before, recent }: TerminalReplay): string {
  return (before + recent).slice(-TERMINAL_REPLAY_BUFFER_LENGTH);
}
