/*
 * Checks where a long conversation is cut, and what is left of it once it has been cut twice.
 * `conversation` builds the entries with speaking ids such as `call 1-53`, turn before step, so
 * that the expected places can be read off. A turn with `isOpen` has no final answer, which leaves
 * its question waiting.
 */
import { expect, test } from 'vitest';
import type { SessionEntry } from '../sessions/entries.ts';
import { contextOf } from './conversation.ts';
import { planShortening } from './shortening.ts';

const model = { provider: 'test', modelId: 'scripted', stopReason: 'stop' } as const;

/** A conversation in which every word takes about one token: a question, and the steps of the work on it. */
function conversation(turns: readonly { steps: number; isOpen?: boolean }[]): SessionEntry[] {
  const entries: SessionEntry[] = [];
  const add = (id: string, message: object) =>
    entries.push({ type: 'message', id, parentId: null, timestamp: '', message } as SessionEntry);
  for (const [turn, { steps, isOpen }] of turns.entries()) {
    add(`question ${turn}`, { role: 'user', text: 'What now?' });
    for (let step = 0; step < steps; step++) {
      const call = { type: 'toolCall', id: `${turn}-${step}`, name: 'read', arguments: '{}' };
      add(`call ${turn}-${step}`, { role: 'assistant', ...model, content: [call] });
      const output = { content: [{ type: 'text', text: 'rent '.repeat(1000) }] };
      add(`result ${turn}-${step}`, { role: 'toolResult', callId: call.id, toolName: 'read', isError: false, output });
    }
    if (!isOpen) add(`answer ${turn}`, { role: 'assistant', ...model, content: [{ type: 'text', text: 'This.' }] });
  }
  return entries;
}

test.each([
  ['before a question', [{ steps: 10 }, { steps: 15 }, { steps: 9 }], 'question 2', []],
  ['before the question that is worked on', [{ steps: 20 }, { steps: 30, isOpen: true }], 'question 1', []],
  ['inside work that alone fills the window', [{ steps: 5 }, { steps: 70, isOpen: true }], 'call 1-53', ['question 1']],
])('the conversation is cut %s', (_, turns, firstKeptId, askedIds) => {
  // With this window the kept part may reach 40,000 tokens until a place to begin is found, then
  // 20,000. Thirty open steps fit the first limit, so the cut falls at `question 1`. Seventy
  // don't, so it falls inside the work: the last 17 steps stay, from `call 1-53`, and the question
  // is kept by its id.
  expect(planShortening(conversation(turns), 100_000, 2000, 5000)).toMatchObject({ firstKeptId, askedIds });
});

test('what was summed up stays away when later minutes begin behind a question that had outlived it', () => {
  const entries = conversation([{ steps: 3, isOpen: true }, { steps: 3 }, { steps: 1 }]);
  const minutes = (id: string, firstKeptId: string, askedIds: string[]): SessionEntry => {
    const place = { id, parentId: null, timestamp: '' };
    return { ...place, type: 'compaction', summary: id, firstKeptId, askedIds, tokensBefore: 0 };
  };
  const end = entries.findIndex(({ id }) => id === 'answer 1');
  const first = minutes('first', 'call 1-2', ['question 0', 'question 1']);
  // The first minutes come while turn 1 is still being worked on and take away `call 1-0` and
  // `call 1-1`. The second begin at `question 1`, which lies before those two, yet they must not
  // return.
  const branch = [...entries.slice(0, end), first, ...entries.slice(end), minutes('second', 'question 1', [])];
  expect(contextOf(branch).map(({ id }) => id)).toEqual([
    'second',
    'question 1',
    'call 1-2',
    'result 1-2',
    'answer 1',
    ...['question 2', 'call 2-0', 'result 2-0', 'answer 2'],
  ]);
});
