/*
 * Builds the two frozen objects through which a page reaches the program. Tables of names decide
 * the members: eachName walks a table and makes one function for each name, which looks up its
 * message and hands the call to the connection. Requests go out through ask, askAndWait or tell,
 * and subscriptions through listen. A few members that need more than passing on are written by
 * hand.
 */
import { type CorvelaneApp, desktopEvents, desktopRequests } from '../common/desktop-requests.ts';
import { caseEvents, caseRequests, type LegalApp } from '../common/requests/case.ts';
import type { Connection, Port } from './connection.ts';
import { caseEventMessages, caseRequestMessages, desktopEventMessages, desktopRequestMessages } from './messages.ts';
import { type FlatSessionTree, rebuildSessionTree } from './session-tree.ts';

/** The object through which a page asks for everything but cases: one member for each line of the shared table. */
export function createCorvelaneApp(connection: Connection, port: Port): CorvelaneApp {
  const requests = eachName(desktopRequests, (name) => {
    const message = desktopRequestMessages[name];
    switch (desktopRequests[name].travels) {
      case 'reply':
        return (...args: unknown[]) => connection.ask(message, args);
      case 'sync':
        return (...args: unknown[]) => connection.askAndWait(message, args);
      case 'oneWay':
        // Because of the async, a tell that throws reaches the page as a rejected promise, not as
        // an exception at the call.
        return async (...args: unknown[]) => connection.tell(message, args);
    }
  });
  const subscriptions = eachName(
    desktopEvents,
    (name) => (listener: (payload: unknown) => void) => connection.listen(desktopEventMessages[name], listener),
  );
  return Object.freeze({
    ...requests,
    ...subscriptions,
    // Stands after the spreads, so it wins over a generic member of the same name. The answer
    // comes as a flat list and is made a tree again here.
    getSessionTree: async (...args: unknown[]) =>
      rebuildSessionTree((await connection.ask(desktopRequestMessages.getSessionTree, args)) as FlatSessionTree),
    onComposerDraftFlushRequested: (flush: () => void | Promise<void>) =>
      connection.listen(desktopEventMessages.onComposerDraftFlushRequested, (requestId) =>
        acknowledgeWhenFlushed(connection, requestId as string, flush),
      ),
    managedModels: port.constants['managedModels'] === true,
    platform: String(port.constants['platform']),
    versions: Object.freeze({ ...(port.constants['versions'] as Record<string, string>) }),
    getPathForFile: (file: Blob) => port.getPathForFile(file),
  }) as unknown as CorvelaneApp;
}

/** The object through which a page asks about cases. */
export function createLegalApp(connection: Connection): LegalApp {
  // Arguments beyond `most` are cut off: with most 1, a call with ('a', 'b') sends ['a'].
  const requests = eachName(
    caseRequests,
    (name) =>
      (...args: unknown[]) =>
        connection.ask(caseRequestMessages[name], args.slice(0, caseRequests[name].most)),
  );
  const subscriptions = eachName(
    caseEvents,
    (name) => (listener: (payload: unknown) => void) => connection.listen(caseEventMessages[name], listener),
  );
  return Object.freeze({ ...requests, ...subscriptions }) as unknown as LegalApp;
}

/** A listener that throws at once is reported like one that fails later, so it runs after the delivery has ended. */
function acknowledgeWhenFlushed(connection: Connection, requestId: string, flush: () => void | Promise<void>): void {
  // Both handlers sit in one then, so a failing acknowledgement isn't answered by a second one but
  // goes to the catch.
  Promise.resolve()
    .then(flush)
    .then(
      () => connection.acknowledgeFlush(requestId),
      (error: unknown) => connection.acknowledgeFlush(requestId, messageOf(error)),
    )
    .catch((error: unknown) => console.error('corvelane: the draft flush was not acknowledged', error));
}

function messageOf(error: unknown): string {
  // Anything can be thrown: the string 'full' gives 'full', and { message: 5 } falls back to
  // String(error).
  const message = typeof error === 'object' && error !== null && 'message' in error ? error.message : undefined;
  return typeof message === 'string' ? message : String(error);
}

function eachName<Name extends string>(table: Readonly<Record<Name, unknown>>, member: (name: Name) => unknown) {
  return Object.fromEntries((Object.keys(table) as Name[]).map((name) => [name, member(name)]));
}
