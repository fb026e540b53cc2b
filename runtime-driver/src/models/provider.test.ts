import { expect, test } from 'vitest';
import { unknownModel } from './provider.ts';

test.each([
  ['office-vision', true],
  ['some-org/writer2.5-VL-72B-Instruct', true],
  ['writer-4.5v-flash', true],
  ['writer-omni', true],
  ['writer-72b', false],
  ['writer3v2', false],
  ['evlogger', false],
])('the name %s tells whether the model sees pictures', (id, sees) => {
  expect(unknownModel(id).images).toBe(sees);
});
