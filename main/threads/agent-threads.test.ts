import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createStore } from './create-store.ts';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CorvelaneSdkDriver, JsonCatalogStore } from '../../runtime-driver/src/index.ts';
import { partsFor } from '../../runtime-driver/src/testing/test-driver.ts';
import { type ModelAnswer, startModelServer } from '../../tests/support/model-server.ts';
import { FakeConfigStore } from '../store/testing/fake-config-store.ts';
import { FakeSupervisor } from '../store/testing/fake-supervisor.ts';
import { createStoreBackedOrchestrationRuntimeBridge } from './orchestration-bridge.ts';
import { createOrchestrationRuntimeExtension } from './orchestration-tools.ts';
import { messagesOf, timelineOf } from './testing/open-store.ts';
import { cancelCurrentRun } from './cancel-run.ts';
import { startThread } from './start-thread.ts';
import { submitComposer } from './submit-composer.ts';
import { flushPersistence } from '../store/persistence.ts';
import { reloadTranscriptFromDriver } from '../store/session-loading.ts';

/** The store over real agents, whose model says what the test tells it to. */
async function openStoreWithAgents() {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-agents-'));
  const project = join(home, '案件');
  await mkdir(project);
  const server = await startModelServer();
  // The bridge takes a function because the store does not exist yet: the driver needs the
  // extension, and the store needs the driver. Nothing may call it before store is assigned below.
  const bridge = createStoreBackedOrchestrationRuntimeBridge(() => store);
  const factory = createOrchestrationRuntimeExtension(bridge);
  const sourceInfo = { source: 'app', scope: 'user', origin: 'top-level' } as const;
  const extensions = [{ path: 'threads', displayName: 'Threads', factory, required: true, sourceInfo }];
  const driver = new CorvelaneSdkDriver(
    {
      catalogStorage: new JsonCatalogStore(join(home, 'catalogs.json')),
      configStore: new FakeConfigStore(join(home, 'home')) as never,
      credentialStore: { read: () => ({ revision: '1' }) } as never,
      builtinSkills: [],
      builtinSkillSettingsPath: join(home, 'builtin-skills.json'),
      managedModels: false,
    },
    { ...partsFor(server, 'chat', { extensions }), supervisor: new FakeSupervisor() },
  );
  const store = createStore({ driver, userDataDir: join(home, 'data'), initialWorkspacePaths: [project] });
  // The order matters: the driver is closed first, then pending writes are flushed, and the folder
  // they go to is removed last.
  onTestFinished(async () => {
    await driver.close();
    await flushPersistence(store);
    await server.close();
    await rm(home, { recursive: true, force: true, maxRetries: 3 });
  });
  await store.initialize();
  return { store, server };
}

test('an agent starts child threads; two answer, one fails, and everybody is told so', async () => {
  const { store, server } = await openStoreWithAgents();
  const prompts = ['查找判例', '核对证据', '联系法院'];
  const answers: Record<string, ModelAnswer> = {
    查找判例: 'Found three.',
    核对证据: { pieces: ['All is ', { wait: 50 }, 'there.'] },
    联系法院: { status: 400, error: 'Model overloaded' },
  };
  // One responder serves the parent and its three children. Requests that offer no tools get a
  // fixed text, so they do not disturb the steps below.
  server.respond(({ messages, tools }) => {
    if (tools.length === 0) return 'Delegation';
    const task = messages.find((message) => message.role === 'user')?.text ?? '';
    // A child's first user message is the prompt it was started with, so it finds its answer here.
    // The parent's "Delegate this" is no key and falls through.
    if (answers[task]) return answers[task];
    // The number of tool results is the index of the next prompt: 0, 1 and 2 start the three
    // children, and 3 is past the end, which yields the closing text.
    const prompt = prompts[messages.filter((message) => message.role === 'tool').length];
    return prompt ? { pieces: [{ tool: 'create_child_thread', arguments: { prompt } }] } : 'All are started.';
  });

  const [project] = store.state.workspaces;
  await startThread(store, { rootWorkspaceId: project!.id, environment: 'local', prompt: 'Delegate this' });
  const parent = store.selectedSessionRef()!;
  await vi.waitFor(() => expect(messagesOf(store, parent).at(-1)).toBe('assistant: All are started.'), 10_000);

  const rows = timelineOf(store, parent).flatMap((item) =>
    item.kind === 'tool' ? `${item.status}: ${item.detail}` : [],
  );
  // The third start fails within the tool call itself, because the model's 400 arrives while the
  // launch is still being watched. The parent carries on and finishes all the same.
  expect(rows).toEqual([
    'success: Started a child conversation: 查找判例',
    'success: Started a child conversation: 核对证据',
    expect.stringMatching(/^error: The child conversation could not be started: .*Model overloaded/),
  ]);
  const children = () =>
    store.state.orchestrationChildren.map(
      ({ goal, status, latestTranscript, supervisionLoop }) =>
        `${goal}: ${status}, ${latestTranscript} (${supervisionLoop?.reason})`,
    );
  // The children finish on their own time, so their records are polled. They are expected in the
  // reverse of the order in which they were started, and the failed one is still listed.
  await vi.waitFor(() =>
    expect(children()).toEqual([
      expect.stringMatching(/^联系法院: failed, .*Model overloaded.* \(Child failed; parent review is needed\.\)$/),
      '核对证据: complete, All is there. (Child completed; parent review is ready.)',
      '查找判例: complete, Found three. (Child completed; parent review is ready.)',
    ]),
  );
  // Starting children must not take the selection away from the parent.
  expect(store.selectedSessionRef()).toEqual(parent);
});

