/*
 * Lets an agent move and rename files, replace quoted words in a document and note open points for
 * the lawyer. Each tool joins a schema and instructions for the model to a `run` that works
 * through `caseFiles` on the store of the current call. Citations in new text are brought into the
 * case's form before anything is saved. An edit that met a conflict or a move done in part is
 * returned as a result, not thrown, because the model has to decide from it how to go on.
 */
import type { Matter, WorkpaperInput, WorkpaperRecord } from '../../../../common/case.ts';
import { findPassage, passageMeantBy } from '../../../../common/find-passage.ts';
import { cite, fileLink } from '../../../../common/links.ts';
import { caseFiles } from '../../files/case-files.ts';
import type { FileChange } from '../../files/edit-file.ts';
import type { OrganizeOperation } from '../../files/history/organize-files.ts';
import { replaceCitations } from '../written-citations.ts';
import { itemForCase, paperForCase } from '../written-text.ts';
import type { CaseTool } from './case-tool.ts';
import { commandId } from './command-id.ts';
import { jsonResult, textResult } from './tool-context.ts';

/** The tools that change files of a case or note something beside them. */

export const organizeFilesTool: CaseTool<{ title: string; operations: OrganizeOperation[] }> = {
  name: 'organize_case_files',
  label: '整理项目文件',
  description: [
    '移动或重命名案件文件夹中的文件。只有用户明确要求整理、移动或重命名时才用，给你自己生成的工作稿取名除外；阅读、讨论或开始办案时不得自行整理。',
    '先用 read_case_file 取得真实的文件标识，再把全部目标路径（相对案件文件夹，含文件名和扩展名）放在一次调用中。',
    '文件由宿主实际移动，保留版本和整理记录，从不删除文件。通过它做的移动，律师可以在文件历史中按整理任务撤销；用命令移动的不保证能撤销。',
    'changes 逐项说明是否完成；status 为 running 只表示本轮结束前还可以接着整理。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      title: { type: 'string', minLength: 1, maxLength: 300, description: '律师在历史中看到的整理说明。' },
      operations: {
        type: 'array',
        minItems: 1,
        maxItems: 500,
        items: {
          type: 'object',
          properties: {
            fileId: { type: 'string' },
            toPath: { type: 'string', description: '如“证据/01 租赁合同.pdf”。' },
          },
          required: ['fileId', 'toPath'],
        },
      },
    },
    required: ['title', 'operations'],
  },
  async run({ id, context, caseId, input, policy, cancelled }) {
    const { organization, store, publish } = context;
    const sessionId = context.actor?.sessionId;
    // The command id is made of session, run and call, so the same call repeated carries the same
    // id. Without a session, `workflow` stands in its place.
    const task = await caseFiles(store, publish).organize(caseId, input.operations, {
      commandId: commandId(sessionId ?? 'workflow', organization?.runId ?? '', id),
      title: input.title,
      ...(organization?.taskId !== undefined && { taskId: organization.taskId }),
      ...(organization && { runId: organization.runId }),
      ...(sessionId !== undefined && { sessionId }),
      cancelled,
      // The gate asked the policy once before the call began; this lets `organize` ask again in
      // the course of up to 500 moves.
      assertAllowed: () => policy.assertTool(caseId, 'organize_case_files'),
    });
    await organization?.onTask(task.id);
    publish(await store.get(caseId));
    // One change that isn't completed marks the whole result as failed, even if the others were
    // moved. The list of changes tells the model which is which.
    const isDone = task.changes.every(({ status }) => status === 'completed');
    return jsonResult(
      {
        taskId: task.id,
        status: task.status,
        changes: task.changes.map(({ fileId, fromPath, toPath, status, error }) => ({
          fileId,
          fromPath,
          toPath,
          status,
          error,
        })),
        message: isDone
          ? '文件已整理，历史中可撤销本次名称和位置变化。'
          : '整理未全部完成，请查看逐项结果；保留的文件没有被覆盖。',
      },
      { failed: !isDone },
    );
  },
};

/** What the agent does when both changes are kept, but no document holds both. */
const whenChanged =
  '他人的修改已是当前版本。请读取 currentVersionId：所改之处仍是原文的，就在那一版上再改一次，使两处修改都在文件中；已被改写的，不要再改，告诉律师由其选择。';
