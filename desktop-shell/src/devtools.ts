/*
 * Carries the commands and events of many sessions over one pair of pipes. A command gets a number
 * and waits in a table until the answer with that number arrives; an event goes to the listeners
 * kept under its session and name. The sessions share the table, the counter and the closed state,
 * so the end of the pipe fails whatever still waits, whichever session asked.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** One end of the DevTools protocol: the browser itself or one of its pages. */
export interface DevToolsSession {
  readonly id: string | undefined;
  send<Name extends keyof Commands>(
    name: Name,
    ...params: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']>;
  /** Sends without waiting: for commands whose failure only means that the page is gone already. */
  post<Name extends keyof Commands>(name: Name, ...params: Commands[Name]['paramsType']): void;
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): void;
}

export interface DevToolsConnection extends DevToolsSession {
  session(id: string): DevToolsSession;
  /** Forgets the listeners of a session that has ended; what was asked of it fails. */
  forget(id: string): void;
}

class BrowserGone extends Error {
  override name = 'BrowserGone';
}

interface Incoming {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Call {
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Speaks the protocol over the browser's own pipe: messages in JSON, each closed by a zero byte. */
export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevToolsConnection {
  const calls = new Map<number, Call>();
  // The key undefined stands for the browser itself, whose messages carry no sessionId.
  const listeners = new Map<string | undefined, Map<string, ((params: unknown) => void)[]>>();
  let lastId = 0;
  let closed = false;
  // Pieces of a message whose zero byte hasn't come yet. They stay bytes until then, since a chunk
  // may end in the middle of a UTF-8 character.
  let received: Buffer[] = [];

  function take(message: Incoming) {
    if (message.id !== undefined) {
      // An answer that comes after forget finds no call and is dropped.
      const call = calls.get(message.id);
      calls.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result);
    } else if (message.method) {
      for (const listener of listeners.get(message.sessionId)?.get(message.method) ?? []) listener(message.params);
    }
  }

  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0;
    // A chunk may hold several messages or part of one: {"id":1}, a zero byte and {"me yield one
    // message, start 9, and four bytes kept for the next chunk.
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...received, chunk.subarray(start, end)]).toString();
      received = [];
      start = end + 1;
      try {
        take(JSON.parse(text) as Incoming);
      } catch (error) {
        // One failure must not cost the other windows what follows.
        console.error('Something that a window told could not be dealt with:', error);
      }
    }
    if (start < chunk.length) received.push(chunk.subarray(start));
  });

  function close() {
    closed = true;
    for (const call of calls.values()) call.reject(new BrowserGone('The browser has ended.'));
    calls.clear();
  }
  fromBrowser.on('close', close);
  fromBrowser.on('error', close);
  toBrowser.on('error', close);

  function createSession(sessionId: string | undefined): DevToolsSession {
    const session: DevToolsSession = {
      id: sessionId,
      send(method, params?) {
        // Nothing would settle a call that is entered after close has emptied the table.
        if (closed) return Promise.reject(new BrowserGone('The browser has ended.'));
        const id = ++lastId;
        // Entered before the write, so that the answer can't find the table without it.
        const answer = new Promise<unknown>((resolve, reject) => calls.set(id, { sessionId, resolve, reject }));
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
        return answer as Promise<never>;
      },
      post: (...command) => void session.send(...command).catch(() => undefined),
      on(name, listener) {
        const own = listeners.get(sessionId) ?? new Map<string, ((params: unknown) => void)[]>();
        listeners.set(sessionId, own);
        // A new list instead of a push: a listener added while take goes through the old one first
        // hears the next event.
        own.set(name, [...(own.get(name) ?? []), listener as (params: unknown) => void]);
      },
    };
    return session;
  }

  return {
    ...createSession(undefined),
    session: createSession,
    forget(sessionId) {
      listeners.delete(sessionId);
      // A Map allows deleting during the loop. Without it, these calls could wait until the
      // browser ends.
      for (const [id, call] of calls) {
        if (call.sessionId !== sessionId) continue;
        calls.delete(id);
        call.reject(new Error('The page is gone.'));
      }
    },
  };
}
