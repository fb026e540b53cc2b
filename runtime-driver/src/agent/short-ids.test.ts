/*
 * Sends a scripted answer through the model wrapper and checks both directions: which identifiers
 * reach the model short, and what its short ones become in texts and tool calls. `ask` streams the
 * same answer in five piece lengths and gathers the different results. Each request learns its
 * identifiers anew from its own prompt, so the tests of answers and calls put `known` first. The
 * last test checks the passage codes by themselves.
 */
import type { LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import { expect, test } from 'vitest';
import type { ModelRequest, ResolvedModel } from '../internal.ts';
import { codeOf } from './passage-codes.ts';
import { withShortIds } from './short-ids.ts';

const contract = '6ff932f2-0d59-4080-8a41-18af7305c5ce';
const letter = 'b94e703a-11f2-4c1e-9d0e-0f6f6b1f3a11';
/** A file, which has no passages of its own. */
const file = '3bec62f8-5b1e-4c1e-9d0e-0f6f6b1f3a11';
const first = codeOf(1, contract);
const second = codeOf(2, letter);
/** Begins as the contract does. */
const twin = '6ff932f2-aaaa-4080-8a41-18af7305c5ce';
/**
 * Starts with eight decimal digits, so its short form keeps four characters more: `20250815-0d59`.
 */
const date = '20250815-0d59-4080-8a41-18af7305c5cf';
/** Of papers and of the lawyer. */
const envelopes =
  '9C3B2E1F-5A2B-4C0D-8E11-AB12CD34EF56, 20240131-5A2B-4C0D-8E11-AB12CD34EF56, 9c3b2e1f-5a2b-4c0d-8e11-ab12cd34ef57';

/** What the model is sent, and what comes of its answer, which arrives in pieces of each length. */
async function ask(prompt: LanguageModelV3Prompt, answer: string, end?: Error, input = '{}') {
  let sent: LanguageModelV3Prompt = [];
  // A set, so that equal results leave one entry: expecting a single text also proves that it
  // doesn't matter where the pieces are cut.
  const heard = new Set<string>();
  const inputs = new Set<string>();
  for (const length of [1, 2, 3, 7, 1000]) {
    const stream = async function* (request: ModelRequest): AsyncGenerator<LanguageModelV3StreamPart> {
      sent = request.prompt;
      for (let at = 0; at < answer.length; at += length) {
        yield { type: 'text-delta', id: '1', delta: answer.slice(at, at + length) };
      }
      // Comes after the last piece but before `text-end`, so what is still held back can come out
      // only where the error is caught.
      if (end) throw end;
      yield { type: 'text-end', id: '1' };
      for (const toolName of ['bash', 'read_source']) yield { type: 'tool-call', toolCallId: '1', toolName, input };
    };
    const model = withShortIds({ stream } as unknown as ResolvedModel, (name) => name === 'read_source');
    let text = '';
    try {
      for await (const part of model.stream({ prompt } as ModelRequest)) {
        if (part.type === 'text-delta') text += part.delta;
        if (part.type === 'tool-call') inputs.add(`${part.toolName} ${part.input}`);
      }
    } catch (error) {
      expect(error).toBe(end);
    }
    heard.add(text);
  }
  return { sent, heard: [...heard], inputs: [...inputs] };
}

const question = (text: string) => ({ role: 'user' as const, content: [{ type: 'text' as const, text }] });
const result = (toolName: string, value: string) => ({
  role: 'tool' as const,
  content: [{ type: 'tool-result' as const, toolCallId: '1', toolName, output: { type: 'text' as const, value } }],
});
/**
 * Order counts: the contract takes `6ff932f2`, so its twin, which comes later with the same
 * beginning, gets no short form and stays whole. The last identifier is told by `fileId` alone,
 * without a passage, which decides how a code behind it is read.
 */
const known: LanguageModelV3Prompt = [
  question(`[[${contract}-1]] [[${letter}-2]] [[${twin}-3]] [[${date}-4]] {"fileId":"${file}"}`),
];

// Here the twin stands first, in the system message, and takes `6ff932f2`, so the contract stays
// long. The `artifactId` from `read_source` is learned, but the `id` quoted inside its text has
// backslashes before its quotes and doesn't fit. `weather` isn't the program's tool, so its result
// teaches nothing.
test('what the program has named is short from there on, but not where it leads to a place on the disk', async () => {
  const prompt: LanguageModelV3Prompt = [
    { role: 'system', content: `{"id":"${twin}"} corvelane-file:${file}:${letter}, /cases/${file}/a, ${file}.pdf` },
    { role: 'assistant', content: [{ type: 'reasoning', text: letter }] },
    question(`${letter}-7 ${contract}-1 [[${date}-4]] [[${contract}-1]]`),
    // Another answer's own numbers, quoted; and those of another program.
    result(
      'read_source',
      JSON.stringify({ artifactId: contract.replace('6', '7'), text: `{"id":"${date.replace('20', '21')}"}` }),
    ),
    result('weather', JSON.stringify({ id: contract.replace('6', '8'), fileId: contract.replace('6', '9') })),
    result('read', `${letter}-7`),
  ];
  const { sent } = await ask(prompt, '');
  const texts = sent.flatMap(({ content }) =>
    typeof content === 'string'
      ? content
      : content.map((part) =>
          'text' in part ? part.text : 'output' in part && 'value' in part.output && part.output.value,
        ),
  );
  expect(texts).toEqual([
    `{"id":"6ff932f2"} corvelane-file:3bec62f8:b94e703a, /cases/${file}/a, ${file}.pdf`,
    letter,
    `b94e703a-${codeOf(7, letter)} ${contract}-1 [[20250815-0d59-${codeOf(4, date)}]] [[${contract}-1]]`,
    JSON.stringify({ artifactId: '7ff932f2', text: `{"id":"${date.replace('20', '21')}"}` }),
    JSON.stringify({ id: contract.replace('6', '8'), fileId: contract.replace('6', '9') }),
    `${letter}-7`,
  ]);
});

test('numbers of papers and of the lawyer pass through both ways, letter by letter', async () => {
  const paper = JSON.stringify({ id: `${contract}-1`, text: `Envelope ID: ${envelopes}` });
  const prompt = [...known, question(`Put ${envelopes} into notes.md`), result('read_source', paper)];
  const input = JSON.stringify({ text: `Envelope ID: ${envelopes}` });
  const { sent, heard, inputs } = await ask(prompt, `It says "${envelopes}"; ${envelopes}`, undefined, input);
  expect(JSON.stringify(sent).split(envelopes).length - 1).toBe(2);
  expect(heard).toEqual([`It says "${envelopes}"; ${envelopes}`]);
  expect(inputs).toEqual([`bash ${input}`, `read_source ${input}`]);
});

test('a call names what the program knows, also at the beginning of a line', async () => {
  // In JSON the line break is written as a backslash and an `n`, and that `n` right before
  // `3bec62f8` would make it part of a word. So the arguments have to be parsed before they are
  // completed. Names of properties are completed like values.
  const written = { task: `读\n3bec62f8\n[[6ff932f2-${first}]]，D:\\new`, b94e703a: ['6ff932f2-ggg'] };
  const { inputs } = await ask(known, '', undefined, JSON.stringify(written));
  expect(inputs).toEqual([
    `bash ${JSON.stringify(written)}`,
    `read_source ${JSON.stringify({ task: `读\n${file}\n[[${contract}-1]]，D:\\new`, [letter]: ['6ff932f2-ggg'] })}`,
  ]);
});

// An open `[[` at the end is dropped with all behind it, since a last `-4` could have become
// `-42`. `see [3` has one bracket and nothing in it was completed, so it stays. `3bec62f8` with
// the contract's code leads to the contract's passage 1, because no passage of that file was told.
test.each([
  [
    `已付清[[6ff932f2-${first}]]。See B94E703A-${second.toUpperCase()}, be bad.`,
    `已付清[[${contract}-1]]。See ${letter}-2, be bad.`,
  ],
  [`[[6ff932f2-${first}, b94e703a-${second}]] ${twin}-3`, `[[${contract}-1, ${letter}-2]] ${twin}-3`],
  [`20250815 [[20250815-0d59-${codeOf(4, date)}]] 20250815-0d59`, `20250815 [[${date}-4]] ${date}`],
  [`[[3bec62f8-${first}]] [[3bec62f8-ggg]]`, `[[${contract}-1]] [[3bec62f8-ggg]]`],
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
  // Runs from 1 to 6000 without a gap, then to three far ones; 9,999,999 is the largest number of
  // seven digits, as many as `wholeId` accepts.
  const numbers = [...Array(6000).keys(), 70_000, 1_200_000, 9_999_998].map((number) => number + 1);
  const codes = numbers.map((number) => codeOf(number, contract));
  expect(new Set(codes).size).toBe(codes.length);
  expect(codeOf(1, letter)).not.toBe(codes[0]);
  for (let at = 1; at < 4000; at++) {
    expect(Array.from(codes[at]!).some((letter, place) => letter === codes[at - 1]![place])).toBe(false);
  }
});
