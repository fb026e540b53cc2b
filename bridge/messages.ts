import { desktopEvents, desktopRequests } from '../common/desktop-requests.ts';
import { caseEvents, caseRequests } from '../common/requests/case.ts';
import type { Change } from './differences.ts';
import type { HeldKind } from './held-values.ts';
import type { Packed } from './values.ts';

/** The names under which requests and events travel, derived from the one table that both sides share. */
export const desktopRequestMessages = namesOf(desktopRequests, (name) => `corvelane:${kebabCase(name)}`);
export const desktopEventMessages = namesOf(desktopEvents, (name) => `corvelane:${kebabCase(name.slice('on'.length))}`);
export const caseRequestMessages = namesOf(caseRequests, (name) => `legal:${name}`);
export const caseEventMessages = namesOf(caseEvents, (name) => `legal:${kebabCase(name.slice('on'.length))}`);

/** What a page sends. A request without an `id` wants no answer. */
export type PageMessage =
  /** A bridge script has begun to listen: whatever the page before it was sent or had asked for is void. */
  { hello: string } | ({ request: string; id?: number } & Packed) | { flushed: string; error?: string };

/** What the program sends, in one order. */
export type ProgramMessage =
  | { welcome: string }
  | ({ event: string } & Payload)
  | ({ answer: number } & Payload)
  | { answer: number; error: string }
  /** A piece of a large value, of which more will be said. */
  | HeldChange;

export type Payload =
  | Packed
  /** With `beside` the held value is the `state` of that record. */
  | (HeldChange & { beside?: Packed });

/** The held value after this change, without one as it is. */
export interface HeldChange {
  held: HeldKind;
  change?: Change;
}

function namesOf<Name extends string>(
  table: Readonly<Record<Name, unknown>>,
  nameOf: (name: Name) => string,
): Readonly<Record<Name, string>> {
  return Object.fromEntries((Object.keys(table) as Name[]).map((name) => [name, nameOf(name)])) as Record<Name, string>;
}

function kebabCase(name: string): string {
  return name.replace(/(?!^)[A-Z]/g, '-$&').toLowerCase();
}
