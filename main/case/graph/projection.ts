import type { Matter } from '../../../common/case.ts';
import type { MatterStore } from '../record/matter-store.ts';
import type { TrustedContext } from '../../../common/case-graph/trusted-context.ts';

/** What a projection works with. `matter` is its own copy of the record, to be changed. */
export interface Projection {
  readonly store: MatterStore;
  readonly matter: Matter;
  readonly context: TrustedContext;
  /** The nodes whose file has got a new version. */
  readonly renewed: Set<string>;
}
