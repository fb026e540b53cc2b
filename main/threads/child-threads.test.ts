/*
 * Checks what the thread tools do and what they answer, with a store from openStore and a fake
 * driver in place of a model. callTool goes through the orchestration bridge as an agent's call
 * would, and answerByPrompt lets the first word of a prompt decide how a run ends. The tests then
 * compare three things that must agree: the text given to the agent, the records in the store, and
 * what the driver received. Where the store works in the background, vi.waitFor repeats the check
 * until it holds.
 */
import { expect, test, vi } from 'vitest';
import type { SessionRef } from '../../common/state.ts';
import type { FakeDriver } from '../store/testing/fake-driver.ts';
import { createStoreBackedOrchestrationRuntimeBridge } from './orchestration-bridge.ts';
import { runOrchestrationRuntimeToolForTest } from './orchestration-tools.ts';
import type { ThreadToolResult } from '../store/child-threads/thread-tool-details.ts';
import { messagesOf, openStore, type OpenStore, timelineOf } from './testing/open-store.ts';
import { sendChildThreadFollowUp } from './child-requests.ts';
import { cancelQueuedComposerEdit, editQueuedComposerMessage } from './queued-messages.ts';
import { setSessionModel } from './composer-commands.ts';
import { submitComposer } from './submit-composer.ts';
import { selectSession } from './sessions.ts';
import { cancelCurrentRun } from './cancel-run.ts';

/** Calls a thread tool as the agent of the session would. */
async function callTool(
  { store, session }: OpenStore,
  toolName: string,
  params: unknown = {},
  toolCallId = `call-${Math.random()}`,
): Promise<{ text: string; details: Record<string, unknown> }> {
  // The random default for toolCallId makes a call a new one to the store. A test that has to
  // repeat a call passes its own id, as 'call-1' below.
  const bridge = createStoreBackedOrchestrationRuntimeBridge(() => store);
  const input = { sessionRef: session, toolName, params, toolCallId };
  const { content, details } = (await runOrchestrationRuntimeToolForTest(store, bridge, input)) as ThreadToolResult;
  return { text: content.map(({ text }) => text).join('\n'), details: { ...details } };
}

/** Each new run answers at once, fails at once or goes on, as its prompt asks. */
function answerByPrompt(driver: FakeDriver): void {
  // Bound, because the method is called below without its object, and the property on the driver
  // is replaced in the next statement.
  const begin = driver.beginUserMessage.bind(driver);
  driver.beginUserMessage = async (ref, message) => {
    // The run has to exist before its text and its end are emitted. A prompt with neither opening
    // word leaves the run going, which is how the tests get a child that is still at work.
    const started = await begin(ref, message);
    if (message.text.startsWith('answer')) {
      driver.emit({ type: 'assistantDelta', sessionRef: ref, timestamp: new Date().toISOString(), text: 'Done.' });
      driver.endRun(ref);
    }
    if (message.text.startsWith('fail')) driver.endRun(ref, 'Model overloaded');
    return started;
  };
}

/**
 * A cast and no check: if the details lack the two ids, the reference holds undefined and the
 * lookups that use it fail.
 */
const childSession = (details: Record<string, unknown>) =>
  ({ workspaceId: details['childWorkspaceId'], sessionId: details['childSessionId'] }) as SessionRef;

test('a child asks the service that was chosen for its parent, whatever the default is', async () => {
  const opened = await openStore();
  const { store, driver, session } = opened;
  answerByPrompt(driver);
  // Set before the child is created, because the parent's choice is read at that moment; a later
  // change would not show in this child.
  await setSessionModel(store, session, 'on-this-computer', 'qwen3');
  const { details } = await callTool(opened, 'create_child_thread', { prompt: 'answer: x' });
  expect(store.sessions.of(childSession(details)).config).toMatchObject({
    provider: 'on-this-computer',
    modelId: 'qwen3',
  });
});

