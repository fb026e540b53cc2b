/*
 * Carries messages between the page and the program, and finds the paths of files. What arrives
 * through `deliver` goes straight to the page's listener or queues behind bodies still being
 * fetched; until `onMessage` sets a listener, it is kept in `early`. A file waits in `files` under
 * its number until `setPath` brings the answer.
 */
import type { ShellPort } from '../types.ts';
import { post, report, settings } from './connection.ts';

type Listener = Parameters<ShellPort['onMessage']>[0];

let listener: Listener | undefined;
let early: Parameters<Listener>[] = [];
let last = Promise.resolve();
let waiting = 0;

function hand(...message: Parameters<Listener>) {
  if (listener) listener(...message);
  else early.push(message);
}

async function load(address: string): Promise<Uint8Array> {
  const parts = await Promise.all(
    address.split(' ').map(async (part) => {
      const response = await fetch(part);
      if (!response.ok) throw new Error(`A part of a message is missing: ${part}`);
      return response.arrayBuffer();
    }),
  );
  // A body may come in several parts, which are joined in the order of their addresses.
  return new Uint8Array(parts.length === 1 && parts[0] ? parts[0] : await new Blob(parts).arrayBuffer());
}

export function deliver(text: string, large: readonly string[]) {
  // The short way is open only while nothing waits: a small message sent after a large one would
  // otherwise overtake it.
  if (waiting === 0 && large.length === 0) return hand(text, []);
  // Bodies are fetched at once, but handed on in the order of their messages.
  const bodies = Promise.all(large.map(load));
  waiting++;
  // A message that fails is reported and dropped, so the chain goes on to the next one.
  last = last
    .then(async () => {
      const loaded = await bodies;
      // An empty text with a body means that the text itself was too large: the first body is the
      // text, the others are the message's bodies.
      if (text || !loaded[0]) hand(text, loaded);
      else hand(new TextDecoder().decode(loaded[0]), loaded.slice(1));
    })
    .catch((error: unknown) => reportError(error))
    .finally(() => waiting--);
}

// ---- Paths of files -------------------------------------------------------------------------

let nextFile = 0;
const files = new Map<number, { file: Blob; resolve(path: string): void }>();

export const file = (id: number) => files.get(id)?.file;

export function setPath(id: number, path: string) {
  files.get(id)?.resolve(path);
  files.delete(id);
}

export const port: ShellPort = {
  send: (message) => post(`m${message}`),
  sendSync(message) {
    const request = new XMLHttpRequest();
    // `false` makes the request synchronous: the page stands still until the answer is there.
    request.open('POST', settings.syncPath, false);
    request.send(message);
    if (request.status !== 200) throw new Error(request.responseText || 'The program did not answer.');
    return request.responseText;
  },
  onMessage(given) {
    listener = given;
    const kept = early;
    early = [];
    for (const message of kept) given(...message);
  },
  getPathForFile(given) {
    const id = nextFile++;
    return new Promise((resolve) => {
      files.set(id, { file: given, resolve });
      report({ kind: 'path', id });
    });
  },
  constants: settings.constants,
};
