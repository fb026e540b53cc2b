import type { StoredMessage } from '../runtime-driver/src/sessions/entries.ts';
import type { SessionFile } from '../runtime-driver/src/sessions/session-file.ts';

interface Texts {
  /** What the agent's tool found. */
  found: string;
  answer: string;
}

/** Writes turns of four rows each into a thread: a question, a tool's work and two messages of the agent. */
export function writeTurns(file: SessionFile, count: number, textsOf: (turn: number) => Texts): void {
  for (let turn = 0; turn < count; turn++) {
    for (const message of messagesOf(turn, textsOf(turn))) file.append({ type: 'message', message });
  }
  file.release();
}

function messagesOf(turn: number, { found, answer }: Texts): StoredMessage[] {
  const model = { provider: 'bench', modelId: 'bench' };
  const callId = `call-${turn}`;
  const call = { type: 'toolCall' as const, id: callId, name: 'read', arguments: '{"path":"lease.txt"}' };
  const output = { content: [{ type: 'text' as const, text: found }] };
  return [
    { role: 'user', text: `Question ${turn}: can the landlord forfeit?` },
    { role: 'assistant', ...model, stopReason: 'toolUse', content: [{ type: 'text', text: 'I look it up.' }, call] },
    { role: 'toolResult', callId, toolName: 'read', isError: false, output },
    { role: 'assistant', ...model, stopReason: 'stop', content: [{ type: 'text', text: answer }] },
  ];
}
