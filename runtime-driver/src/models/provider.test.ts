/*
 * Checks how `readListedModel` tells from an id, or from what a service lists, whether a model
 * sees pictures.
 */
import { expect, test } from 'vitest';
import { readListedModel } from './listed-model.ts';

test.each([
  ['a known model behind another address', { id: 'some-reseller/Kimi-K2.6' }, true],
  ['a known one without eyes', { id: 'deepseek-v4-pro' }, false],
  ['one that nobody knows', { id: 'assistant-large' }, undefined],
  ['one whose service lists what it takes', { id: 'a', architecture: { input_modalities: ['text'] } }, false],
  ['one whose service lists what it can do', { id: 'a', type: 'llm', capabilities: { vision: true } }, true],
  ['one that its server calls a plain one', { id: 'a', type: 'llm' }, false],
])('whether %s sees pictures', (_, entry, sees) => {
  // An expected `undefined` stands for "nobody knows" and must not turn into `false`, which would
  // withhold pictures.
  expect(readListedModel(entry)?.images).toBe(sees);
});
