import type { Actor } from '../case.ts';
import { requireValue, text } from './errors.ts';

/** Who writes, when, and where fresh identifiers come from. The model has no clock and draws nothing of its own. */
export interface TrustedContext {
  readonly actor: Actor;
  readonly at: string;
  readonly id: () => string;
}

const actorKinds: readonly unknown[] = ['human', 'agent', 'system'] satisfies Actor['kind'][];

export function trustedContext({ actor, at }: TrustedContext): void {
  text(actor.id, '操作者', 500);
  requireValue(actorKinds.includes(actor.kind), '操作者类型无效。');
  requireValue(!Number.isNaN(Date.parse(at)), '操作时间无效。');
}
