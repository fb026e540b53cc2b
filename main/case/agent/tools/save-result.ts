/*
 * Writes an agent's results into a case and turns them into files, then tells the agent where they
 * are. A call first settles which task and which existing papers it touches and passes the stage
 * checks; only then do the facts and results go on record, in one mutation. The sync that follows
 * gives the new records their file versions, and the outputs are read from the case it returns.
 * Linking to the task comes last, because it needs those outputs. A failure before the mutation
 * leaves no result on record, while a later one leaves the results recorded, so its message must
 * keep the agent from saving twice.
 */
import { fileLink } from '../../../../common/links.ts';
import type { ArtifactKind, ArtifactRecord, FileRef, Matter } from '../../../../common/case.ts';
import { caseFiles } from '../../files/case-files.ts';
import type { ScanNotice } from '../../files/scan-folder.ts';
import type { CaseTool, CaseToolCall } from './case-tool.ts';
import { linkedByLawyer, linkResults } from './link-result.ts';
import { artifactLabels, type ArtifactToRecord, type FactToRecord, recordResults } from './record-results.ts';
import { enterStagesOf, requireOneStage } from './stage-tool.ts';
import { jsonResult } from './tool-context.ts';

/**
 * `taskId` has three states: left out, the task selected in the graph is used; an empty string
 * means no task at all; anything else names the task.
 */
interface ResultsToSave {
  taskId?: string;
  facts: FactToRecord[];
  artifacts: ArtifactToRecord[];
}

/**
 * The kinds offered to the agent come from `artifactLabels`, the same table that `recordResults`
 * checks against, so a kind added there is both offered and accepted.
 */
const parameters = {
  type: 'object',
  properties: {
    taskId: {
      type: 'string',
      description:
        '办理图中要关联的任务。不填则关联律师在图中选中的任务（selectedNode）；成果与它无关时，填所属的任务，没有则填 ""。协作模式下，任务在其他阶段的，动笔前先进入那个阶段。',
    },
    facts: {
      type: 'array',
      description: '随成果一并记入案件的事实，每项只写一件事；没有则为空数组。已有的相同事实不会重复记入。',
      items: {
        type: 'object',
        properties: {
          text: { type: 'string' },
          kind: {
            type: 'string',
            enum: ['record', 'statement', 'inference'],
            description: 'record：材料记载；statement：当事人陈述；inference：你的推断。',
          },
          date: { type: 'string', description: '事实发生的日期，如 2024-03-01。' },
          sources: {
            type: 'array',
            items: { type: 'string' },
            description:
              '来源标识，不带方括号。record 和 statement 至少一个，且只能出自案件材料，不能出自法律资料、模板或本案写成的文书。',
          },
        },
        required: ['text', 'kind', 'sources'],
      },
    },
    artifacts: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          kind: {
            type: 'string',
            enum: Object.keys(artifactLabels),
            description:
              'A business category, not a file format. analysis: case analysis; timeline: chronology; evidence: evidence list; questions: follow-up questions; draft: legal document. Pleadings, applications and Markdown or Word documents are "draft"; md, markdown, document and docx are never kinds.',
          },
          body: {
            type: 'string',
            description: [
              '完整正文，用 Markdown 书写。title 自动印在最前面，正文不要重复；须放在别处的（如信函写在称呼之后、英文诉状写在法院和当事人之后），在那里用“# ”写出同样的 title。文件名须带稿次的，如 title 为“股权转让协议（第四稿）”，正文以“# 股权转让协议”开头，就只印后者。段落编号照写的印出。每一行印成单独的一行，表格印成有边框的表格；签名和日期后面用 ________________ 留出填写的位置。不用 HTML 标签和 LaTeX：表格不合并单元格，公式照常写成一行。',
              '各类成果都在每句事实陈述后写 [[来源标识]]。draft 和 evidence 给法院、对方或客户看，印出时自动去掉标识，也没有引用清单：不要为来源标识单设一列或单写一句。其他三类是工作底稿，标识印成编号，文末自动附引用材料清单，不要重复。',
            ].join('\n'),
          },
          title: {
            type: 'string',
            description: '文书的真实名称，用律师所用的语言，如“民事起诉状”；也是文件名。不填则用默认名称。',
          },
          parentId: { type: 'string', description: '修改已有成果时必填：它最新一版的 id，即保存时返回的 artifactId。' },
        },
        required: ['kind', 'body'],
      },
    },
  },
  required: ['facts', 'artifacts'],
};

