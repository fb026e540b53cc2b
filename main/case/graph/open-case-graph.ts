import type { CaseGraphOpener } from '../record/case-graph.ts';
import { CaseGraphService } from './case-graph-service.ts';
import {
  caseGraphEnabled,
  getGraphActivationState,
  prepareGraphActivation,
  requestGraphActivation,
} from './graph-activation.ts';

/** The case graph, as the owner of the cases opens it. */
export const caseGraph: CaseGraphOpener = {
  prepareGraphActivation,
  getGraphActivationState,
  requestGraphActivation,
  caseGraphEnabled,
  open: (...options) => new CaseGraphService(...options),
};