/**
 * For a conflict after which the current version is still the one that the agent edited: there are
 * no new words to read, so trying again would not help.
 */
const whenOpen = '请告诉律师：修改已另存，在其他程序中保存并关闭文件后，再让你写入。不要重复修改。';

/**
 * Only the two ids are required by the schema, so a call may arrive without any change;
 * `changesOf` refuses it.
 */
interface Edit {
  fileId: string;
  versionId: string;
  quote?: string;
  replacement?: string;
  changes?: FileChange[];
}

export const editFileTool: CaseTool<Edit> = {
  name: 'edit_case_file',
  label: '修改案件文书',
  description: [
    '把一个文件版本中的几处文字换成新的，Word 文件的其余内容和格式保持不变。整篇重写用 save_result。',
    '要改的地方全部放在一次调用的 changes 中，只生成一个新版本；只改一处时也可直接给 quote 和 replacement。再次修改用上一次返回的 versionId。',
    'quote 逐字抄自 read_case_file 读到的该版本，只在一个段落或表格的一行之内，并且恰好出现一次；一行中的几格照样以 | 隔开，replacement 写同样多的格；同样的金额、日期出现多次时，用 passage 写明所在一段（表格为所在一行）的来源标识。',
    'replacement 中换行即新起一段，格式同原段；原段是标题的，同正文。段首〔〕中的编号由 Word 自动生成，不写进 quote 和 replacement；没有〔〕的编号是文字，插入一段后把后面的也改掉。',
    '不能给表格加一行：由你写成的，用 save_result 重写；其他的，把要加的内容告诉律师。',
    '新写的事实照样在句后写 [[来源标识]]：它记在版本中供律师核对，不印进文书。',
    '原始材料不会被改动，而是生成一份工作稿；从模板写成、出新的一版或要发给别人的，随后用 organize_case_files 改成文书自己的名称。文件已被他人修改时，新版本作为候选另存，不覆盖。含修订、批注等复杂内容而不能修改的，会返回是哪一处和原因，其他几处也不改。不生成修订标记：律师在文件历史中与上一版比较。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      fileId: { type: 'string' },
      versionId: { type: 'string', description: '读过的那个版本。' },
      changes: {
        type: 'array',
        minItems: 1,
        maxItems: 200,
        items: {
          type: 'object',
          properties: {
            quote: { type: 'string', description: '要替换的原文。' },
            replacement: { type: 'string', description: '新的文字；留空则删去原文。' },
            passage: { type: 'string', description: '所在一段的来源标识，不带方括号。' },
          },
          required: ['quote', 'replacement'],
        },
      },
      quote: { type: 'string' },
      replacement: { type: 'string' },
    },
    required: ['fileId', 'versionId'],
  },
  async run({ context, caseId, input, cancelled }) {
    const { graph, store, publish } = context;
    const { fileId, versionId } = input;
    const before = await store.get(caseId);
    // Done before the permission and the edit, so that a wrong citation in any of the changes
    // stops the call while the file is still untouched.
    const changes = changesOf(input).map((change) => withSources(before, change));
    const role = before.files?.find(({ id }) => id === fileId)?.role;
    // Editing a material changes nothing that exists: it makes a copy.
    if (graph && role !== undefined && role !== 'material') await graph.authorizeLegacyEdit(caseId, fileId, true);
    const files = caseFiles(store, publish);
    // All changes go in together and make one version; taken one by one, the second would name a
    // version that the first had already replaced.
    const edited = await files.editAll(caseId, { fileId, versionId }, changes, cancelled);
    // What somebody else saved becomes a version that the agent can go on with.
    const matter = edited.conflict ? (await files.syncAnyway(caseId)).matter : await store.get(caseId);
    publish(matter);
    // Looked up by the id that came back, not by the one in the input: editing a material yields a
    // copy, which is another file.
    const { name, currentVersionId } = matter.files?.find(({ id }) => id === edited.fileId) ?? {};
    // After a conflict the current version decides the advice. If the agent edited v3 and v3 is
    // still current, the file is to be closed first; if it is now v4, the agent should read v4 and
    // make its change there.
    return jsonResult({
      fileId: edited.fileId,
      versionId: edited.versionId,
      conflict: edited.conflict,
      message: edited.message,
      ...(edited.conflict && { currentVersionId, next: currentVersionId === versionId ? whenOpen : whenChanged }),
      url: fileLink(edited),
      name,
    });
  },
};