/** `onSaved` is told the kind of each result once its file exists. */
export function saveResultTool(onSaved: (kind: ArtifactKind) => void): CaseTool<ResultsToSave> {
  return {
    name: 'save_result',
    label: '保存办案成果',
    description: [
      '把本次任务的文书和工作底稿保存为案件文件夹中的 Word 文件，供律师打开和修改。每份文书单独一项，写完后在一次调用中保存，不要重复保存。',
      '修改已有成果须给出 parentId，否则会另外生成一个文件；修改前先读完最新一版。律师已在 Word 中改过的，用 edit_case_file 逐处修改，不要重写。',
      '给法院或对方看的 draft 和 evidence，不写我方的顾虑、证据的缺口和底线，也不引用与客户的往来：这些写在回复或 analysis 中。客户对事实的说法可以作为其主张写进诉状。',
      '正文中的来源标识须照抄案件工具返回的；有一处不存在，整次调用都不会保存。',
      '成功后在回复中以 [名称](url) 展示 outputs 中的每个文件，不必重复全文。',
    ].join('\n'),
    parameters,
    run: (call) => saveResults(call, onSaved),
  };
}

async function saveResults(call: CaseToolCall<ResultsToSave>, onSaved: (kind: ArtifactKind) => void) {
  const { context, caseId, input } = call;
  // Looked at once, before anything changes. A cancellation that comes later doesn't stop the save
  // here.
  if (call.cancelled()) throw new Error('任务已取消');
  // The two operators differ on purpose. With a task selected, a missing `taskId` falls through
  // `??` to that task, but "" passes `??` and becomes undefined at `||`, so nothing is linked.
  const taskId = (input.taskId ?? (await selectedTask(call))) || undefined;
  const tasks = taskId === undefined ? [] : [taskId];
  // Also rejects an unknown `parentId` when there is a graph, before any stage is entered.
  const papers = await papersRenewed(call);
  // Before the record changes: a text that stands in it is written into the folder at the next look. The lawyer may also
  // have to release the stage first.
  await requireOneStage(call, [...tasks, ...papers], linkedByLawyer);
  // Must stay ahead of the mutation: when a stage still waits for the lawyer this throws, and the
  // agent can repeat the whole call later without leaving duplicates.
  await enterStagesOf(call, tasks);
  for (const paper of papers) await context.graph?.authorizeLegacyEdit(caseId, paper, true);

  // Filled from inside the callback, since `mutate` hands back what gets published and not the new
  // records. The callback assigns instead of appending.
  let created: ArtifactRecord[] = [];
  const saved = await context.store.mutate(caseId, (matter) => {
    created = recordResults(matter, input.facts, input.artifacts, context.snapshot.revision);
  });
  context.publish(saved);

  // Use this `matter` from here on: the versions made for the new records are looked up in it.
  const { matter, notice } = await caseFiles(context.store, context.publish).syncAnyway(caseId);
  const outputs = outputsOf(matter, created);
  // Two results with only one registered version end here. Both stay on record, but `onSaved` is
  // told of neither.
  if (outputs.length !== created.length) throw new Error(unwritten(created, notice));
  for (const { kind } of created) onSaved(kind);

  // A failed link is reported in the answer and not thrown, because the files exist by now and
  // only the link has to be tried again.
  const linkError = taskId === undefined ? undefined : await linkFailure(call, taskId, outputs);
  const linkFailed = linkError !== undefined;
  return jsonResult(
    {
      message: linkFailed
        ? '成果已保存，任务关联失败。请用 case_link_result 重试，不要重复生成文件。'
        : '已保存草稿，供律师复核。请在回复中展示 outputs 的文件链接。',
      saved: true,
      linked: taskId !== undefined && !linkFailed,
      taskId,
      linkError,
      executionCompleted: false,
      lawyerReviewed: false,
      outputs,
      conflict: conflictOf(matter, outputs),
      unwritten: waitingOf(created, notice),
    },
    { operation: taskId === undefined ? 'save_result' : 'result_link', failed: linkFailed },
  );
}