test('a parent starts children, and what it is told of them is true', async () => {
  const opened = await openStore();
  const { store, driver, session } = opened;
  answerByPrompt(driver);

  // The spaces around the prompt matter: they must be trimmed before the driver gets it, or
  // startsWith('answer') would not match and the run would not end.
  const quick = await callTool(opened, 'create_child_thread', { prompt: ' answer: 查找判例 ' }, 'call-1');
  expect(quick.text).toMatch(/^Created child thread: answer: 查找判例\nchildThreadId: .*\ninitialPrompt: responded$/s);
  const slow = await callTool(opened, 'create_child_thread', { prompt: 'work: 核对证据' });
  expect(slow.details).toMatchObject({ deliveryStatus: 'running' });
  // The tool call is rejected, yet the child stays on record; the list below shows it as failed.
  await expect(callTool(opened, 'create_child_thread', { prompt: 'fail: x' })).rejects.toThrow(
    'The child conversation could not be started: Model overloaded',
  );
  // What the user looks at has not changed.
  expect(store.selectedSessionRef()).toEqual(session);

  const list = await callTool(opened, 'list_threads');
  const [heading, current, ...children] = list.text.split('\n');
  expect([heading, current]).toEqual([
    'Visible threads:',
    `- ${session.sessionId} (current, idle): 起草起诉状 - 起草起诉状`,
  ]);
  // The ids differ with each run, so they are cut off: '- 1f3c (child, running): …' becomes
  // '(child, running): …'. Sorting then makes the order depend on the status, complete before
  // failed before running, and not on the time of creation.
  expect(children.map((line) => line.replace(/^- \S+ /, '')).sort()).toEqual([
    '(child, complete): answer: 查找判例 [gate=wake: Child completed; parent review is ready.] - Done.',
    expect.stringMatching(/^\(child, failed\): fail: x \[gate=wake: Child failed; parent review is needed.\] - /),
    '(child, running): work: 核对证据 [gate=continue: Monitoring child thread.] - Working…',
  ]);

  const read = await callTool(opened, 'read_thread', { id: quick.details['childThreadId'] });
  // The first line is left out of the comparison, and the time worked is matched by its opening
  // words, since its length varies.
  expect(read.text.split('\n').slice(1)).toEqual([
    'Status: complete',
    'Goal: answer: 查找判例',
    'Transcript:',
    '- parent: answer: 查找判例',
    '- child: Done.',
    expect.stringMatching(/^- system: Worked for/),
  ]);

  // The same tool call never makes a second child.
  const again = await callTool(opened, 'create_child_thread', { prompt: 'answer: 查找判例' }, 'call-1');
  // 'call-1' under the same parent leads back to the first child. The count stays at three: the
  // quick one, the slow one and the failed one.
  expect(again.details['childThreadId']).toBe(quick.details['childThreadId']);
  expect(store.state.orchestrationChildren).toHaveLength(3);

  // The slow child's run has nothing else to end it, so it becomes idle here because the parent's
  // cancellation reaches it.
  await cancelCurrentRun(store, session);
  await vi.waitFor(() => expect(store.findSessionRecord(childSession(slow.details))?.status).toBe('idle'));
});

test("a message from another thread leaves the user's own words alone", async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  const other = driver.addSession(project.workspaceId, { title: 'Other' });
  await selectSession(store, other);
  // Nothing answers in this test, so the first message keeps the thread busy and the second has to
  // wait in the queue.
  await submitComposer(store, other, 'first');
  await submitComposer(store, other, 'second');
  const [queued] = store.state.queuedComposerMessages;
  // Editing puts 'second' into the composer and sets 'half a sentence' aside until the edit is
  // cancelled.
  await editQueuedComposerMessage(store, other, queued!.id, 'half a sentence');

  const sent = await callTool(opened, 'send_message_to_thread', { threadId: other.sessionId, text: 'from the agent' });
  // Two are pending: 'second', which is still being edited, and the agent's own. The agent's
  // message must touch neither the edit nor the text set aside.
  expect(sent.text).toBe(`Queued message to thread ${other.sessionId}. Pending messages: 2.`);
  expect(driver.session(other).queue).toMatchObject([{ text: 'second' }, { text: 'from the agent', fromAgent: true }]);
  expect(store.state).toMatchObject({ composerDraft: 'second', editingQueuedMessageId: queued!.id });
  expect((await cancelQueuedComposerEdit(store, other)).composerDraft).toBe('half a sentence');

  driver.endRun(other);
  await vi.waitFor(() => expect(store.findSessionRecord(other)?.status).toBe('idle'));
  // With the run over and the queue empty, the next message starts a run instead of waiting.
  await driver.replaceQueuedMessages(other, []);
  await vi.waitFor(() => expect(store.state.queuedComposerMessages).toEqual([]));
  // These parameters have other names than in the call above, thread_id and message for threadId
  // and text, and both forms are accepted. Typed into the composer, '/status' would be a command
  // of the application; from an agent it arrives as a plain message.
  await callTool(opened, 'send_message_to_thread', { thread_id: other.sessionId, message: '/status' });
  expect(messagesOf(store, other).at(-1)).toBe('user: /status');
  expect(store.state.composerDraft).toBe('half a sentence');
});

