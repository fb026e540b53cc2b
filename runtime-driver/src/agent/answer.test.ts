/*
 * Feeds a made-up stream through `receiveAnswer` and checks what is left in the answer object that
 * it fills in place.
 */
import type { LanguageModelV3StreamPart } from '@ai-sdk/provider';
import { expect, test } from 'vitest';
import type { ModelRequest, ResolvedModel } from '../internal.ts';
import { emptyAnswer, receiveAnswer } from './answer.ts';

test('a search that the service has carried out itself is no call for the agent', async () => {
  const usage = { inputTokens: {}, outputTokens: {} };
  const parts = [
    { type: 'tool-call', toolCallId: 's1', toolName: 'web_search', input: '{}', providerExecuted: true },
    { type: 'tool-result', toolCallId: 's1', toolName: 'web_search', result: 'Found.' },
    { type: 'text-delta', id: 't', delta: 'The court sits in Leeds.' },
    { type: 'finish', finishReason: { unified: 'stop' }, usage },
  ] as unknown as LanguageModelV3StreamPart[];
  async function* stream() {
    yield* parts;
  }
  const answer = emptyAnswer();
  await receiveAnswer({ stream } as unknown as ResolvedModel, {} as ModelRequest, answer, () => {});
  // The array must match in length too, so a kept call would fail here; it would also turn "stop"
  // into "toolUse". The text part exists without a `text-start`, since the first delta opens it.
  expect(answer).toMatchObject({ parts: [{ type: 'text', text: 'The court sits in Leeds.' }], stopReason: 'stop' });
});
