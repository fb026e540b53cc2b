import { applyChange } from './differences.ts';
import { HeldValues } from './held-values.ts';
import type { PageMessage, Payload, ProgramMessage } from './messages.ts';
import { type Packed, pack, unpack } from './values.ts';

/** The one way out of the page. Whoever holds it can ask everything, so it stays inside this script. */
export interface Port {
  send(message: string): void;
  sendSync(message: string): string;
  onMessage(listener: (message: string) => void): void;
  getPathForFile(file: Blob): Promise<string>;
  readonly constants: Readonly<Record<string, unknown>>;
}

export interface Connection {
  ask(request: string, args: readonly unknown[]): Promise<unknown>;
  /** The page stands still until the answer is there. */
  askAndWait(request: string, args: readonly unknown[]): unknown;
  tell(request: string, args: readonly unknown[]): void;
  /** Answers the function that removes exactly this registration. */
  listen(event: string, listener: (payload: unknown) => void): () => void;
  acknowledgeFlush(requestId: string, error?: string): void;
}

/** The page's end of the ordered channel: requests go out, answers and events come in. */
export function connect(port: Port): Connection {
  const greeting = crypto.randomUUID();
  const held = new HeldValues();
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let isWelcome = false;
  let lastId = 0;

  const send = (message: PageMessage) => port.send(JSON.stringify(message));

  function open(payload: Payload): unknown {
    if (!('held' in payload)) return unpack(payload);
    const value = applyChange(held.get(payload.held), payload.change);
    held.set(payload.held, value);
    return payload.beside ? { ...(unpack(payload.beside) as object), state: value } : value;
  }

  function receive(message: ProgramMessage): void {
    // What was sent to an earlier page at this place says nothing here: its changes need values that are not held.
    if ('welcome' in message) isWelcome ||= message.welcome === greeting;
    else if (!isWelcome) return;
    else if ('event' in message) {
      const payload = open(message);
      for (const listener of [...(listeners.get(message.event) ?? [])]) {
        try {
          listener(payload);
        } catch (error) {
          console.error(`corvelane: a listener of ${message.event} failed`, error);
        }
      }
    } else if (!('answer' in message)) open(message);
    else {
      const request = waiting.get(message.answer);
      waiting.delete(message.answer);
      if ('error' in message) request?.reject(new Error(message.error));
      else {
        const answer = open(message);
        request?.resolve(answer);
      }
    }
  }

  port.onMessage((text) => receive(JSON.parse(text) as ProgramMessage));
  send({ hello: greeting });

  return {
    ask: async (request, args) => {
      const id = ++lastId;
      const text = JSON.stringify({ request, id, ...pack(args) } satisfies PageMessage);
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        port.send(text);
      });
    },
    askAndWait: (request, args) => {
      const answer = port.sendSync(JSON.stringify({ request, ...pack(args) } satisfies PageMessage));
      return unpack(JSON.parse(answer) as Packed);
    },
    tell: (request, args) => send({ request, ...pack(args) }),
    listen(event, listener) {
      const own = (payload: unknown) => listener(payload);
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all.add(own));
      return () => void all.delete(own);
    },
    acknowledgeFlush: (requestId, error) =>
      send(error === undefined ? { flushed: requestId } : { flushed: requestId, error }),
  };
}
