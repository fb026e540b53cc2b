/*
 * Tests what travels from the program to one page, and when. Each test builds a connection over a
 * fake page and reads the JSON texts that page was given. Some tests look at the messages
 * themselves: which are merged, dropped or shortened to a change. Others attach the bridge's own
 * page end and check that it rebuilds the same values from them.
 */
import { expect, test, vi } from 'vitest';
import { createFakeShell } from '@corvelane/desktop-shell';
import { connect as openBridge, type Port } from '../../bridge/connection.ts';
import { createEmptyDesktopAppState, type DesktopAppState } from '../../common/state.ts';
import { PageConnection } from './page-connection.ts';

async function connect() {
  const shell = createFakeShell();
  const { page } = await shell.createWindow({
    title: '',
    width: 1,
    height: 1,
    minWidth: 1,
    minHeight: 1,
    backgroundColor: '',
  });
  const connection = new PageConnection(page, 'greeting');
  // The first message is the welcome that the constructor sends, so it is left out.
  const sent = () => page.sent.slice(1).map(({ message }) => JSON.parse(message) as Record<string, unknown>);
  let state = createEmptyDesktopAppState();
  const publish = (changes: Partial<DesktopAppState>) => {
    // The revision grows with every publish, sent or not. Gaps between the revisions a page
    // receives show which states were skipped.
    state = { ...state, ...changes, revision: state.revision + 1 };
    connection.publish('state', state);
    return state;
  };
  return { connection, page, sent, publish };
}

/**
 * Longer than a frame of 16 ms, so whatever was waiting has been flushed.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 40));

test('of several states within a frame only the newest is sent, as what changed', async () => {
  const { sent, publish } = await connect();
  publish({});
  await settle();
  publish({ language: 'zh-CN' });
  publish({ sidebarCollapsed: true });
  // The last flush is more than a frame ago, yet a publish still goes through a timer, with a
  // delay of zero. Nothing can be sent before this function yields, so both changes end up in one
  // message with revision 3, and revision 2 never travels.
  expect(sent()).toHaveLength(1);
  await settle();
  const fields = { language: { value: 'zh-CN' }, sidebarCollapsed: { value: true }, revision: { value: 3 } };
  expect(sent()[1]).toEqual({ event: 'state', held: 'state', change: { fields } });
});

test('an event that says what it said before is not sent again', async () => {
  const { connection, sent } = await connect();
  // Shared by all the transcripts below. They are new objects each time, but events are compared
  // field by field and by identity, so the same rows count as nothing new.
  const rows: unknown[] = [];
  const transcript = () => ({ workspaceId: 'w', sessionId: 's', transcript: rows });
  for (const [theme, shown] of [
    ['dark', transcript()],
    ['dark', transcript()],
    ['light', null],
    ['light', transcript()],
  ]) {
    connection.publish('theme', theme);
    connection.publish('transcript', shown);
    await settle();
  }
  expect(sent().map((message) => message['event'])).toEqual([
    'theme',
    'transcript',
    'theme',
    'transcript',
    'transcript',
  ]);
});

test('a conversation that is too long to be sent takes nothing from the next one', async () => {
  const { connection, page, sent } = await connect();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Longer than the longest string V8 can make, so turning the message into JSON throws. The
  // connection must then forget the transcript it had already noted as held, or the next one would
  // be sent as a difference from something the page never got.
  const endless = { toJSON: () => 'x'.repeat(2 ** 29) };
  const next = { workspaceId: 'w', sessionId: 'next', transcript: [] };
  for (const shown of [{ ...next, sessionId: 'endless', transcript: [endless] }, next]) {
    connection.publish('transcript', shown);
    await settle();
  }
  expect(page.sent).toHaveLength(2);
  // A whole `value` instead of changed `fields` shows that nothing was built on the failed one.
  expect(sent()).toEqual([{ event: 'transcript', held: 'transcript', change: { value: next } }]);
});

test('no state is left out that tells why a draft changed', async () => {
  const { sent, publish } = await connect();
  publish({});
  await settle();
  publish({ composerDraft: 'a', composerDraftSyncSource: 'selection', composerDraftSyncNonce: 1 });
  // Keeps number 1, which the page hasn't been told yet, so the waiting state is flushed first
  // instead of being replaced. The next publish brings number 2 and forces out this one in the
  // same way. The last leaves with the timer.
  publish({ composerDraftSyncSource: 'state' });
  publish({ composerDraft: 'b', composerDraftSyncSource: 'command', composerDraftSyncNonce: 2 });
  await settle();
  const sources = sent().map(({ change }) => (change as { fields?: Record<string, { value: unknown }> }).fields);
  expect(sources.slice(1).map((fields) => fields?.['composerDraftSyncSource']?.value)).toEqual([
    'selection',
    'state',
    'command',
  ]);
});

test('what waits is sent before an answer, and an answer that is the sent state costs nothing', async () => {
  const { connection, sent, publish } = await connect();
  const state = publish({});
  // Answering flushes the waiting state first. The answer then finds the page already holding that
  // state and needs only to name it. In the second answer the rest of the record goes beside that
  // reference.
  connection.answer(7, state);
  connection.answer(8, { state, result: { cancelled: true } });
  expect(sent().map((message) => message['event'] ?? message['answer'])).toEqual(['state', 7, 8]);
  expect(sent()[1]).toEqual({ answer: 7, held: 'state' });
  expect(sent()[2]).toEqual({ answer: 8, held: 'state', beside: { value: { result: { cancelled: true } } } });
});

/** A page that listens to what the connection says, message by message. */
function listen(page: Awaited<ReturnType<typeof connect>>['page']) {
  let receive = (_text: string) => {};
  const port: Port = {
    send: () => undefined,
    sendSync: () => '',
    onMessage: (listener) => void (receive = listener),
    getPathForFile: async () => '',
    constants: {},
  };
  // The page's end draws its greeting from here. It has to be the one named in the connection's
  // welcome, or the two would not belong together.
  vi.spyOn(crypto, 'randomUUID').mockReturnValueOnce('greeting' as ReturnType<typeof crypto.randomUUID>);
  const told: unknown[] = [];
  openBridge(port).listen('case', (matter) => void told.push(matter));
  let taken = 0;
  // Remembers how far it has read, so each message is taken once and in order, starting with the
  // welcome.
  const takeAll = () => {
    for (; taken < page.sent.length; taken++) receive(page.sent[taken]!.message);
  };
  return { told, takeAll };
}