async function selectedTask({ context, caseId }: CaseToolCall): Promise<string | undefined> {
  const { graph, selectedGraphNode } = context;
  if (!graph || !selectedGraphNode) return undefined;
  const node = await graph.node(caseId, selectedGraphNode.nodeId);
  // The selection may be some other kind of node, which then counts as no task.
  return node.kind === 'task' ? node.id : undefined;
}

/** The nodes of the results that get a new version. */
async function papersRenewed({ context, caseId, input }: CaseToolCall<ResultsToSave>): Promise<string[]> {
  if (!context.graph) return [];
  const { artifacts } = await context.store.get(caseId);
  return input.artifacts.flatMap(({ parentId }) => {
    if (!parentId) return [];
    const parent = artifacts.find(({ id }) => id === parentId);
    if (!parent) throw new Error('父版本不属于当前案件');
    // A record without a `fileId` stands under its own id.
    return parent.fileId ?? parent.id;
  });
}

interface Output extends FileRef {
  /** The `parentId` of the next version. */
  artifactId: string;
  name: string;
  url: string;
}

function outputsOf({ files = [] }: Matter, created: readonly ArtifactRecord[]): Output[] {
  // `undefined` is in the type only because a version may have no `artifactId`. The set holds real
  // ids alone, so such versions are filtered out, and the `!` below holds.
  const ids: ReadonlySet<string | undefined> = new Set(created.map(({ id }) => id));
  // The order is that of the case's files, not of `created`, so don't pair the two by index.
  return files.flatMap(({ id: fileId, name, versions }) =>
    versions
      .filter(({ artifactId }) => ids.has(artifactId))
      .map(({ id: versionId, artifactId }) => ({
        name,
        artifactId: artifactId!,
        fileId,
        versionId,
        url: fileLink({ fileId, versionId }),
      })),
  );
}

/** The results are on record and their files follow by themselves, so the agent must not save them again. */
function unwritten(created: readonly ArtifactRecord[], notice: ScanNotice | undefined): string {
  const message = '成果记录已保存，但文件同步尚未完成；请检查后重试，不能报告执行完成。';
  const waiting = findWaiting(created, notice);
  // Without a known reason the general message has to do. With one, the agent is also told that
  // the file will follow and that it must not save again.
  if (!waiting) return message;
  return `${message}原因：${waiting.reason}排除后文件会自动写出，不要再次调用 save_result；请把原因告诉律师。`;
}

/** A version that is registered may still wait for its folder. */
function waitingOf(created: readonly ArtifactRecord[], notice: ScanNotice | undefined): string | undefined {
  const waiting = findWaiting(created, notice);
  return (
    waiting && `新版本已登记，但暂时无法写入案件文件夹，会自动重试，不要重复保存；请把原因告诉律师：${waiting.reason}`
  );
}

function findWaiting(created: readonly ArtifactRecord[], notice: ScanNotice | undefined) {
  // Gives the first match only: if several new results wait, the lawyer hears one reason.
  return notice?.waiting.find((record) => created.some(({ id }) => id === record.id));
}

/** Says so when somebody has changed a file since the version that the result was made from. */
function conflictOf({ files = [] }: Matter, outputs: readonly Output[]): string | undefined {
  // An `Output` doesn't carry the conflict mark, so the version is looked up again by its file and
  // version ids.
  const isBeside = ({ fileId, versionId }: Output) =>
    files.find(({ id }) => id === fileId)?.versions.find(({ id }) => id === versionId)?.conflict;
  const names = outputs.filter(isBeside).map(({ name }) => name);
  if (names.length === 0) return undefined;
  return `${names.join('、')}已另有修改，或正在其他程序中打开：文件夹中的内容保留，新版本作为候选另存，未覆盖。请告诉律师，由律师选择。`;
}

/**
 * Answers undefined on success and a text on failure. The caller tells the two apart by
 * `undefined` alone.
 */
async function linkFailure(
  call: CaseToolCall,
  taskId: string,
  outputs: readonly Output[],
): Promise<string | undefined> {
  try {
    await linkResults(call, taskId, outputs);
    return undefined;
  } catch (error) {
    // `||` and not `??`, so that an error with an empty message still gives the agent a reason to
    // read.
    return (error instanceof Error && error.message) || '任务关联失败';
  }
}
