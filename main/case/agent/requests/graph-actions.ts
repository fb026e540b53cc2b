/*
 * Answers an owner's graph requests: `graphAvailable` tells whether the owner has a graph, and the
 * others all reject with one message.
 */
import type { CaseActions } from './case-actions.ts';

/** The requests about an owner's case graph. */
export function graphActions(): Pick<CaseActions, Extract<keyof CaseActions, `graph${string}`>> {
  // Async, so callers get a rejected promise, and `never` fits whatever result a request promises.
  const refuse = async (): Promise<never> => {
    throw new Error('案件图暂未启用，现有案件和历史保持可用');
  };
  return {
    graphAvailable: ({ owner }) => owner.graph !== undefined,
    graphSnapshot: refuse,
    graphNode: refuse,
    graphTraceSources: refuse,
    graphHistory: refuse,
    graphDiff: refuse,
    graphGetLayout: refuse,
    graphSaveLayout: refuse,
    graphGrants: refuse,
    graphGrant: refuse,
    graphRevokeGrant: refuse,
    graphChange: refuse,
    graphRestore: refuse,
    graphGenerateFlow: refuse,
  };
}
