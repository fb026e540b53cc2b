/*
 * Answers graph requests for a single case, so the case id that comes with them is ignored. Reads
 * go straight to the shared graph functions. Changes to nodes compute a new graph and pass it to
 * `put`, while grants and the layout are stored without calling `changed`.
 */
import type { Actor } from '../../common/case.ts';
import { applyChangeSet } from '../../common/case-graph/apply-change-set.ts';
import { commitToBuildOn } from '../../common/case-graph/commit-to-build-on.ts';
import { createGrant, revokeGrant } from '../../common/case-graph/grants.ts';
import { grantsInForce, readDiff, readHistory, readNode, readSnapshot } from '../../common/case-graph/read-graph.ts';
import { restoreNodes } from '../../common/case-graph/restore-nodes.ts';
import { atOnce } from '../../common/case-graph/steps.ts';
import { graphOf } from '../../common/case-graph/testing/sample-graph.ts';
import { traceSources } from '../../common/case-graph/trace-sources.ts';
import type { CaseGraphState } from '../../common/graph-records.ts';
import type { CaseRequests } from '../../common/requests/case.ts';
import type { SampleGraph } from './sample-graph.ts';

const lawyer: Actor = { kind: 'human', id: 'local' };

/** The graph of one case by the program's own rules, kept in memory. */
export function graphAnswers(sample: SampleGraph, changed: () => void) {
  let graph = graphOf(sample.nodes, sample.relations);
  let { layout } = sample;
  // Counts on across requests because it lives outside `context`; a counter inside would start at
  // `new-1` again and repeat ids.
  let drawn = 0;
  const context = () => ({ actor: lawyer, at: new Date().toISOString(), id: () => `new-${(drawn += 1)}` });
  // The new graph must be in place before `changed` runs, so that whoever reads in response sees
  // it. The caller gets a fresh snapshot.
  const put = (next: CaseGraphState) => {
    graph = next;
    changed();
    return atOnce(readSnapshot(graph));
  };

  return {
    graphSnapshot: (_id, ...asked) => atOnce(readSnapshot(graph, ...asked)),
    graphNode: (_id, ...asked) => readNode(graph, ...asked),
    graphTraceSources: (_id, ...asked) => traceSources(graph, ...asked),
    graphHistory: () => readHistory(graph),
    graphChange: (_id, request) => {
      // Works out the commit first and spreads it in last, so it takes the place of the one in the
      // request.
      const expectedCaseCommit = commitToBuildOn(graph, request, lawyer);
      return put(applyChangeSet(graph, { ...request, expectedCaseCommit }, context()));
    },
    graphDiff: (_id, from, to) => readDiff(graph, from, to),
    graphRestore: (_id, request) => put(restoreNodes(graph, request, context())),
    graphGetLayout: () => layout,
    graphSaveLayout: (_id, next) => {
      layout = next;
    },
    graphGrants: () => grantsInForce(graph),
    graphGrant: (_id, request) => {
      graph = createGrant(graph, request, context());
      // Takes the last grant as the one just made, which relies on `createGrant` appending to the
      // list.
      return graph.grants.at(-1)!;
    },
    graphRevokeGrant: (_id, grantId) => {
      graph = revokeGrant(graph, grantId, context());
    },
    graphGenerateFlow: (_id, instruction) => {
      // The stage gets its id here instead of drawing one, because the task in the same change set
      // has to name it as parent. The title is cut to the first 40 characters of the instruction.
      const id = `flow-${graph.currentCommit}`;
      const changes = [
        { op: 'createNode', id, kind: 'stage', data: { title: instruction.slice(0, 40) } },
        { op: 'createNode', kind: 'task', parentId: id, data: { title: '梳理材料' } },
      ] as const;
      const request = { expectedCaseCommit: graph.currentCommit, reason: '生成办理流程', changes };
      return put(applyChangeSet(graph, request, context()));
    },
  } satisfies Partial<CaseRequests>;
}