test('a case of many years comes in pieces, and nothing that is said of it meanwhile is lost or comes too early', async () => {
  const { connection, page } = await connect();
  const { told, takeAll } = listen(page);
  const passages = (count: number) =>
    Array.from({ length: count }, (_, id) => ({ id: String(id), text: `${id}：五千元`.repeat(30) }));
  // The second document alone holds about 2.9 million characters of text, nearly twice the limit
  // checked below, so even a single document has to be divided.
  const documents = [400, 12_000, 1].map((count, id) => ({ id: String(id), anchors: passages(count) }));
  const matter = { schemaVersion: 1, id: 'old', name: '张某诉王某', documents, facts: passages(6000) };
  const changed = { ...matter, name: '王某诉张某' };
  expect(connection.isConcernedBy(matter)).toBe(false);
  connection.send('case', matter);
  // Sent while the first version is still on its way, so it must queue behind it. The unrelated
  // event after it is not a case and goes out at once.
  connection.send('case', changed);
  connection.send('other', 'is not held up');
  expect(page.sent.at(-1)!.message).toContain('is not held up');
  await settle();
  takeAll();
  // Exactly two entries: the pieces that go ahead never reach a listener on their own.
  expect(told).toEqual([matter, changed]);
  expect(connection.isConcernedBy(matter)).toBe(true);
  const longest = () => Math.max(...page.sent.map(({ message }) => message.length));
  expect(longest()).toBeLessThan(1_500_000);

  // Neither does a long statement that is imported later, and nothing else is said again.
  const before = page.sent.length;
  const [first, ...others] = documents;
  const statement = { id: 'statement', anchors: passages(12_000) };
  // The statement is put in second place, so the documents after it move up by one, and the first
  // one changes a field. None of that may cause their passages to be sent again.
  const grown = { ...changed, documents: [{ ...first!, status: 'ready' }, statement, ...others] };
  connection.send('case', grown);
  await settle();
  takeAll();
  expect(told.at(-1)).toEqual(grown);
  expect(longest()).toBeLessThan(1_500_000);
  const said = page.sent.slice(before).reduce((sum, { message }) => sum + message.length, 0);
  // Leaves a tenth of the statement's own size for everything else, far less than the other large
  // document needs.
  expect(said).toBeLessThan(1.1 * JSON.stringify(statement).length);
});

test('a case travels whole once, then as what changed in it, and both ends forget the same one', async () => {
  const { connection, page } = await connect();
  const { told, takeAll } = listen(page);
  const send = (matter: unknown): number => {
    connection.send('case', matter);
    // Cases of this size aren't divided, so the message is there as soon as `send` returns.
    takeAll();
    expect(told.at(-1)).toEqual(matter);
    return page.sent.at(-1)!.message.length;
  };

  // One hundred texts of 300 characters make 30,000, the least a whole case can measure here.
  const documents = Array.from({ length: 100 }, (_, id) => ({ id: String(id), anchors: ['五千元'.repeat(100)] }));
  const matter = { schemaVersion: 1, id: 'first', name: '张某诉王某', documents };
  expect(send(matter)).toBeGreaterThan(30_000);
  const changed = { ...matter, name: '王某诉张某', documents: documents.with(7, { id: '7', anchors: [] }) };
  expect(send(changed)).toBeLessThan(200);
  for (let id = 2; id <= 5; id++) send({ ...matter, id: String(id) });
  // Four other cases came in between and the first is still held. The limit is wider than before
  // because document 7 gets its 300 characters back.
  expect(send(matter)).toBeLessThan(2000);
  for (let id = 6; id <= 10; id++) send({ ...matter, id: String(id) });
  // After five others it has been forgotten and travels whole. The page must have dropped the same
  // case at the same time, or it could not rebuild what it is sent.
  expect(send(matter)).toBeGreaterThan(30_000);
});

test('a state is not sent for an answer that grows beyond what its row shows', async () => {
  const { sent, publish } = await connect();
  const session = { id: 's', title: 'Lease', updatedAt: '', status: 'running', hasUnseenUpdate: false };
  // 450 characters, more than a row shows. The second preview differs only after that point, so
  // for a page just the revision has changed and nothing is sent. The third differs at the start.
  const answer = 'word '.repeat(90);
  for (const preview of [answer, `${answer} and more`, 'Another']) {
    const workspace = { id: 'w', name: 'Case', path: '/case', lastOpenedAt: '', sessions: [{ ...session, preview }] };
    publish({ workspaces: [{ ...workspace, kind: 'primary' }] });
    await settle();
  }
  const changes = sent().map(({ change }) => Object.keys((change as { fields?: object }).fields ?? {}));
  // The first message carries the state whole and has no `fields`. One change remains for the two
  // later states.
  expect(changes.slice(1)).toEqual([['workspaces', 'revision']]);
});
