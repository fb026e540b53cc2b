/*
 * Runs random orders of edits, restores and saves on a sample graph and checks after each step
 * that the graph in hand answers queries just as a deep copy of it does. The steps read the shared
 * `state` and `matter`, and the loop takes over the state that a step returns, so a step that
 * throws leaves both as they were. Every choice comes from one generator made from the seed, so
 * the number in the test's name is enough to draw the same choices again.
 */
import { expect, test } from 'vitest';
import type { Matter } from '../../../../common/case.ts';
import type { CaseGraphChange, CaseGraphState } from '../../../../common/graph-records.ts';
import { randomNumbers } from '../../../../tests/support/case-work.ts';
import { applyChangeSet } from '../../../../common/case-graph/apply-change-set.ts';
import { GraphValidationError } from '../../../../common/case-graph/errors.ts';
import { graphAt } from '../../../../common/case-graph/graph-at.ts';
import { queryGraphSnapshot } from '../../../../common/case-graph/query-graph.ts';
import { restoreNodes } from '../../../../common/case-graph/restore-nodes.ts';
import { syncMatterGraph } from './sync-matter-graph.ts';
import { documentOf, fileOf, sampleMatter, seeded, versionOf } from '../testing/sample-matter.ts';
import { by, lawyer, node, relation } from '../../../../common/case-graph/testing/sample-graph.ts';
import { normalizeGraph } from '../../../../common/case-graph/validate-graph.ts';

/** `RUNS=200 npx vitest run --project node main/case/graph/from-record/any-changes` tries many more orders. */
const runs = Number(process.env['RUNS'] ?? 2);

test.each(Array.from({ length: runs }, (_, index) => index + 1))(
  'whatever happens to a graph, all that is remembered of it is true (order %i)',
  (seed) => {
    const random = randomNumbers(seed);
    // The index stays below the length as long as `random()` stays below 1. An empty list would
    // give `undefined` despite the `!`, so a list passed here needs at least one item.
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    let matter = sampleMatter();
    let state = seeded();
    // Numbers new identifiers and isn't turned back when a step is refused, so a number once tried
    // isn't used again.
    let made = 0;
    const anyNode = () => pick(state.nodes).id;

    const anyChange = (): CaseGraphChange => {
      const id = `n${(made += 1)}`;
      // The entries are functions, so just the picked one draws its random values. `task` stands
      // twice among the five kinds and so has two chances in five.
      return pick<() => CaseGraphChange>([
        () =>
          node(id, pick(['stage', 'task', 'task', 'fact', 'artifact']), random() < 0.7 ? { parentId: anyNode() } : {}),
        () => ({ op: 'updateNode', nodeId: anyNode(), data: { notes: id, ...(random() < 0.3 && { title: id }) } }),
        () => ({ op: pick(['archiveNode', 'confirmNode']), nodeId: anyNode() }),
        () => ({
          ...relation(pick(['contains', 'dependsOn', 'cites', 'supports', 'relatedTo']), anyNode(), anyNode()),
          id,
        }),
        () => ({ op: 'archiveRelation', relationId: pick(state.relations).id }),
        () => ({
          op: 'updateNode',
          nodeId: anyNode(),
          data: { completionCriteria: [{ kind: 'taskDone', nodeId: anyNode() }] },
        }),
      ])();
    };
    const anySave = (): Matter => {
      const document = documentOf(`v${(made += 1)}`, `文本${made}`);
      const [file, ...others] = matter.files!;
      const renewed = fileOf(file!.id, [...file!.versions, versionOf(document)]);
      const fact = {
        ...matter.facts[0]!,
        id: `f${made}`,
        text: `事实${made}`,
        sources: [pick(matter.documents).id + '-1'],
      };
      return pick<() => Matter>([
        () => ({ ...matter, facts: [...matter.facts, fact] }),
        () => ({
          ...matter,
          facts: matter.facts.map((one) => (random() < 0.3 ? { ...one, sources: fact.sources } : one)),
        }),
        () => ({ ...matter, documents: [...matter.documents, document], files: [renewed, ...others] }),
        () => ({
          ...matter,
          files: [...matter.files!, fileOf(`file${made}`, [versionOf(document)])],
          documents: [...matter.documents, document],
        }),
      ])();
    };
    // The number of edits in a set is 1 to 3: with `made` at 7 it is 1 + 7 % 3 = 2. All of them
    // are drawn from the state before the set, so none refers to a node that the same set adds.
    const steps: (() => CaseGraphState)[] = [
      () =>
        applyChangeSet(state, { ...request(), changes: Array.from({ length: 1 + (made % 3) }, anyChange) }, by(lawyer)),
      () =>
        restoreNodes(
          state,
          { ...request(), fromCommit: Math.floor(random() * state.currentCommit), nodeIds: [anyNode()] },
          by(lawyer),
        ),
      () => {
        const saved = anySave();
        const next = syncMatterGraph(state, saved, by(lawyer), matter);
        // Moves on after the sync has returned: a refused save must leave the record that the
        // graph last agreed with.
        matter = saved;
        return next;
      },
    ];
    // A function, so that each step expects the commit of the present state and not that of the
    // start.
    const request = () => ({ expectedCaseCommit: state.currentCommit, reason: '任意' });

    let changed = 0;
    for (let step = 0; step < 150; step++) {
      const before = state;
      try {
        state = pick(steps)();
        changed += Number(state !== before);
      } catch (error) {
        // A random step may well break a rule of the graph, but an error of another class fails
        // the test.
        expect(error).toBeInstanceOf(GraphValidationError);
      }
      // Nobody has seen the copy before, so nothing is remembered of it.
      const fresh = normalizeGraph(structuredClone(state));
      expect(graphAt(state)).toEqual(graphAt(fresh));
      // The `+ 1` lets the present commit be drawn too, while the restore above draws an earlier
      // one.
      const commit = Math.floor(random() * (state.currentCommit + 1));
      expect(graphAt(state, commit)).toEqual(graphAt(fresh, commit));
      const query = { filters: { search: String(step % 10) }, expandedEvidenceNodeIds: [anyNode()] };
      expect(queryGraphSnapshot(graphAt(state), query)).toEqual(queryGraphSnapshot(graphAt(fresh), query));
    }
    // Without enough real changes the comparisons would hold for a graph that hardly moves; at
    // least 51 of the 150 steps must give a new state.
    expect(changed).toBeGreaterThan(50);
  },
);