test('a message that could not be sent is not reported as sent', async () => {
  const opened = await openStore();
  const { store, driver } = opened;
  answerByPrompt(driver);
  const { details } = await callTool(opened, 'create_child_thread', { prompt: 'answer: a' });
  const childThreadId = details['childThreadId'] as string;
  // The child must be idle first, or the next message would be queued and would not reach the
  // refusing beginUserMessage.
  await vi.waitFor(() => expect(store.findSessionRecord(childSession(details))?.status).toBe('idle'));
  driver.beginUserMessage = async () => {
    throw Object.assign(new Error('leased'), { code: 'SESSION_LEASED' });
  };
  // Read from the state at each call, because a change replaces the records rather than altering
  // them.
  const gate = () => store.state.orchestrationChildren[0]!.supervisionLoop;
  const before = gate();
  const failed = await callTool(opened, 'send_message_to_thread', { thread_id: childThreadId, message: 'go on' });
  expect(failed.text).toMatch(/^This conversation is open/);
  expect(failed.details).toMatchObject({ threadId: childThreadId, message: 'go on', error: failed.text });
  // Equal, because sendFollowUp throws before it updates the loop.
  expect(gate()).toEqual(before);
  // The same refusal on the user's way: the call does not throw but returns a state whose
  // lastError has the words the agent was given.
  expect((await sendChildThreadFollowUp(store, { childThreadId, text: 'go on' })).lastError).toBe(failed.text);

  const unknown = await callTool(opened, 'read_thread', { thread_id: 'nobody' });
  expect(unknown).toMatchObject({ text: 'Unknown thread: nobody', details: { error: 'Unknown thread: nobody' } });
  // An id of blanks counts as missing, and so does a message that was not given. These two tools
  // answer with a text, while create_child_thread rejects the call.
  expect((await callTool(opened, 'read_thread', { thread_id: ' ' })).text).toBe('read_thread requires a thread_id.');
  expect((await callTool(opened, 'send_message_to_thread', { id: 'x' })).text).toBe(
    'send_message_to_thread requires thread_id and message.',
  );
  await expect(callTool(opened, 'create_child_thread', { prompt: ' ' })).rejects.toThrow('requires a non-empty prompt');
});

test('a child whose first prompt is refused stays on record as failed', async () => {
  const opened = await openStore();
  const { store, driver } = opened;
  driver.beginUserMessage = async () => {
    throw new Error('No model is configured.');
  };
  const reason = 'The child conversation could not be started: No model is configured.';
  await expect(callTool(opened, 'create_child_thread', { prompt: 'x' }, 'call-1')).rejects.toThrow(reason);
  // Matching against an array of one also checks that a single record exists. It was stored before
  // the prompt was sent, which is why there is something left to mark as failed.
  expect(store.state.orchestrationChildren).toMatchObject([{ status: 'failed', latestTranscript: reason }]);
  expect(store.state.orchestrationChildren[0]!.evidence.map(({ title }) => title)).toContain(
    'Initial prompt delivery failed',
  );
});

test('the rows of finished thread tools show the result, and a mere request is carried out once', async () => {
  const opened = await openStore();
  const { store, driver, session } = opened;
  answerByPrompt(driver);
  // Plays a tool's start and finish as events of the driver. Both carry the same callId, so they
  // concern one row, and the row is read once the event queues are empty.
  const finish = async (toolName: string, output: unknown, success = true) => {
    const about = { sessionRef: session, timestamp: new Date().toISOString(), callId: crypto.randomUUID() };
    driver.emit({ ...about, type: 'toolStarted', toolName });
    driver.emit({ ...about, type: 'toolFinished', success, output });
    await vi.waitFor(() => expect(store.sessionEventQueues.size).toBe(0));
    return timelineOf(store, session).findLast((item) => item.kind === 'tool');
  };
  // The output names an action and a prompt but no child: it is a request, which the store carries
  // out when the event arrives.
  await finish('create_child_thread', { details: { action: 'corvelane_create_child_thread', prompt: 'answer: a' } });
  expect(timelineOf(store, session).at(-1)).toMatchObject({
    status: 'success',
    detail: 'Started a child conversation: answer: a',
    output: { details: { deliveryStatus: 'responded' } },
  });
  // This call has already made its child, and its details say so. The finish event must not make
  // another: one from the request and one from here are two.
  const { text, details } = await callTool(opened, 'create_child_thread', { prompt: 'answer: b' });
  await finish('create_child_thread', { content: [{ type: 'text', text }], details });
  expect(store.state.orchestrationChildren).toHaveLength(2);

  const list = await finish('list_threads', { details: { action: 'corvelane_list_threads' } });
  // Three are the parent and its two children.
  expect(list).toMatchObject({ detail: 'Listed 3 conversations' });
  // The event reports success, but the row takes the outcome of the lookup.
  const read = await finish('read_thread', { details: { action: 'corvelane_read_thread', threadId: 'nobody' } });
  expect(read).toMatchObject({ status: 'error', detail: 'Unknown thread: nobody' });
  const untouched = await finish('list_threads', 'plain text');
  expect(untouched).toMatchObject({ output: 'plain text' });
});
