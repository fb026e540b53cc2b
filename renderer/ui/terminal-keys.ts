import type { TerminalRootSnapshot, TerminalSessionSnapshot } from '../../common/services.ts';

const MIN_TERMINAL_HEIGHT = 220;
export const DEFAULT_TERMINAL_HEIGHT = 340;

/** The page above the terminal keeps at least this much. */
const ROOM_ABOVE_TERMINAL = 140;

export function clampTerminalHeight(height: number, windowHeight = window.innerHeight): number {
  const max = Math.max(MIN_TERMINAL_HEIGHT, windowHeight - ROOM_ABOVE_TERMINAL);
  return Math.round(Math.max(MIN_TERMINAL_HEIGHT, Math.min(height, max)));
}

export function updateSession(
  panel: TerminalRootSnapshot | undefined,
  terminalId: string,
  update: (session: TerminalSessionSnapshot) => TerminalSessionSnapshot,
): TerminalRootSnapshot | undefined {
  return panel && { ...panel, sessions: panel.sessions.map((one) => (one.id === terminalId ? update(one) : one)) };
}

const macSequences: Readonly<Record<string, string>> = {
  ArrowLeft: '\u0001', // to the start of the line
  ArrowUp: '\u0001',
  ArrowRight: '\u0005', // to its end
  ArrowDown: '\u0005',
  Backspace: '\u0015', // delete to the start
  Delete: '\u000b', // delete to the end
};

/** What a shell understands by the line keys of macOS, pressed with Command. */
export function macTerminalSequenceForEvent({ key }: Pick<KeyboardEvent, 'key'>): string | undefined {
  return Object.hasOwn(macSequences, key) ? macSequences[key] : undefined;
}
