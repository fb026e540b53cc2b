/** How a request travels: most answer later, one answers before the page goes on, one answers nothing. */
export type Travels = 'reply' | 'sync' | 'oneWay';

/** A line of a table of requests: what a page gives, what it is answered, and how that travels. */
export interface PageRequest<Ask, Way extends Travels = Travels> {
  readonly travels: Way;
  /** Of more arguments than these the rest is not sent. */
  readonly most?: number;
  /** Never there: it only carries the type. */
  readonly ask?: Ask;
}

/** Declares a request by its arguments and its answer: `rename: reply<(id: string, title: string) => State>()`. */
export const reply = <Ask>(most?: number): PageRequest<Ask, 'reply'> =>
  most === undefined ? { travels: 'reply' } : { travels: 'reply', most };

/** The page stands still until the answer is there. */
export const sync = <Ask>(): PageRequest<Ask, 'sync'> => ({ travels: 'sync' });

export const oneWay = <Ask>(): PageRequest<Ask, 'oneWay'> => ({ travels: 'oneWay' });

/** The functions that a table declares, as they were written there. */
export type Requests<Table> = {
  [Name in keyof Table]: Table[Name] extends PageRequest<infer Ask> ? Ask : never;
};

/** The functions by which a page asks. */
export type Asking<Table> = {
  [Name in keyof Table]: Table[Name] extends PageRequest<infer Ask extends (...args: never[]) => unknown, infer Way>
    ? Way extends 'sync'
      ? Ask
      : (...args: Parameters<Ask>) => Promise<Awaited<ReturnType<Ask>>>
    : never;
};

/**
 * The functions that answer a table, one for each request. They take what `Before` names, then the page's arguments:
 * `const threadActions = { renameSession } satisfies Actions<typeof threadRequests, [DesktopAppStore]>`.
 */
export type Actions<Table, Before extends readonly unknown[]> = {
  [Name in keyof Table]: Table[Name] extends PageRequest<infer Ask extends (...args: never[]) => unknown>
    ? (...args: [...Before, ...Parameters<Ask>]) => ReturnType<Ask> | Promise<Awaited<ReturnType<Ask>>>
    : never;
};

/** A line of a table of events: what the program tells a page unasked. */
export interface PageEvent<Payload> {
  /** Never there: it only carries the type. */
  readonly payload?: (payload: Payload) => void;
}

export const event = <Payload>(): PageEvent<Payload> => ({});

export type Payloads<Table> = {
  [Name in keyof Table]: Table[Name] extends PageEvent<infer Payload> ? Payload : never;
};

export type Unsubscribe = () => void;

/** The functions by which a page listens. */
export type Subscribing<Table> = {
  [Name in keyof Table]: (listener: (payload: Payloads<Table>[Name]) => void) => Unsubscribe;
};
