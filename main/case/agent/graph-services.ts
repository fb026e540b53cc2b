import type { GraphActivationStatus } from '../../../common/case.ts';
import type { CaseGraph } from '../files/case-graph.ts';

/** How the case graphs of owners are switched on and opened. A version without them has none of this. */
export interface CaseGraphOpener {
  /** Carries out what was asked for before this start of the program. */
  prepareGraphActivation(root: string, ownerId: string, start: { startupAt: string }): Promise<unknown>;
  getGraphActivationState(root: string, ownerId: string): Promise<GraphActivationStatus>;
  requestGraphActivation(root: string, ownerId: string): Promise<GraphActivationStatus>;
  caseGraphEnabled(root: string): Promise<boolean>;
  /** `active` tells whether the owner is still the present one. */
  open(root: string, ownerId: string, active: () => boolean): CaseGraphOperations;
}

/** The graph of one owner's cases, as the case side opens and closes it. */
export interface CaseGraphOperations extends CaseGraph {
  recoverPublications(): Promise<void>;
  close(revoke?: boolean): Promise<void>;
}
