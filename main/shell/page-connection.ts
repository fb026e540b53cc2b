import { isRecord } from '../../common/read-json.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { ShellPage } from '@corvelane/desktop-shell';
import { difference } from '../../bridge/differences.ts';
import { type HeldKind, HeldValues } from '../../bridge/held-values.ts';
import type { Payload, ProgramMessage } from '../../bridge/messages.ts';
import { pack } from '../../bridge/values.ts';
import { stateForPages } from './state-for-pages.ts';

/** More often than this a page can't show anything new. */
const FRAME_MS = 16;

/**
 * The program's end of one page's ordered channel. It remembers the last state, transcript and cases that
 * travelled, so that only what changed since then has to.
 */
export class PageConnection {
  private readonly page: ShellPage;
  private readonly held = new HeldValues();
  /** The newest payload of each event that may replace an older one, in the order in which they are sent. */
  private readonly waiting = new Map<string, unknown>();
  /** What was last said by each of these events. */
  private readonly published = new Map<string, unknown>();
  private timer: NodeJS.Timeout | undefined;
  private lastFlushAt = 0;
  private isClosed = false;

  constructor(page: ShellPage, greeting: string) {
    this.page = page;
    this.transmit({ welcome: greeting });
  }

  /** Sends an event that may be overtaken: of several within a frame only the newest payload is sent. */
  publish(event: string, payload: unknown): void {
    const overtaken = this.waiting.get(event);
    if (overtaken !== undefined && !tellsTheSameOfTheDraft(overtaken, payload, this.held.get('state'))) this.flush();
    this.waiting.set(event, payload);
    this.timer ??= setTimeout(() => this.flush(), Math.max(0, this.lastFlushAt + FRAME_MS - performance.now()));
  }

  send(event: string, payload: unknown): void {
    this.flush();
    this.transmit({ event, ...this.payloadOf(payload) });
  }

  /** Sends an event; the promise ends when the page has it, or is gone. */
  async deliver(event: string, payload: unknown): Promise<void> {
    this.flush();
    if (!this.isClosed) await this.page.send(JSON.stringify({ event, ...this.payloadOf(payload) }));
  }

  answer(id: number, value: unknown): void {
    this.flush();
    this.transmit({ answer: id, ...this.payloadOf(value) });
  }

  refuse(id: number, error: string): void {
    this.flush();
    this.transmit({ answer: id, error });
  }

  /** Another page listens there now, or none: what comes late must not reach it. */
  close(): void {
    this.isClosed = true;
    clearTimeout(this.timer);
    this.waiting.clear();
  }

  private flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (this.waiting.size === 0) return;
    this.lastFlushAt = performance.now();
    const events = [...this.waiting];
    this.waiting.clear();
    for (const [event, payload] of events) {
      // Every published state is followed by the theme and the transcript, which seldom changed with it.
      const before = this.published.get(event);
      if (this.published.has(event) && saysTheSame(before, payload)) continue;
      this.published.set(event, payload);
      if (!isOnlyCounted(before, payload)) this.transmit({ event, ...this.payloadOf(payload) });
    }
  }

  private payloadOf(value: unknown): Payload {
    const kind = heldKindOf(value);
    if (kind) return this.hold(kind, kind === 'state' ? stateForPages(value as DesktopAppState) : value);
    if (isRecord(value) && heldKindOf(value['state']) === 'state') {
      const { state, ...beside } = value;
      return { ...this.hold('state', stateForPages(state as DesktopAppState)), beside: pack(beside) };
    }
    return pack(value);
  }

  private hold(kind: HeldKind, value: unknown): Payload {
    const change = difference(this.held.get(kind), value);
    this.held.set(kind, value);
    return change ? { held: kind, change } : { held: kind };
  }

  private transmit(message: ProgramMessage): void {
    if (!this.isClosed) this.page.send(JSON.stringify(message)).catch(() => undefined);
  }
}

/** By identity: records are replaced, never changed in place. */
function saysTheSame(before: unknown, payload: unknown): boolean {
  if (before === payload) return true;
  if (!isRecord(before) || !isRecord(payload)) return false;
  const names = Object.keys(payload);
  return names.length === Object.keys(before).length && names.every((name) => before[name] === payload[name]);
}

/** Every word of an answer raises the state's revision, and mostly changes nothing else that a page is told. */
function isOnlyCounted(before: unknown, payload: unknown): boolean {
  if (heldKindOf(before) !== 'state' || heldKindOf(payload) !== 'state') return false;
  const [told, state] = [before, payload].map((one) => stateForPages(one as DesktopAppState));
  return !difference({ ...told, revision: state!.revision }, state);
}

/** Only saves bytes: a record that is not recognised travels whole. */
function heldKindOf(value: unknown): HeldKind | undefined {
  if (!isRecord(value)) return undefined;
  if ('composerDraftSyncNonce' in value) return 'state';
  if ('documents' in value && 'schemaVersion' in value) return `case ${String(value['id'])}`;
  return 'transcript' in value && 'sessionId' in value ? 'transcript' : undefined;
}

/** Why a draft changed is told once, under a number of its own: a page that missed it would keep an old text. */
function tellsTheSameOfTheDraft(overtaken: unknown, payload: unknown, held: unknown): boolean {
  if (heldKindOf(overtaken) !== 'state') return true;
  const [one, other, known] = [overtaken, payload, held].map(
    (state) => (state as DesktopAppState | undefined)?.composerDraftSyncNonce,
  );
  return one === other && one === known;
}