test('a thread that could not be read is told as a failure, also when the conversation is opened again', async () => {
  const { store, server } = await openStoreWithAgents();
  // Two answers in turn: the first calls the tool with an id that no thread has, the second is the
  // text after the tool's failure.
  server.script({ pieces: [{ tool: 'read_thread', arguments: { thread_id: 'nobody' } }] }, 'There is none.');
  const [project] = store.state.workspaces;
  await startThread(store, { rootWorkspaceId: project!.id, environment: 'local', prompt: 'Read it' });
  const parent = store.selectedSessionRef()!;
  await vi.waitFor(() => expect(messagesOf(store, parent).at(-1)).toBe('assistant: There is none.'), 10_000);
  const status = () => timelineOf(store, parent).flatMap((item) => (item.kind === 'tool' ? item.status : []));
  expect(status()).toEqual(['error']);
  // Reading the transcript again from the driver shows that the error status does not live only in
  // the store's memory of the run.
  await reloadTranscriptFromDriver(store, parent);
  expect(status()).toEqual(['error']);
});

test('what an agent writes for another is known as its own, also later, and its words make the title', async () => {
  const { store, server } = await openStoreWithAgents();
  // The prompt carries a heading mark, a line break, bold marks and a bracketed reference. The
  // expected title, "Task Check the interest.", has the words alone, on one line.
  const prompt = '## Task\nCheck the **interest** [[6ff932f2-0d59-4080-8a41-18af7305c5ce-14]].';
  server.respond(({ messages, tools }) => {
    if (tools.length === 0) return 'Delegation';
    // The child is recognised by how its first message begins. This has to come before the
    // parent's steps, or the child would start a child of its own.
    if (messages[0]?.text.startsWith('## Task')) return 'Checked.';
    if (messages.some(({ role }) => role === 'tool')) return 'Started.';
    return { pieces: [{ tool: 'create_child_thread', arguments: { prompt } }] };
  });
  const [project] = store.state.workspaces;
  await startThread(store, { rootWorkspaceId: project!.id, environment: 'local', prompt: 'Delegate **this**' });
  const parent = store.selectedSessionRef()!;
  await vi.waitFor(() => expect(messagesOf(store, parent).at(-1)).toBe('assistant: Started.'), 10_000);
  // The default is evaluated only when there is no first child, so an empty list fails the test
  // here instead of giving undefined fields later.
  const [{ title, ...child } = expect.fail()] = store.state.orchestrationChildren;
  expect(title).toBe('Task Check the interest.');
  const row = timelineOf(store, parent).find((item) => item.kind === 'tool');
  expect(row?.label).toBe(`Started a child conversation: ${title}`);

  const session = { workspaceId: child.childWorkspaceId, sessionId: child.childSessionId };
  const asked = { role: 'user', text: prompt, fromAgent: true };
  expect(timelineOf(store, session)[0]).toMatchObject(asked);
  // The mark must be in the driver's transcript as well as in the store's timeline, or it would be
  // lost when the thread is read again.
  expect((await store.driver.getTranscript(session))[0]).toMatchObject(asked);
  // The parent's first message came from the user, so it must not carry the mark.
  expect(timelineOf(store, parent)[0]).not.toHaveProperty('fromAgent');
});

