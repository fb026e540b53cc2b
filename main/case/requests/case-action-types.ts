/*
 * Types the case handlers from the shared requests, leaving out the keys that account actions
 * answer.
 */
import type { caseRequests } from '../../../common/requests/case.ts';
import type { Actions } from '../../../common/requests/request.ts';
import type { CaseRequest } from '../owners/case-side.ts';
import type { AccountActions } from './account-actions.ts';

export type CaseActions = Actions<Omit<typeof caseRequests, keyof AccountActions>, [CaseRequest]>;
