/*
 * Has a model reword a range of a saved artifact and splices the answer between the untouched text
 * on both sides. The selection is checked first, then a run is recorded, a session without tools
 * answers, and the result is saved as the artifact's new text. A task slot, a policy registration
 * and a reservation with the account span this work, the latter two under one run id. When the
 * rewriting itself fails, the error goes into the run's record instead of to the caller.
 */
import { randomUUID } from 'node:crypto';
import type { ArtifactRecord, Matter } from '../../../../common/case.ts';
import type { TaskSession } from '../../../../runtime-driver/src/task-session.ts';
import type { RunStatus } from '../../../../runtime-driver/src/types.ts';
import { citation } from '../../../../common/links.ts';
import { requireText } from '../../record/required.ts';
import { LEGAL_SYSTEM } from '../policy/instructions.ts';
import { textForCase } from '../written-text.ts';
import type { ActiveTasks, CaseTask } from './active-tasks.ts';
import { RunLog } from './run-records.ts';
import { createSession, wholeAnswer } from './task-session.ts';
import type { WorkflowServices } from './workflow-services.ts';

interface Selection {
  artifact: ArtifactRecord;
  start: number;
  end: number;
  instruction: string;
}

/**
 * In characters, on each side of the selection. A selection that starts at 300 has just those 300
 * before it.
 */
const contextLength = 1000;

const rules = [
  '你现在只改写一份成果中选中的片段。只输出改写后的片段本身，不要解释，不要代码围栏。',
  '不得增加新的事实。片段中的每个 [[来源标识]] 都必须原样保留在它所支持的句子后面。',
  '不需要调用保存工具：宿主会把结果保存为新版本。',
].join('\n');

/**
 * Has a model rewrite a passage of a saved result, which becomes a new version. It fails only while nothing has begun;
 * after that the run's record tells how it ended, and the text stays as it was.
 */
export async function rewritePassage(
  services: WorkflowServices,
  active: ActiveTasks,
  id: string,
  artifactId: string,
  start: number,
  end: number,
  instruction: string,
): Promise<Matter> {
  const { store, account, policy, publish } = services;
  const task = active.claim(id);
  const runId = randomUUID();
  // Does nothing until the policy has registered the run, so the catch below can call it whichever
  // step failed.
  let release = () => undefined as void;
  let selection: Selection;
  try {
    // Checked first, so that a bad selection registers and reserves nothing.
    selection = checkedSelection(await store.get(id), artifactId, start, end, instruction);
    await policy.assertOrdered(id);
    release = policy.register(id, runId, task.cancel);
    // Comes last because the catch has no step that would give a reservation back.
    await account.reserve(runId, 'draft');
  } catch (error) {
    release();
    task.free();
    throw error;
  }
  let status: RunStatus = 'failed';
  let failure: string | undefined;
  let log: RunLog | undefined;
  try {
    const greeting = '正在改写选中片段，其他正文与旧版本保留。';
    // `log` stays undefined if the run can't be recorded, and then there is no record to end
    // below.
    ({ log } = await RunLog.begin(store, publish, id, { id: runId, kind: 'rewrite', instruction, greeting }));
    await rewrite(services, id, runId, task, log, selection);
    status = 'completed';
  } catch (error) {
    // The task is asked, not the error: a cancelled session may fail with an error of any kind.
    status = task.isCancelled ? 'cancelled' : 'failed';
    failure = (error instanceof Error && error.message) || '改写失败';
  }
  release();
  task.makeRoom();
  try {
    await log?.end(status, failure);
  } finally {
    // In a `finally`, so that a record that can't be written doesn't keep the task's place taken.
    task.free();
  }
  // A failure here is dropped, since the text and the run's record are already settled.
  await account.finish(runId, status).catch(() => undefined);
  return store.get(id);
}

function checkedSelection(
  { artifacts }: Matter,
  artifactId: string,
  start: number,
  end: number,
  instruction: string,
): Selection {
  const artifact = artifacts.find(({ id }) => id === artifactId);
  const isSound = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end > start;
  if (!artifact || !isSound || end > artifact.body.length) throw new Error('请选择已保存成果中的有效片段');
  for (const { index, 0: mark } of artifact.body.matchAll(citation)) {
    // Both comparisons are strict: a mark of 10 characters at 20 may have a selection start at 20
    // or end at 30, but not at 25.
    const cuts = (place: number) => place > index && place < index + mark.length;
    if (cuts(start) || cuts(end)) throw new Error('引用需要完整选中，请重新选择片段');
  }
  requireText(instruction, '改写要求', 4000);
  if (end - start > 20_000) throw new Error('单次请选取不超过 20000 字符的片段');
  return { artifact, start, end, instruction };
}

async function rewrite(
  services: WorkflowServices,
  id: string,
  runId: string,
  task: CaseTask,
  log: RunLog,
  { artifact, start, end, instruction }: Selection,
): Promise<void> {
  const { store, policy, publish } = services;
  const { title, body } = artifact;
  const selectedText = body.slice(start, end);
  const answer = await answerOf(services, id, runId, task, log, {
    task: instruction,
    title,
    position: (await store.get(id)).position,
    precedingContext: body.slice(Math.max(0, start - contextLength), start),
    selectedText,
    followingContext: body.slice(end, end + contextLength),
  });
  const replacement = textForCase(await store.get(id), requireText(answer, '改写结果', 30_000));
  // Compared after `textForCase`, in the form that will be saved. A selection without citations
  // gives null and passes.
  const isWhole = (selectedText.match(citation) ?? []).every((mark) => replacement.includes(mark));
  if (!isWhole) throw new Error('改写结果遗漏了原引用，原文未被替换，请调整要求后重试。');
  // Asked a second time, because the order may have changed while the model was writing.
  await policy.assertOrdered(id);
  // With 500 characters, a selection from 100 to 150 and a replacement of 80, the new body has
  // 530.
  publish(await store.saveArtifact(id, artifact.id, body.slice(0, start) + replacement + body.slice(end), false));
}

async function answerOf(
  services: WorkflowServices,
  id: string,
  runId: string,
  task: CaseTask,
  log: RunLog,
  prompt: object,
): Promise<string | undefined> {
  const { store } = services;
  const [cwd, matter] = [store.directory(id), await store.get(id)];
  const systemPrompt = `${LEGAL_SYSTEM}\n${rules}`;
  const { session }: { session: TaskSession } = await createSession(services, { runId, cwd, matter, systemPrompt });
  task.session = session;
  try {
    // Catches a cancellation that came while the session was being created, before the model is
    // asked.
    task.assertWanted();
    await log.keepSessionFile(session.sessionFile);
    await session.prompt(JSON.stringify(prompt));
    const answer = wholeAnswer(session);
    // An answer that arrives after a cancellation is thrown away here, so `rewrite` never gets to
    // save it.
    task.assertWanted();
    return answer;
  } finally {
    await session.dispose();
  }
}
