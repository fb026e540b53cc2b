/*
 * Checks how cards of a case graph are placed and stored, which nodes a grant covers, and how
 * error messages are shortened for display. Most placement tests compare the order of cards along
 * an axis, so spacing may change without breaking them; exact coordinates matter only for rounding
 * and for cards added among stored ones. The Chinese words serve as node ids, so an expected list
 * can be read as the plan itself.
 */
import { expect, test } from 'vitest';
import { sampleNode, sampleRelation } from '../../common/case-graph/testing/sample-graph.ts';
import { withPositions } from '../../common/case-graph/with-positions.ts';
import { onThisMachine } from '../testing/busy-machine.ts';
import { grantCoversNode } from './agent-actions.ts';
import { firstPositions, placeAmong } from './first-positions.ts';
import { blankLayout, errorMessage, isConflict } from './vocabulary.ts';

test('places are kept in whole pixels, and beyond what can be saved those stored first are forgotten', () => {
  // As long as a real UUID, since the limit is on the size of the saved text: 7 gives
  // "00000007-0000-4000-8000-000000000000". The dashes also keep the keys in the order of
  // insertion, which plain whole numbers would lose.
  const id = (index: number) => `${String(index).padStart(8, '0')}-0000-4000-8000-000000000000`;
  // Each entry takes about 56 characters as JSON, so 9000 of them come to some 500,000 and can't
  // all stay below 450,000.
  const many = Object.fromEntries(Array.from({ length: 9000 }, (_, index) => [id(index), { x: index, y: 1 }]));
  // The very first card is moved again, which makes it the latest stored: it survives with -3.6
  // rounded to -4, while the second card, now the oldest, is dropped.
  const full = withPositions(withPositions(blankLayout(), many), { [id(0)]: { x: 0.4, y: -3.6 } });
  expect(JSON.stringify(full).length).toBeLessThan(450_000);
  expect(full.positions[id(0)]).toEqual({ x: 0, y: -4 });
  expect(full.positions[id(1)]).toBeUndefined();
  expect(full.positions[id(8999)]).toEqual({ x: 8999, y: 1 });
});

test('two hundred cards with a thousand relations in circles are placed at once, none on another', async () => {
  const nodes = Array.from({ length: 200 }, (_, index) => ({ id: `n${index}` }));
  // Index 0 links n0 to n3, index 1 links n7 to n34. As 7 and 31 share no factor with 200, every
  // card has links going out and coming in, so following them always leads round in a circle. The
  // pattern repeats after 200 indexes.
  const relations = Array.from({ length: 1000 }, (_, index) => ({
    id: `r${index}`,
    kind: index % 5 === 0 ? 'dependsOn' : 'basedOn',
    from: `n${(index * 7) % 200}`,
    to: `n${(index * 31 + 3) % 200}`,
  }));
  // The clock is read again before `onThisMachine` is awaited, so the time spent there isn't
  // counted.
  const start = performance.now();
  const places = Object.values(firstPositions(nodes, relations));
  // It was 5 to 14 seconds with all relations.
  expect(performance.now() - start).toBeLessThan(await onThisMachine(750));
  // Two cards overlap only if they are too close in both directions: 136 straight below is free,
  // 100 is not.
  const covers = (one: { x: number; y: number }, other: typeof one) =>
    Math.abs(one.x - other.x) < 210 && Math.abs(one.y - other.y) < 104;
  // Compares each pair once and collects the cards that overlap a later one, so a failure shows
  // where they lie.
  expect(places.filter((one, index) => places.slice(index + 1).some((other) => covers(one, other)))).toEqual([]);
});

