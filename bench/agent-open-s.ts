import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StoredMessage } from '../runtime-driver/src/sessions/entries.ts';
import { Pictures } from '../runtime-driver/src/sessions/pictures.ts';
import { SessionFile } from '../runtime-driver/src/sessions/session-file.ts';
import { transcriptOf } from '../runtime-driver/src/sessions/transcript.ts';

/** Reading a thread of 20,000 entries and 45 MB until its transcript can be shown. */
export async function measure(): Promise<number> {
  const path = join(tmpdir(), `corvelane-bench-${process.pid}.jsonl`);
  const file = SessionFile.create(path, { id: 'bench', cwd: '/' });
  for (let turn = 0; turn < 5000; turn++) for (const message of turnOf(turn)) file.append({ type: 'message', message });
  file.release();
  const before = performance.now();
  const opened = await SessionFile.open(path);
  const items = transcriptOf(opened.branch(), new Pictures('/nowhere'));
  const seconds = (performance.now() - before) / 1000;
  await rm(path);
  if (items.length !== 20_000) throw new Error(`The transcript has ${items.length} rows.`);
  return seconds;
}

function turnOf(turn: number): StoredMessage[] {
  const callId = `call-${turn}`;
  const model = { provider: 'bench', modelId: 'bench' };
  const call = { type: 'toolCall' as const, id: callId, name: 'read', arguments: '{"path":"lease.txt"}' };
  return [
    { role: 'user', text: `Question ${turn}` },
    { role: 'assistant', ...model, stopReason: 'toolUse', content: [{ type: 'text', text: 'I look it up.' }, call] },
    {
      role: 'toolResult',
      callId,
      toolName: 'read',
      isError: false,
      output: { content: [{ type: 'text', text: 'The tenant pays on the first day. '.repeat(200) }] },
    },
    {
      role: 'assistant',
      ...model,
      stopReason: 'stop',
      content: [{ type: 'text', text: 'The rent is due on the first day of the month. '.repeat(20) }],
    },
  ];
}
