/*
 * Builds two case graphs in memory: a small lease dispute in Chinese or English, and a large
 * generated one with Chinese titles. Both put their nodes and relations together with sampleNode
 * and sampleRelation and return them with a layout. Relations, positions and selections point at
 * nodes by plain id strings that nothing here checks, so a renamed id has to change in all those
 * places. The small graph also asks samplePassage for anchor ids and derives file and version ids
 * from them, while the large one has no passages.
 */
import { sampleNode, sampleRelation } from '../../common/case-graph/testing/sample-graph.ts';
import type { CaseGraphLayout, CaseGraphNode, CaseGraphRelation } from '../../common/graph-records.ts';
import { samplePassage } from './fake-cases.ts';

/** A case graph to begin with. */
export interface SampleGraph {
  /**
   * The same id may occur more than once, with different revisions: clause-3 stands here as 2 and
   * as 3.
   */
  nodes: readonly CaseGraphNode[];
  relations: readonly CaseGraphRelation[];
  /**
   * Positions are keyed by node id and may be missing: the small graph places neither its case
   * node nor its material node, the large one places nothing.
   */
  layout: CaseGraphLayout;
}

/** The lease dispute: two stages, what they have brought about, and the clauses that it rests on. */
export function sampleGraph(inChinese: boolean): SampleGraph {
  const say = (chinese: string, english: string) => (inChinese ? chinese : english);
  /** The version of a paper that holds this passage, and the passage itself. */
  const passage = (chinese: string, english: string) => {
    const anchorId = inChinese ? samplePassage('jiangbei', chinese) : samplePassage('harbour', english);
    // The version id is everything before the last hyphen, so the anchor id must contain one. With
    // none, lastIndexOf gives -1 and the slice would merely drop the last character.
    const versionId = anchorId.slice(0, anchorId.lastIndexOf('-'));
    // The first eight characters are read as a number, which strips leading zeros: 00000012
    // becomes file-12. Anything there that is not numeric would give file-NaN.
    return { anchorId, file: { fileId: `file-${Number(versionId.slice(0, 8))}`, versionId } };
  };
  const confirmed = { confirmed: true };
  // Used three times below: its file makes the material node, the whole of it makes the current
  // clause-3, and a copy with another title makes the earlier reading.
  const clause3 = { title: say('租赁合同 第 9.3 条', 'Lease, clause 7.2'), ...passage('9.3', '7.2') };
  // The number after the kind is the revision that pinned references repeat: clause-2 is made with
  // 3 and referred to as clause-2-r3. Change one and the other must follow. The id of the material
  // node is the derived file id, so it depends on the language.
  const nodes = [
    sampleNode('case', 'case', 0, { title: say('江北广场租赁纠纷', 'Harbour Row lease dispute') }, confirmed),
    sampleNode('evidence', 'stage', 21, { title: say('证据与事实', 'Evidence and facts') }, confirmed),
    sampleNode('defence', 'stage', 24, { title: say('答辩与反诉', 'Defence and counterclaim') }),
    sampleNode(
      'notice',
      'task',
      18,
      { title: say('核对解除通知的送达', 'Check service of the termination notice'), status: 'done' },
      confirmed,
    ),
    sampleNode(
      'days',
      'task',
      20,
      {
        title: say('计算逾期天数与违约金', 'Count the days in arrears and the penalty'),
        status: 'done',
        workCategory: 'analysis',
      },
      confirmed,
    ),
    sampleNode('draft', 'task', 24, {
      title: say('起草答辩状', 'Draft the reply to the landlord'),
      status: 'active',
      body: say(
        '围绕第 9.2 条的三十日期限展开，引用付款凭证。',
        'Build on the time to remedy of clause 7.2, and reserve all rights.',
      ),
      workCategory: 'drafting',
    }),
    sampleNode('counterclaim', 'task', 23, {
      title: say('评估断电损失，决定是否提起反诉', 'Assess the losses from the power cut and decide on a counterclaim'),
      status: 'blocked',
      workCategory: 'analysis',
      workTags: [say('反诉', 'counterclaim')],
    }),
    sampleNode(
      'paid',
      'fact',
      9,
      {
        title: say('二月租金于 3 月 12 日付清，逾期二十六日', 'February rent paid on 12 March, twenty-six days late'),
        origin: 'record',
        date: say('2025 年 3 月前后', 'around March 2025'),
      },
      confirmed,
    ),
    sampleNode('defence-1', 'artifact', 12, {
      title: say('答辩状（初稿）', 'Reply to landlord'),
      file: passage('请求驳回全部', 'We refer to your notice').file,
    }),
    sampleNode('breach', 'issue', 7, {
      title: say('断电五日是否构成根本违约', 'Whether five days without power are a repudiatory breach'),
    }),
    sampleNode(
      'clause-2',
      'source',
      3,
      { title: say('租赁合同 第 9.2 条', 'Lease, clause 7.1'), ...passage('9.2', '7.1') },
      confirmed,
    ),
    sampleNode(clause3.file.fileId, 'material', 0, { title: say('租赁合同', 'Lease'), file: clause3.file }, confirmed),
    // The draft rests on a reading of the clause that has been corrected since.
    sampleNode('clause-3', 'source', 2, { ...clause3, title: say('租赁合同 第 9 条', 'Lease, clause 7') }),
    sampleNode('clause-3', 'source', 3, clause3, confirmed),
  ];
  // The contains relations form a tree from case to stages to tasks; the others link tasks,
  // results and clauses. A fifth argument pins one revision of the target: defence-1 cites
  // clause-3-r2 while breach rests on clause-3-r3, which gives one outdated and one current
  // reference to the same clause. The columns lie 284 apart, from stages at x 24 to clauses at x
  // 876. The selected revision, defence-1-r12, must match the 12 given to that node.
  return {
    nodes,
    relations: [
      sampleRelation('contains', 'case', 'evidence', 1),
      sampleRelation('contains', 'case', 'defence', 1),
      sampleRelation('contains', 'evidence', 'notice', 2),
      sampleRelation('contains', 'evidence', 'days', 2),
      sampleRelation('contains', 'defence', 'draft', 2),
      sampleRelation('contains', 'defence', 'counterclaim', 2),
      sampleRelation('produces', 'days', 'paid', 9),
      sampleRelation('produces', 'draft', 'defence-1', 12),
      sampleRelation('relatedTo', 'counterclaim', 'breach', 7),
      sampleRelation('basedOn', 'paid', 'clause-2', 9, 'clause-2-r3'),
      sampleRelation('cites', 'defence-1', 'clause-2', 12, 'clause-2-r3'),
      sampleRelation('cites', 'defence-1', 'clause-3', 12, 'clause-3-r2'),
      sampleRelation('basedOn', 'breach', 'clause-3', 7, 'clause-3-r3'),
    ],
    layout: {
      positions: {
        evidence: { x: 24, y: 40 },
        defence: { x: 24, y: 250 },
        notice: { x: 308, y: 24 },
        days: { x: 308, y: 152 },
        draft: { x: 308, y: 280 },
        counterclaim: { x: 308, y: 408 },
        'defence-1': { x: 592, y: 280 },
        paid: { x: 592, y: 152 },
        breach: { x: 592, y: 408 },
        'clause-2': { x: 876, y: 216 },
        'clause-3': { x: 876, y: 344 },
      },
      collapsed: [],
      collapseInitialized: true,
      viewport: { x: 0, y: 0, zoom: 1 },
      expandedEvidenceNodeIds: ['defence-1'],
      selectedNodeId: 'defence-1',
      selectedNodeRevisionId: 'defence-1-r12',
      selectedReadonly: false,
    },
  };
}

