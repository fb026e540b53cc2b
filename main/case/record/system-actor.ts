import type { Actor } from '../../../common/case.ts';
import type { MatterStore } from './matter-store.ts';

/** The program itself, on behalf of whoever acts now. */
export function systemActor({ actor }: MatterStore, id: string): Actor {
  return {
    kind: 'system',
    id,
    ...(actor?.accountId !== undefined && { accountId: actor.accountId }),
    ...(actor?.sessionId !== undefined && { sessionId: actor.sessionId }),
  };
}
