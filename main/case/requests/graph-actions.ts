import type { CaseGraphOperations } from '../record/case-graph.ts';
import { type CaseRequest, type CaseSide, humanActor, publishing } from '../owners/case-side.ts';
import type { CaseActions } from './case-action-types.ts';

/** The requests about an owner's case graph. */
export function graphActions(side: CaseSide): Pick<CaseActions, Extract<keyof CaseActions, `graph${string}`>> {
  const actor = () => humanActor(side.account);
  const telling = <Result>(request: CaseRequest, id: string, work: Promise<Result>) =>
    publishing(side, request, id, work);
  const changing = async <Result>(request: CaseRequest, id: string, work: Promise<Result>) => {
    const answer = await telling(request, id, work);
    // The change is stored by now, whatever becomes of this.
    await request.owner.policy.followStage(id, graphOf(request)).catch(console.error);
    return answer;
  };

  return {
    graphAvailable: ({ owner }) => owner.graph !== undefined,
    graphSnapshot: (request, ...args) => graphOf(request).snapshot(...args),
    graphNode: (request, ...args) => graphOf(request).node(...args),
    graphTraceSources: (request, ...args) => graphOf(request).traceSources(...args),
    graphHistory: (request, id) => graphOf(request).history(id),
    graphDiff: (request, ...args) => graphOf(request).diff(...args),
    graphGetLayout: (request, id) => graphOf(request).layout(id),
    graphSaveLayout: (request, id, layout, moved) =>
      graphOf(request).saveLayout(id, layout, moved, () => !request.window.isDestroyed()),
    graphGrants: (request, id) => graphOf(request).grants(id),
    graphGrant: (request, id, grant) => telling(request, id, graphOf(request).grant(id, grant, actor())),
    graphRevokeGrant: (request, id, grantId) => telling(request, id, graphOf(request).revoke(id, grantId, actor())),
    graphChange: (request, id, change) => changing(request, id, graphOf(request).change(id, change, actor())),
    graphRestore: (request, id, restore) => changing(request, id, graphOf(request).restore(id, restore, actor())),
    async graphGenerateFlow(request, id, instruction) {
      graphOf(request);
      return request.owner.workflow.generateGraph(id, instruction, actor());
    },
  };
}

function graphOf({ owner }: CaseRequest): CaseGraphOperations {
  if (!owner.graph) throw new Error('案件图暂未启用，现有案件和历史保持可用');
  return owner.graph;
}
