/*
 * Pins down what a model is told about wrong tool arguments, which slips are mended silently, and
 * how raw argument text is parsed. The schemas built at the top feed the first table; the later
 * tests bring their own input.
 */
import { expect, test } from 'vitest';
import type { ToolDefinition } from '../types.ts';
import { readArguments } from '../sessions/transcript.ts';
import { checkArguments } from './tool-arguments.ts';

/**
 * Closed objects: a member that isn't listed counts as a mistake.
 */
const only = (properties: object, required: string[]) => ({
  type: 'object',
  additionalProperties: false,
  properties,
  required,
});
const text = { type: 'string' };
/**
 * The constant `op` tells the two shapes apart, so mistakes can be reported for the meant one
 * alone.
 */
const changes = {
  type: 'array',
  items: {
    oneOf: [
      only({ op: { const: 'create' }, title: text, date: text }, ['op', 'title']),
      only({ op: { const: 'remove' }, id: text, by: { anyOf: [text, { type: 'integer' }] } }, ['op', 'id']),
    ],
  },
};
const tool = { name: 'apply', parameters: only({ changes, reason: text }, ['reason']) } as unknown as ToolDefinition;

// In the last case "delete" fits neither shape, so both allowed values are named and the missing
// title isn't.
test.each([
  [{ changes: [] }, ['as a whole: Instance does not have required property "reason".']],
  [
    {
      reason: 1,
      changes: [
        { op: 'remove', id: 'a', why: 'x' },
        { op: 'create', date: 2 },
      ],
      force: true,
    },
    [
      'at "changes/0": There is no "why" here.',
      'at "changes/1": Instance does not have required property "title".',
      'at "changes/1/date": Instance type "number" is invalid. Expected "string".',
      'at "reason": Instance type "number" is invalid. Expected "string".',
      'as a whole: There is no "force" here.',
    ],
  ],
  [
    {
      reason: '',
      changes: [
        { op: 'delete', id: 'a' },
        { op: 'remove', id: 'a', by: 1 },
      ],
    },
    ['at "changes/0/op": Instance does not match "create".', 'at "changes/0/op": Instance does not match "remove".'],
  ],
])('every mistake is told with its place: %j', async (input, expected) => {
  // Should the check pass by mistake, its result becomes a string too, and the comparison fails.
  const error = await checkArguments(tool, input).then(String, ({ message }: Error) => message);
  // The first mistake shares its line with the introduction; the last line is the request to
  // correct, dropped below.
  const [first, ...others] = error.split('\n');
  expect([first!.replace("The arguments of apply don't fit ", ''), ...others.slice(0, -1)]).toEqual(expected);
});

test('what a careless model meant counts where it is plain', async () => {
  const parameters = only({ path: text, limit: { type: 'integer' }, names: { type: 'array', items: text } }, ['path']);
  const read = { name: 'read', parameters } as unknown as ToolDefinition;
  // The schema decides: "12" stays text for `path`, while "10" becomes a number for `limit`.
  expect(await checkArguments(read, { path: '12', limit: '10', names: '["a"]' })).toEqual({
    path: '12',
    limit: 10,
    names: ['a'],
  });
  // Null counts as left out only where the member is optional.
  expect(await checkArguments(read, { path: 'a', limit: null, names: null })).toEqual({ path: 'a' });
  await expect(checkArguments(read, { path: null, limit: 'ten' })).rejects.toThrow('at "path"');
});

// Text broken off halfway comes back unchanged as a string, which `checkArguments` refuses.
test.each([
  ['lines as they are', '{"content":"one\n\ttwo \\"three\\""}', { content: 'one\n\ttwo "three"' }],
  ['a text within the text', JSON.stringify('{"path":"a"}'), { path: 'a' }],
  ['half a call', '{"content":"one\ntwo', '{"content":"one\ntwo'],
])('arguments are read that are written as %s', (_how, written, expected) => {
  expect(readArguments(written)).toEqual(expected);
});
