/*
 * Checks which composer texts are run as commands, with which parts, and which texts get a hint
 * about an incomplete command.
 */
import { expect, test } from 'vitest';
import { incompleteComposerCommandMessage, parseComposerCommand } from './parse-composer-command.ts';

// Rows with `undefined` aren't run as commands. Only the first colon separates provider from
// model, so `openai:gpt:4` keeps `gpt:4` as its model.
test.each([
  [' /status ', { type: 'status' }],
  ['/status of the claim', undefined],
  ['/Status', undefined],
  ['/compact', { type: 'compact' }],
  ['/compact  keep   dates', { type: 'compact', customInstructions: 'keep dates' }],
  ['/name', undefined],
  ['/thinking high now', { type: 'thinking', thinkingLevel: 'high' }],
  ['/model openai gpt 4', { type: 'model', provider: 'openai', modelId: 'gpt 4' }],
  ['/model openai:gpt:4', { type: 'model', provider: 'openai', modelId: 'gpt:4' }],
  ['/model gpt', undefined],
  ['/model :gpt', undefined],
  ['/model openai:', undefined],
  ['/models', undefined],
])('%j', (text, command) => {
  expect(parseComposerCommand(text)).toEqual(command);
});

test('only a text that begins with a known command gets a hint', () => {
  expect(incompleteComposerCommandMessage(' /login now')).toMatch(/^Choose a provider/);
  for (const text of ['/loginx', 'see /login', '/constructor', '']) {
    // The second argument names the text that failed.
    expect(incompleteComposerCommandMessage(text), text).toBeUndefined();
  }
});