test('a flow is read from its first step: each stage before what waits for it, its tasks from the top down', () => {
  const stages = { 查明: ['到货', '付款'], 取证: ['报告'], 发函: ['函'], 起诉: ['诉状', '目录'] };
  // The key waits for the values: 起诉 can start only after 发函 and 取证. As a relation, `dependsOn`
  // thus runs from the later step to the earlier one.
  const waits = { 取证: ['查明'], 发函: ['查明'], 起诉: ['发函', '取证'] };
  const link = (kind: string) => (from: string, to: string) => ({ id: `${from}${to}`, kind, from, to });
  const pairs = (links: object, kind: string) =>
    Object.entries(links).flatMap(([from, to]: [string, string[]]) => to.map((each) => link(kind)(from, each)));
  const nodes = Object.entries(stages).flatMap((entry) => entry.flat().map((id) => ({ id })));
  const contained = pairs(stages, 'contains');
  // Groups the ids into lines that share a coordinate along the flow, each line sorted across it.
  // For `LR` a line is a column, for `TB` a row.
  const rows = (direction: 'LR' | 'TB', relations = contained) => {
    const [along, across] = direction === 'LR' ? (['x', 'y'] as const) : (['y', 'x'] as const);
    const places = Object.entries(firstPositions(nodes, relations, direction)).toSorted(
      ([, one], [, other]) => one[along] - other[along] || one[across] - other[across],
    );
    const lines = [...new Set(places.map(([, place]) => place[along]))];
    return lines.map((line) => places.filter(([, place]) => place[along] === line).map(([id]) => id));
  };
  // The tasks of 查明 share the second column with the stages that wait for it. 起诉 waits for two
  // stages of that column and so moves to the third.
  expect(rows('LR', [...contained, ...pairs(waits, 'dependsOn')])).toEqual([
    ['查明'],
    ['到货', '付款', '取证', '发函'],
    ['报告', '起诉', '函'],
    ['诉状', '目录'],
  ]);
  // With no waiting between them, all stages stand in one row and all tasks in the next, both in
  // the order of the plan.
  expect(rows('TB')).toEqual([Object.keys(stages), Object.values(stages).flat()]);
});

// Runs twice: with the plan alone, and with 旧函 beside it, a node that no relation names.
test.each([[[]], [['旧函']]])('a plan is read from the top, also beside results that belong to none: %j', (others) => {
  const nodes = [...others, '准备', '核对', '起草', '开庭', '代理词'].map((id) => ({ id }));
  const contained = { 核对: '准备', 起草: '准备', 代理词: '开庭' };
  const relations = Object.entries(contained).map(([to, from]) => ({ id: to, kind: 'contains', from, to }));
  const places = firstPositions(nodes, relations);
  // The ids are passed in another order than expected. The sort is stable, so cards at equal
  // height would keep the wrong order and fail the test.
  const column = (...ids: string[]) => ids.toSorted((one, other) => places[one]!.y - places[other]!.y);
  expect(column('起草', '核对', '代理词')).toEqual(['核对', '起草', '代理词']);
  expect(column('开庭', '准备')).toEqual(['准备', '开庭']);
});

test('stages that wait for none stand in the order of the plan, whatever number of tasks they have', () => {
  const stages = ['取保', '排除', '鉴定', '意见', '退赃'];
  const tasks = stages.flatMap((stage) => ['核实', '调取', '起草'].map((task) => ({ id: stage + task, from: stage })));
  const relations = tasks.map(({ id, from }) => ({ id, kind: 'contains', from, to: id }));
  const places = firstPositions([...stages.map((id) => ({ id })), ...tasks], relations);
  const fromTop = (ids: readonly string[]) => ids.toSorted((one, other) => places[one]!.y - places[other]!.y);
  expect(fromTop(stages)).toEqual(stages);
  // The tasks must follow their stages too: the three of 取保 come first, those of 退赃 last.
  expect(fromTop(tasks.map(({ id }) => id))).toEqual(tasks.map(({ id }) => id));
});

