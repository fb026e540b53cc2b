import type { LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import { expect, test } from 'vitest';
import type { ModelRequest, ResolvedModel } from '../internal.ts';
import { codeOf, numberOf } from './passage-codes.ts';
import { withShortIds } from './short-ids.ts';

const contract = '6ff932f2-0d59-4080-8a41-18af7305c5ce';
const letter = 'b94e703a-11f2-4c1e-9d0e-0f6f6b1f3a11';
/** A file, which has no passages of its own. */
const file = '3bec62f8-5b1e-4c1e-9d0e-0f6f6b1f3a11';
const first = codeOf(1, contract);
const second = codeOf(2, letter);
/** Begins as the contract does. */
const twin = '6ff932f2-aaaa-4080-8a41-18af7305c5ce';
const date = '20250815-0d59-4080-8a41-18af7305c5cf';

/** What the model is sent, and what comes of its answer, which arrives in pieces of each length. */
async function ask(prompt: LanguageModelV3Prompt, answer: string, end?: Error) {
  let sent: LanguageModelV3Prompt = [];
  const heard = new Set<string>();
  for (const length of [1, 2, 3, 7, 1000]) {
    const stream = async function* (request: ModelRequest): AsyncGenerator<LanguageModelV3StreamPart> {
      sent = request.prompt;
      for (let at = 0; at < answer.length; at += length) {
        yield { type: 'text-delta', id: '1', delta: answer.slice(at, at + length) };
      }
      if (end) throw end;
      yield { type: 'text-end', id: '1' };
      for (const toolName of ['bash', 'read_source'])
        yield { type: 'tool-call', toolCallId: '1', toolName, input: `{"id":"6ff932f2-${first}"}` };
    };
    const model = withShortIds({ stream } as unknown as ResolvedModel);
    let text = '';
    const inputs: string[] = [];
    try {
      for await (const part of model.stream({ prompt } as ModelRequest)) {
        if (part.type === 'text-delta') text += part.delta;
        if (part.type === 'tool-call') inputs.push(part.input);
      }
    } catch (error) {
      expect(error).toBe(end);
    }
    if (!end) expect(inputs).toEqual([`{"id":"6ff932f2-${first}"}`, `{"id":"${contract}-1"}`]);
    heard.add(text);
  }
  return { sent, heard: [...heard] };
}

const known: LanguageModelV3Prompt = [
  { role: 'user', content: [{ type: 'text', text: `${contract}-1 ${letter}-7 ${twin}-3 ${date}-4 ${file}` }] },
];

test('identifiers are short for the model, but not where they lead to a place on the disk or could be mistaken', async () => {
  const result = (toolName: string) => ({
    type: 'tool-result' as const,
    toolCallId: '1',
    toolName,
    output: { type: 'text' as const, value: `{"id":"${letter}-300"}` },
  });
  const { sent } = await ask(
    [
      { role: 'system', content: `corvelane-file:${contract}:${letter}, /cases/${contract}/a, ${letter}.pdf` },
      ...known,
      { role: 'assistant', content: [{ type: 'reasoning', text: letter }] },
      { role: 'tool', content: [result('read_source'), result('read')] },
    ],
    '',
  );
  expect(sent).toMatchObject([
    { content: `corvelane-file:6ff932f2:b94e703a, /cases/${contract}/a, ${letter}.pdf` },
    {
      content: [
        { text: `6ff932f2-${first} b94e703a-${codeOf(7, letter)} ${twin}-3 20250815-0d59-${codeOf(4, date)} 3bec62f8` },
      ],
    },
    { content: [{ text: letter }] },
    {
      content: [
        { output: { value: `{"id":"b94e703a-${codeOf(300, letter)}"}` } },
        { output: { value: `{"id":"${letter}-300"}` } },
      ],
    },
  ]);
});

test.each([
  [
    `已付清[[6ff932f2-${first}]]。See B94E703A-${second.toUpperCase()}, be bad.`,
    `已付清[[${contract}-1]]。See ${letter}-2, be bad.`,
  ],
  [`[[6ff932f2-${first}, b94e703a-${second}]] ${twin}-3`, `[[${contract}-1, ${letter}-2]] ${twin}-3`],
  [`20250815 [[20250815-0d59-${codeOf(4, date)}]] 20250815-0d59`, `20250815 [[${date}-4]] ${date}`],
  [`[[3bec62f8-${first}]] [[3bec62f8-${second}]]`, `[[${contract}-1]] [[3bec62f8-${second}]]`],
  // A clause's number is no passage, and nobody has told of the last one.
  [
    '[[6ff932f2-22]] [[0a1b2c3d-ggg]] x6ff932f2 abcdefabcdef',
    '[[6ff932f2-22]] [[0a1b2c3d-ggg]] x6ff932f2 abcdefabcdef',
  ],
  // Cut off: what is there names another passage, or will.
  [`付款[[6ff932f2-${first}]][[6ff932f2-g`, `付款[[${contract}-1]]`],
  [`付款[[${contract}-4`, '付款'],
  [`付款【6ff932f2-${first}`, '付款'],
  ['see [3', 'see [3'],
])('an answer with short identifiers: %s', async (answer, expected) => {
  expect((await ask(known, answer)).heard).toEqual([expected]);
  expect((await ask(known, answer, new Error('stopped'))).heard).toEqual([expected]);
});

test('every number has a code of its own, which shares no place with that of its neighbour', () => {
  const numbers = [...Array(6000).keys(), 70_000, 1_200_000, 9_999_998].map((number) => number + 1);
  const codes = numbers.map((number) => codeOf(number, contract));
  expect(new Set(codes).size).toBe(codes.length);
  expect(codes.map((code) => numberOf(code, contract))).toEqual(numbers);
  expect(codeOf(1, letter)).not.toBe(codes[0]);
  for (let at = 1; at < 4000; at++) {
    expect(Array.from(codes[at]!).some((letter, place) => letter === codes[at - 1]![place])).toBe(false);
  }
});