/**
 * The single form goes in front of the list: a `quote` beside two `changes` gives three. An empty
 * `quote` counts as left out, and a missing `replacement` deletes the quoted words.
 */
function changesOf({ changes = [], quote, replacement = '' }: Edit): readonly FileChange[] {
  const all = quote ? [{ quote, replacement }, ...changes] : changes;
  if (all.length === 0) throw new Error('没有要修改的内容：请给出 changes，或 quote 和 replacement');
  return all;
}

/** With its citations as they are kept; one that names no passage would be lost without a word. */
function withSources(matter: Matter, { quote, replacement, passage }: FileChange): FileChange {
  const written = replaceCitations(paperForCase(matter, replacement), (id) => {
    if (!findPassage(matter, id)) throw new Error(`无效引用 ${id}，请改用工具返回的来源标识`);
    return cite(id);
  });
  // Models fill in blanks for what they leave out.
  return { quote, replacement: written, ...(passage && { passage: passageMeantBy(matter, passage) }) };
}

/**
 * The input type leaves out `id` and `status`, so the agent can't settle a point itself: whatever
 * it notes is saved as open.
 */
export const saveWorkpaperTool: CaseTool<Omit<WorkpaperInput, 'id' | 'status'>> = {
  name: 'save_workpaper',
  label: '保存工作底稿事项',
  description:
    '记下一个待律师确认的事项：时间线事件、待证事实、合同条款问题、尽职调查检查项或待问的问题，并附材料来源。每个事项调用一次；律师在界面中确认。整篇文书用 save_result。',
  parameters: {
    type: 'object',
    properties: {
      kind: {
        type: 'string',
        enum: ['timeline', 'evidence', 'clause', 'diligence', 'question'],
        description:
          'timeline：时间线；evidence：待证事实；clause：合同条款；diligence：尽职调查；question：待问问题。',
      },
      text: { type: 'string', description: '事项本身，一两句话。' },
      notes: { type: 'string', description: '依据、缺口或下一步；没有则为空。' },
      sources: { type: 'array', items: { type: 'string' }, description: '来源标识，不带方括号；没有则为空数组。' },
    },
    required: ['kind', 'text', 'notes', 'sources'],
  },
  async run({ context, caseId, input, cancelled }) {
    // The gate looked before it asked the policy. This is the last look, as nothing below can be
    // cancelled.
    if (cancelled()) throw new Error('任务已取消');
    const { kind } = input;
    const files = caseFiles(context.store, context.publish);
    const matter = await context.store.get(caseId);
    // Both texts may carry citations of their own, which are gathered as sources further down.
    const [item, remark] = [itemForCase(matter, input.text), itemForCase(matter, input.notes)];
    // Earlier wordings count too: a point noted as A and since reworded to B is still recognised
    // when the agent notes A again. Blanks at either end make no difference.
    const isSame = (one: WorkpaperRecord) => [one, ...one.history].some(({ text }) => text.trim() === item.text.trim());
    // The kind has to match as well, so the same words may stand once as a question and once as
    // evidence.
    const known = matter.workpapers?.find((one) => one.kind === kind && isSame(one));
    // Asked a second time, an agent notes the same again, though the lawyer may have settled it.
    if (known) return jsonResult({ message: '已有相同事项，未重复保存。', status: known.status, notes: known.notes });
    const named = input.sources.map((id) => passageMeantBy(matter, id));
    // The set drops repetitions: p1 and p2 in the list, p2 in the text and p3 in the notes give
    // p1, p2, p3.
    const sources = [...new Set([...named, ...item.sources, ...remark.sources])];
    const workpaper = { kind, status: 'open', text: item.text, notes: remark.text, sources } as const;
    context.publish(await files.saveWorkpaper(caseId, workpaper));
    return textResult('已保存待核实事项。');
  },
};
