/*
 * Answers the window's requests about a case graph by passing them to the owner's graph. Reads go
 * straight through, grants and revocations are also published, and changes and restores pass
 * through `changing`, which afterwards brings the waiting stage and the case's name into line.
 * `graphOf` guards the calls, so with the graph switched off they fail with one clear message,
 * while `graphAvailable` just answers false.
 */
import type { Matter } from '../../../common/case.ts';
import type { CaseGraphChangeRequest } from '../../../common/graph-records.ts';
import { renameWorkspace } from '../../threads/workspaces.ts';
import type { CaseGraphOperations } from '../record/case-graph.ts';
import { type CaseRequest, type CaseSide, humanActor, publishing } from '../owners/case-side.ts';
import type { CaseActions } from './case-action-types.ts';

/** The requests about an owner's case graph. */
export function graphActions(side: CaseSide): Pick<CaseActions, Extract<keyof CaseActions, `graph${string}`>> {
  // A function, so that each request is signed with the account in use at that moment.
  const actor = () => humanActor(side.account);
  const telling = <Result>(request: CaseRequest, id: string, work: Promise<Result>) =>
    publishing(side, request, id, work);
  /** `nameOf` tells which name the lawyer has given to the case by that, if any. */
  const changing = async <Result>(
    request: CaseRequest,
    id: string,
    work: Promise<Result>,
    nameOf: (matter: Matter) => string | undefined,
  ) => {
    // A refused change rejects here, and neither the stage nor the name is touched.
    const answer = await telling(request, id, work);
    const { policy, store } = request.owner;
    // The change is stored by now, whatever becomes of these.
    await policy.followStage(id, graphOf(request)).catch(console.error);
    // Read after the change, because a restore takes the name from the record as it stands then.
    const name = nameOf(await store.get(id));
    // Undefined means that the case was not renamed. A failed renaming is only logged, so the
    // caller still gets the answer to a change that is already stored.
    if (name !== undefined) await nameCase(side, request, id, name).catch(console.error);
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
    graphSaveLayout(request, id, layout, moved, made) {
      // The sessions known at the time of saving. One that begins later is missing from this set,
      // which is how an empty `conversation` finds the conversation started by the next message.
      const begun = sessionsOf(side);
      const isMeant = (sessionId: string) =>
        made?.conversation === '' ? !begun.has(sessionId) : sessionId === made?.conversation;
      // The graph gets functions instead of values: whether the window is still open, and for whom
      // the selection is meant, is worked out when it asks.
      return graphOf(request).saveLayout(id, layout, moved, {
        isOpen: () => !request.window.isDestroyed(),
        selectionFor: (sessionId) => (isMeant(sessionId) ? made?.at : undefined),
      });
    },
    graphGrants: (request, id) => graphOf(request).grants(id),
    graphGrant: (request, id, grant) => telling(request, id, graphOf(request).grant(id, grant, actor())),
    graphRevokeGrant: (request, id, grantId) => telling(request, id, graphOf(request).revoke(id, grantId, actor())),
    // A change carries the new name in the request itself. A restore doesn't, so it takes the
    // record's name, and only if the case's own node is among those restored.
    graphChange: (request, id, change) =>
      changing(request, id, graphOf(request).change(id, change, actor()), () => nameIn(change, id)),
    graphRestore: (request, id, restore) =>
      changing(request, id, graphOf(request).restore(id, restore, actor()), ({ name }) =>
        restore.nodeIds.includes(id) ? name : undefined,
      ),
    async graphGenerateFlow(request, id, instruction) {
      // Called only for its check: without a graph the request ends before any planning starts. As
      // the method is async, the error arrives as a rejection.
      graphOf(request);
      return request.owner.workflow.generateGraph(id, instruction, actor());
    },
  };
}

/**
 * The case's own node has the same id as the case, so only an `updateNode` on that node can name
 * it; a new title for a stage or task gives undefined. Trimming keeps stray spaces out of the
 * project's name.
 */
function nameIn({ changes }: CaseGraphChangeRequest, id: string): string | undefined {
  return changes
    .map((change) => (change.op === 'updateNode' && change.nodeId === id ? change.data.title : undefined))
    .at(-1)
    ?.trim();
}

/** A case bears the name of its project, and the lawyer has given it another one in the graph. */
async function nameCase(side: CaseSide, request: CaseRequest, id: string, name: string): Promise<void> {
  const { application } = side;
  const { store } = request.owner;
  const { projectPath } = await store.get(id);
  // A case may have no project among the open workspaces; then only its record is renamed.
  const project = application.state.workspaces.find(({ path }) => path === projectPath);
  if (project && project.name !== name) await renameWorkspace(application, project.id, name);
  // Read again after the project's renaming. If the record bears the name by now, nothing is
  // written and nothing published.
  if ((await store.get(id)).name === name) return;
  await publishing(
    side,
    request,
    id,
    store.mutate(id, (matter) => void (matter.name = name)),
  );
}

/**
 * Built anew on each call, so it is a snapshot that later sessions don't enter.
 */
function sessionsOf({ application }: CaseSide): ReadonlySet<string> {
  return new Set(application.state.workspaces.flatMap(({ sessions }) => sessions.map(({ id }) => id)));
}

function graphOf({ owner }: CaseRequest): CaseGraphOperations {
  if (!owner.graph) throw new Error('案件图暂未启用，现有案件和历史保持可用');
  return owner.graph;
}