test('steps that wait for each other across stages turn no plan over', () => {
  const stages = { 起诉: ['催签', '保密', '立案'], 文书: ['顾问', '诉状', '清单', '证言'], 送达: ['送达书'] };
  // Stages and single tasks both wait here. 诉状 and 证言 in 文书 need 保密 from 起诉, so 起诉 has to stay
  // above, as the plan lists it.
  const waits = { 送达: ['起诉', '文书'], 诉状: ['顾问', '保密'], 证言: ['保密'] };
  const relations = [
    ...Object.entries(stages).flatMap(([from, tasks]) => tasks.map((to) => ({ kind: 'contains', from, to }))),
    ...Object.entries(waits).flatMap(([from, others]) => others.map((to) => ({ kind: 'dependsOn', from, to }))),
  ].map((relation, index) => ({ ...relation, id: `${index}` }));
  const nodes = Object.entries(stages).flatMap((entry) => entry.flat().map((id) => ({ id })));
  const places = firstPositions(nodes, relations);
  expect(places['起诉']!.y).toBeLessThan(places['文书']!.y);
});

test('a new card takes no place that another has; those that were placed stay', () => {
  const stored = { a: { x: 0, y: 0 }, b: { x: 0, y: 136 } };
  // The stored places of `a` and `b` win over the computed ones. `c` wants y 20, which lies on
  // `a`; 156 would lie on `b`, so it gets 292. `d` wants the same spot and, with `c` now there,
  // ends at 428.
  const computed = { a: { x: 300, y: 0 }, b: { x: 300, y: 136 }, c: { x: 10, y: 20 }, d: { x: 10, y: 20 } };
  expect(placeAmong(stored, computed)).toEqual({ ...stored, c: { x: 10, y: 292 }, d: { x: 10, y: 428 } });
});

test('a granted branch covers what it contains, as long as it contains it', () => {
  const nodes = ['stage', 'task', 'inner', 'other'].map((id) => sampleNode(id, 'task', 1, { title: id }));
  const relations = [sampleRelation('contains', 'stage', 'task', 1), sampleRelation('contains', 'task', 'inner', 1)];
  // The same links marked as archived, while the nodes stay as they are.
  const archived = relations.map((relation) => ({ ...relation, revision: { ...relation.revision, archived: true } }));
  const snapshot = {
    caseId: 'case',
    commit: 1,
    baselineAt: '',
    readonly: false,
    nodes,
    relations,
    progress: {},
    milestones: {},
    historicalMilestones: {},
  };
  const grant = { id: 'g', caseId: 'case', nodeIds: ['stage'], createdAt: '', createdBy: '' };
  // Lists the covered ids in node order. The grant names only `stage`: `branch` reaches `inner`
  // through `task`, archived links lead nowhere, and `case` takes in `other` as well, which
  // nothing contains.
  const covered = (scope: 'nodes' | 'branch' | 'case', inside = snapshot) =>
    nodes.flatMap(({ id }) => (grantCoversNode({ ...grant, scope }, id, inside) ? [id] : []));
  expect(covered('nodes')).toEqual(['stage']);
  expect(covered('branch')).toEqual(['stage', 'task', 'inner']);
  expect(covered('branch', { ...snapshot, relations: archived })).toEqual(['stage']);
  expect(covered('case')).toHaveLength(4);
});

// The first row loses both the text about the remote method and the error's class name, and counts
// as a conflict. The second loses just one "Error: ". In the third the class name stands inside
// the sentence, so the text stays whole.
test.each([
  ["Error invoking remote method 'legal:graph-change': GraphConflictError: 案件已更新。", '案件已更新。', true],
  ['Error: Error: 读取失败', 'Error: 读取失败', false],
  ['原因：GraphPermissionError 无权', '原因：GraphPermissionError 无权', false],
])('what is shown of "%s"', (message, shown, conflict) => {
  expect(errorMessage(new Error(message))).toBe(shown);
  expect(errorMessage(message)).toBe(shown);
  expect(isConflict(new Error(message))).toBe(conflict);
});