// The cases differ in how the child's answer ends. A filtered answer makes the child failed and
// adds a system line; one that reached its length limit stays complete, but the line still tells
// the parent.
test.each([
  [{}, 'complete', []],
  [{ stop: 'filter' as const }, 'failed', [expect.stringContaining('- system: ') as string]],
  [{ stop: 'length' as const }, 'complete', [expect.stringContaining('- system: The answer reached') as string]],
])(
  'an agent waits for its child and reads the last answer alone; nobody waits for itself (%o)',
  async (end, status, reason) => {
    const { store, server } = await openStoreWithAgents();
    let finishChild: () => void;
    // A promise runs its executor at once, so finishChild is assigned before the responder can be
    // called.
    const isWaitedFor = new Promise<void>((resolve) => (finishChild = resolve));
    let childId = '';
    server.respond(({ messages, tools }) => {
      if (tools.length === 0) return 'Waiting';
      if (messages.find(({ role }) => role === 'user')?.text === '核对证据') {
        return { pieces: ['All is ', { wait: isWaitedFor }, 'there.'], ...end };
      }
      // The parent goes by its tool results: none starts the child, one waits for itself, two
      // waits for the child, and three repeats what it was told.
      const results = messages.filter(({ role }) => role === 'tool').map(({ text }) => text);
      if (results.length === 0) return { pieces: [{ tool: 'create_child_thread', arguments: { prompt: '核对证据' } }] };
      childId = /childThreadId: (\S+)/.exec(results[0]!)![1]!;
      const wait = (thread_id: string) => ({ pieces: [{ tool: 'read_thread', arguments: { thread_id, wait: true } }] });
      // At this point the selected session is the parent's own, so the agent asks to wait for
      // itself. It must be refused at once, as the child is still held back.
      if (results.length === 1) return wait(store.selectedSessionRef()!.sessionId);
      if (results.length === 2) {
        // The child is released only here, after the refusal. Had waiting for itself blocked, the
        // child would never finish and the test would time out.
        finishChild();
        return wait(childId);
      }
      // The first result only reports the start. What remains is the refusal followed by the
      // report on the child, which is why the refusal carries the "assistant: " prefix below.
      return results.slice(1).join('\n');
    });
    const [project] = store.state.workspaces;
    await startThread(store, { rootWorkspaceId: project!.id, environment: 'local', prompt: 'Delegate this' });
    const parent = store.selectedSessionRef()!;
    await vi.waitFor(() => expect(messagesOf(store, parent).at(-1)).toContain('Last answer'), 10_000);
    expect(messagesOf(store, parent).at(-1)?.split('\n')).toEqual([
      'assistant: Only a child thread can be waited for. Read this one without wait.',
      `Thread ${store.state.orchestrationChildren[0]!.id}: 核对证据`,
      `Status: ${status}`,
      'Last answer:',
      '- child: All is there.',
      ...reason,
    ]);
  },
);

test('an agent that waits for its child hears at once what the lawyer says, and that the child was stopped', async () => {
  const { store, server } = await openStoreWithAgents();
  server.respond(({ messages, tools }) => {
    if (tools.length === 0) return 'Waiting';
    // The child never finishes by itself, so a wait can end only through a message to the parent
    // or a stop.
    if (messages.find(({ role }) => role === 'user')?.text === '核对证据') return { endless: 'and ' };
    const results = messages.filter(({ role }) => role === 'tool').map(({ text }) => text);
    if (results.length === 0) return { pieces: [{ tool: 'create_child_thread', arguments: { prompt: '核对证据' } }] };
    const thread_id = /childThreadId: (\S+)/.exec(results[0]!)![1]!;
    const wait = { pieces: [{ tool: 'read_thread', arguments: { thread_id, wait: true } }] };
    if (results.length === 1) return wait;
    // After the first wait the newest message decides: a user's text is echoed, "Wait again"
    // starts another wait, and a tool result is passed on as it is.
    const { role, text } = messages.at(-1)!;
    if (text === 'Wait again') return wait;
    return role === 'user' ? `Heard: ${text}` : text;
  });
  const [project] = store.state.workspaces;
  await startThread(store, { rootWorkspaceId: project!.id, environment: 'local', prompt: 'Delegate this' });
  const parent = store.selectedSessionRef()!;
  // The tool's row appears in the transcript once the call is made. Steering before that would not
  // show that a running wait is interrupted.
  const isWaiting = () =>
    store.sessions.of(parent).transcript.some((row) => row.kind === 'tool' && row.toolName === 'read_thread');
  await vi.waitFor(() => expect(isWaiting()).toBe(true), 10_000);
  await submitComposer(store, parent, 'Only the lease', { deliverAs: 'steer' });
  await vi.waitFor(() => expect(messagesOf(store, parent).at(-1)).toBe('assistant: Heard: Only the lease'), 10_000);

  // The lawyer stops the child: half an answer must not pass for a result.
  await submitComposer(store, parent, 'Wait again');
  const [child] = store.state.orchestrationChildren;
  const childSession = { workspaceId: child!.childWorkspaceId, sessionId: child!.childSessionId };
  // What the lawyer has said there meanwhile waits for the lawyer, and for nobody else.
  await submitComposer(store, childSession, 'later');
  // Stopping the child has to end the parent's second wait. The pattern allows only the child's
  // partial answer and the "Stopped" line, so the queued "later" must not appear in the report.
  await cancelCurrentRun(store, childSession);
  await vi.waitFor(
    () => expect(messagesOf(store, parent).at(-1)).toMatch(/Last answer:\n- child: .*\n- system: Stopped$/),
    10_000,
  );
  await store.driver.replaceQueuedMessages(childSession, []);
  await vi.waitFor(() =>
    expect(store.state.orchestrationChildren).toMatchObject([
      { status: 'stopped', supervisionLoop: { reason: 'Child was stopped; its last answer is not complete.' } },
    ]),
  );
});