/** Twenty stages with tasks, results and facts: 2,000 nodes and 4,000 relations. */
export function largeGraph(): SampleGraph {
  const nodes = [sampleNode('case', 'case', 0, { title: '长江设备买卖纠纷' })];
  const relations: CaseGraphRelation[] = [];
  // The const assertion keeps the literal types that a status needs. The remainder by 4 below
  // relies on there being four entries.
  const statuses = ['done', 'active', 'planned', 'blocked'] as const;
  for (let stage = 0; stage < 20; stage++) {
    const stageId = `stage-${stage}`;
    nodes.push(sampleNode(stageId, 'stage', 1, { title: `第 ${stage + 1} 阶段` }));
    relations.push(sampleRelation('contains', 'case', stageId, 1));
  }
  // The node count ends the loop, not the index. The case and the stages make 21 nodes and each
  // pass adds three, so 660 passes reach 2,001.
  for (let index = 0; nodes.length < 2000; index++) {
    // Tasks go round the stages in turn: task-0, task-20 and task-40 all belong to stage-0.
    const stage = `stage-${index % 20}`;
    const [task, result, fact] = [`task-${index}`, `result-${index}`, `fact-${index}`];
    nodes.push(
      sampleNode(task, 'task', 2, { title: `核对第 ${index + 1} 批设备的验收`, status: statuses[index % 4]! }),
    );
    nodes.push(sampleNode(result, 'artifact', 2, { title: `第 ${index + 1} 批设备验收意见` }));
    nodes.push(sampleNode(fact, 'fact', 2, { title: `第 ${index + 1} 批设备于三月交付`, origin: 'record' }));
    relations.push(sampleRelation('contains', stage, task, 2), sampleRelation('produces', task, result, 2));
    relations.push(sampleRelation('basedOn', result, fact, 2, `${fact}-r2`));
    // The clamp keeps the first targets in existence: facts 1 to 7 all point at fact-0, and fact-8
    // points at fact-1.
    relations.push(sampleRelation('relatedTo', fact, `fact-${Math.max(0, index - 7)}`, 2));
    // Twenty back is the previous task of the same stage: task-25 depends on task-5, both in
    // stage-5.
    if (index >= 20) relations.push(sampleRelation('dependsOn', task, `task-${index - 20}`, 2));
    // The fact comes from three passes earlier, so fact-0 supports task-3, pinned to task-3-r2.
    if (index >= 3) relations.push(sampleRelation('supports', `fact-${index - 3}`, task, 2, `${task}-r2`));
  }
  const layout = { positions: {}, collapsed: [], collapseInitialized: true, viewport: { x: 0, y: 0, zoom: 1 } };
  // The loop adds nodes in threes and overshoots by one, so the cut brings 2,001 down to 2,000.
  return { nodes: nodes.slice(0, 2000), relations: relations.slice(0, 4000), layout };
}
