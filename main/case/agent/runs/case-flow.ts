import { randomUUID } from 'node:crypto';
import type { CaseGraphChange } from '../../../../common/graph-records.ts';
import { requireText } from '../../record/required.ts';

/** The plan of a case as a model hands it over: stages with tasks, and which stage waits for which. */
export interface CaseFlow {
  stages: readonly {
    title: string;
    notes?: string;
    /** The places of the stages that this one waits for, counted from 0; later ones too. */
    after?: readonly number[];
    tasks: readonly { title: string; notes?: string }[];
  }[];
}

const text = { type: 'string' };

export const caseFlowSchema = {
  type: 'object',
  required: ['stages'],
  properties: {
    stages: {
      type: 'array',
      minItems: 1,
      maxItems: 20,
      items: {
        type: 'object',
        required: ['title', 'tasks'],
        properties: {
          title: text,
          notes: text,
          after: {
            type: 'array',
            items: { type: 'integer', minimum: 0 },
            description: '本阶段须等待的阶段在 stages 中的位置，从 0 开始。',
          },
          tasks: {
            type: 'array',
            minItems: 1,
            maxItems: 30,
            items: { type: 'object', required: ['title'], properties: { title: text, notes: text } },
          },
        },
      },
    },
  },
};

const mostTasks = 150;
const longestNotes = 10_000;

/** New drafts only: nothing that is in the graph is touched, and nothing counts as done. */
export function changesOfFlow(caseId: string, { stages }: CaseFlow): CaseGraphChange[] {
  const taskCount = stages.reduce((sum, { tasks }) => sum + tasks.length, 0);
  if (taskCount > mostTasks) throw new Error('本轮流程事项过多，请分阶段规划');
  const stageIds = stages.map(() => randomUUID());
  const nodes = stages.flatMap(({ title, notes, tasks }, index): CaseGraphChange[] => {
    const stageId = stageIds[index]!;
    return [
      {
        op: 'createNode',
        id: stageId,
        kind: 'stage',
        parentId: caseId,
        // No conditions of its own: it is complete with the tasks that it has by then, whatever the lawyer adds or drops.
        data: { title: requireText(title, '阶段', 160), ...notesOf(notes) },
      },
      ...tasks.map((task): CaseGraphChange => ({
        op: 'createNode',
        kind: 'task',
        parentId: stageId,
        data: { title: requireText(task.title, '任务', 160), ...notesOf(task.notes), status: 'planned' },
      })),
    ];
  });
  // Last, because a stage may wait for one that comes later in the list.
  const order = stages.flatMap(({ after = [] }, index) =>
    after.map((place): CaseGraphChange => {
      const to = stageIds[place];
      if (to === undefined || place === index) throw new Error('阶段依赖无效');
      return { op: 'createRelation', kind: 'dependsOn', from: stageIds[index]!, to };
    }),
  );
  return [...nodes, ...order];
}

function notesOf(notes: string | undefined): { notes?: string } {
  return notes ? { notes: notes.slice(0, longestNotes) } : {};
}
