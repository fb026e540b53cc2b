import { failureText } from './open-database.ts';
import { GraphDatabase, IncomingWrite, type SendPieces } from './graph-database.ts';
import type { GraphWorkerMessage, GraphWorkerReply } from './messages.ts';

/** The program that keeps the cases of one owner: it answers one request after the other until its connection ends. */

const [, , path] = process.argv;
if (!path || !process.send) throw new Error('案件图进程缺少启动参数');

const database = new GraphDatabase(path, (from) => {
  post({ restoredFrom: from.toISOString() }).catch(console.error);
});
/** What has come ahead of requests. */
const ahead = new Map<number, IncomingWrite>();
const endDelayMs = 10;

const post = (reply: GraphWorkerReply) =>
  new Promise<void>((resolve) => {
    // Nobody is there any more when this fails, and then the connection's end is on its way.
    if (process.connected) process.send!(reply, undefined, {}, () => resolve());
    else resolve();
  });

async function answer({ id, method, args }: Extract<GraphWorkerMessage, { method: string }>): Promise<void> {
  const incoming = ahead.get(id) ?? new IncomingWrite();
  ahead.delete(id);
  const send: SendPieces = (pieces) => post({ id, pieces });
  const [first, second, third] = args as [never, never, never];
  const requests: Record<string, () => Promise<unknown>> = {
    create: () => database.create(),
    isEmpty: () => database.isEmpty(),
    readCase: () => database.readCase(first, second, third, send),
    readMatter: () => database.readMatter(first, send),
    listMatters: () => database.listMatters(),
    putCase: () => database.putCase(first, incoming),
    receipt: () => database.receipt(first, second),
    getLayout: () => database.getLayout(first),
    saveLayout: () => database.saveLayout(first, second),
    close: () => database.close(),
  };
  try {
    const request = Object.hasOwn(requests, method) ? requests[method] : undefined;
    if (!request) throw new Error('无效的案件图命令');
    await post({ id, result: await request() });
    // Whoever reads a case is likely to save it soon.
    if (method === 'readCase') await database.prepareWrite(first);
    if (method === 'close') setTimeout(() => process.exit(), endDelayMs);
  } catch (error) {
    await post({ id, error: failureText(error) });
  }
}

let last = Promise.resolve();

process.on('message', (message: GraphWorkerMessage) => {
  if ('pieces' in message) ahead.set(message.id, (ahead.get(message.id) ?? new IncomingWrite()).add(message.pieces));
  else last = last.then(() => answer(message));
});

// Also when the application was killed. Writes that were asked for by then are carried out. Whoever removes the data of a
// program that has ended doesn't want them back.
process.on('disconnect', () => {
  last = last.then(() => database.close({ bringsBack: false })).then(() => process.exit());
});
