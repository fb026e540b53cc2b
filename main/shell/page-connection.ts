import { isRecord } from '../../common/read-json.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { ShellPage } from '@corvelane/desktop-shell';
import { difference } from '../../bridge/differences.ts';
import { type HeldKind, HeldValues } from '../../bridge/held-values.ts';
import type { HeldChange, Payload, ProgramMessage } from '../../bridge/messages.ts';
import { pack } from '../../bridge/values.ts';
import { growingParts } from './growing-parts.ts';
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
  /** The cases that are on their way to the page. */
  private readonly arrivals = new Map<HeldKind, Promise<void>>();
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
    this.whenThere(payload, () => {
      this.flush();
      this.transmit({ event, ...this.payloadOf(payload) });
    });
  }

  /** Whether the page was told of this case. What happens to the others doesn't concern it. */
  isConcernedBy(payload: unknown): boolean {
    const kind = heldKindOf(payload);
    return !isCase(kind) || this.held.get(kind) !== undefined || this.arrivals.has(kind);
  }

  /** Sends an event; the promise ends when the page has it, or is gone. */
  async deliver(event: string, payload: unknown): Promise<void> {
    this.flush();
    await this.hand({ event, ...this.payloadOf(payload) });
  }

  answer(id: number, value: unknown): void {
    this.whenThere(value, () => {
      this.flush();
      this.transmit({ answer: id, ...this.payloadOf(value) });
    });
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

  /** What is said of a case that is on its way follows in its order when it is there. All else is told at once. */
  private whenThere(value: unknown, tell: () => void): void {
    const kind = heldKindOf(value);
    const arrival = isCase(kind) ? (this.arrivals.get(kind) ?? this.bring(kind, value as object)) : undefined;
    if (!kind || !arrival) {
      tell();
      return;
    }
    const told = arrival
      .then(tell)
      .catch((error: unknown) => console.error('corvelane: a case could not be sent to a window:', error))
      .finally(() => {
        if (this.arrivals.get(kind) === told) this.arrivals.delete(kind);
      });
    this.arrivals.set(kind, told);
  }

  /**
   * A case of many years would hold up the program and its windows for seconds, and so would a bank statement that is
   * imported into one. So whatever is long and new to the page goes ahead in pieces, with time for others in between.
   * Nothing when there is no need for that.
   */
  private bring(kind: HeldKind, value: object): Promise<void> | undefined {
    const parts = growingParts(value, this.held.get(kind) as object | undefined);
    const first = parts.next();
    const handAll = async () => {
      let before: Promise<void> | undefined;
      for (let part = first; !part.done; part = parts.next()) {
        const next = this.hand(this.hold(kind, part.value));
        // While the page reads one, the next is made.
        await before;
        before = next;
      }
      await before;
    };
    return first.done ? undefined : handAll();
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

  private hold(kind: HeldKind, value: unknown): HeldChange {
    const change = difference(this.held.get(kind), value);
    this.held.set(kind, value);
    return change ? { held: kind, change } : { held: kind };
  }

  private transmit(message: ProgramMessage): void {
    this.hand(message).catch((error: unknown) => {
      // Such as a conversation longer than any text can be. Nothing can be built on what never arrived: every later one
      // would lack what it has in common with it.
      console.error('corvelane: a message could not be sent to a window:', error);
      if ('held' in message) this.held.forget(message.held);
      if ('event' in message) this.published.delete(message.event);
    });
  }

  /** Ends when the page has it, or is gone. */
  private async hand(message: ProgramMessage): Promise<void> {
    if (!this.isClosed) await this.page.send(JSON.stringify(message));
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

function isCase(kind: HeldKind | undefined): kind is `case ${string}` {
  return kind?.startsWith('case ') ?? false;
}

/** Why a draft changed is told once, under a number of its own: a page that missed it would keep an old text. */
function tellsTheSameOfTheDraft(overtaken: unknown, payload: unknown, held: unknown): boolean {
  if (heldKindOf(overtaken) !== 'state') return true;
  const [one, other, known] = [overtaken, payload, held].map(
    (state) => (state as DesktopAppState | undefined)?.composerDraftSyncNonce,
  );
  return one === other && one === known;
}
