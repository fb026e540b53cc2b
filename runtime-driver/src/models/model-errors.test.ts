/*
 * Runs the streaming client against a small HTTP server on this computer and checks what its
 * caller gets for answers, refusals and broken streams. Nearly every test hands a canned body to
 * `ask`, which starts a server for that one request, reads the parts of `streamAnswer` and returns
 * either the words said or the error thrown. Tables hold the bodies beside what is expected: an
 * array stands for an answer that came through, an object for the fields of a `ModelError`. The
 * last test needs no server and hands a made-up network error straight to `toModelError`.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { LanguageModelV3Prompt } from '@ai-sdk/provider';
import { expect, test, vi } from 'vitest';
import type { ModelError } from '../internal.ts';
import { streamAnswer } from './answer-stream.ts';
import { toModelError } from './model-errors.ts';
import type { WireForm } from './provider-table.ts';
import { unknownModel } from './provider.ts';
import type { Provider } from './provider.ts';

/** What the services really answer, each in its own form. */

const question: LanguageModelV3Prompt = [{ role: 'user', content: [{ type: 'text', text: 'Who pays?' }] }];

/**
 * Returns the error instead of throwing it, so that a test can compare either outcome, and an
 * answer where a failure was expected shows up as an array. Without a `status` the body goes out
 * as a stream with 200. With `elsewhere` the local server still starts, but the provider's address
 * points away from it.
 */
async function ask(
  answer: { status?: number; body: string; form?: WireForm; isCut?: boolean },
  prompt: LanguageModelV3Prompt = question,
  elsewhere?: string,
): Promise<string[] | ModelError> {
  const server = createServer((incoming, response) => {
    // The end of a request is only told once its body has been read: without `resume()` this
    // handler would never answer.
    incoming.resume().on('end', () => {
      // A body with a status is labelled JSON even where it is a web page. That does no harm,
      // since `factsOf` knows a page by how its text begins and not by its header.
      const type = answer.status ? 'application/json' : 'text/event-stream';
      response.writeHead(answer.status ?? 200, { 'content-type': type });
      // Writing without an end leaves the transfer open. The connection is then destroyed, and the
      // 20 ms give the words time to arrive first, so that the client sees a whole body and a
      // broken connection after it.
      if (answer.isCut) response.write(answer.body, () => setTimeout(() => response.destroy(), 20));
      else response.end(answer.body);
    });
  });
  // Port 0 lets the system choose a free one, which is only known once the server listens; the
  // address below must therefore be read after this line.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const baseUrl = elsewhere ?? `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  // The kind `custom` shapes the expected sentences: such a provider is told to check its address,
  // and may be told to switch on tool calling in its server. The key is not empty, so a refused
  // key reads "doesn't accept the key" and not "asks for a key".
  const provider = {
    ...({ id: 'office', name: 'Office', kind: 'custom', keySource: 'auth_file' } as const),
    ...{ baseUrl, form: answer.form ?? 'chat', connected: true, key: 'sk-key', models: [] },
  };
  // No tools are offered, yet the calls in the bodies below are expected to come through by name.
  const request = {
    prompt,
    ...{ tools: [], sessionId: 's', signal: new AbortController().signal },
  };
  const said: string[] = [];
  try {
    // Parts of other types are passed over. The reason for the end comes last, in its unified
    // name: a server's `eos` is expected as `stop`.
    for await (const part of streamAnswer(provider, unknownModel('m'), request)) {
      if (part.type === 'text-delta') said.push(part.delta);
      if (part.type === 'tool-call') said.push(`${part.toolName} ${part.input}`);
      if (part.type === 'finish') said.push(part.finishReason.unified);
    }
    return said;
  } catch (error) {
    // The cast checks nothing. Whatever was thrown is returned, and the comparison in the test has
    // to notice if it is no `ModelError`.
    return error as ModelError;
  } finally {
    // Closing alone would wait for connections that are still busy, such as that of a stream given
    // up halfway.
    server.closeAllConnections();
    server.close();
  }
}

/**
 * The usual envelope of an error. `more` puts codes and details beside the message, where
 * `reasonsIn` looks for them too; the result is text, so it can also be nested in another error as
 * `raw`.
 */
const inError = (message: string, more: object = {}) => JSON.stringify({ error: { message, ...more } });

// The last two messages match `BLIND` as well, since "image" and "support" stand close together.
// The words "format", "exceeds" and "size" match `ABOUT_ONE_PICTURE`, so only that picture is
// refused and the model doesn't count as blind.
test.each([
  ['unknown variant `image_url`, expected `text` at line 1 column 1234', true],
  ['No endpoints found that support image input', true],
  ['image input is not supported - hint: you may need to provide the mmproj', true],
  ['assistant-large is not a multimodal model', true],
  ['该模型不支持图片输入', true],
  ['Unsupported image format: image/heic', false],
  ['The image exceeds the supported size of 5 MB', false],
])('a picture is refused with “%s”: the model is blind: %s', async (message, isBlind) => {
  const file = { type: 'file' as const, mediaType: 'image/png', data: 'aGk=' };
  const answer = { status: 400, body: inError(message) };
  // The same refusal is given to a question with a picture and to one without. Only the first may
  // blame the model's sight, because `toModelError` asks `hasPictures` before it trusts the words.
  const [refused, plain] = [await ask(answer, [{ role: 'user', content: [file] }]), await ask(answer)] as ModelError[];
  expect(refused?.message.includes("can't see pictures")).toBe(isBlind);
  expect(plain?.message).not.toContain("can't see pictures");
});

// Some of these also name the length of the answer, such as "198000 + 32000 > 200000" with
// `max_tokens`. They match `ABOUT_ANSWERS`, and count as too long only because "input" or "prompt"
// matches `ABOUT_PROMPT` too.
test.each([
  "This model's maximum context length is 16384 tokens. However, your prompt exceeds this limit even without any output tokens.",
  'The decoder prompt (length 20011) is longer than the maximum model length of 16384.',
  '<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 30720]',
  'Prompt 超长',
  'prompt is too long: 208310 tokens > 200000 maximum',
  'input length and `max_tokens` exceed context limit: 198000 + 32000 > 200000, decrease input length or `max_tokens`',
  'The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).',
  'the request exceeds the available context size. try increasing the context size or enable context shift',
  'Invalid request: Your request exceeded model token limit: 262144 (requested: 300000)',
  'Input validation error: `inputs` must have less than 4097 tokens. Given: 5000',
  'Input validation error: `inputs` tokens + `max_new_tokens` must be <= 4096. Given: 5000 `inputs` tokens and 100 `max_new_tokens`',
])('too long: %s', async (message) => {
  expect(await ask({ status: 400, body: inError(message) })).toMatchObject({ kind: 'tooLong' });
});

/**
 * The waits can be followed by hand. A `retryDelay` of "34.5s" gives 34,500 ms. "7m12.5s" gives 7
 * × 60,000 + 12.5 × 1000 = 432,500 ms. "Too many tokens per minute" names no time, so
 * `waitNamedIn` falls back to 20,000 ms.
 */
const sentences: [name: string, status: number, body: string, expected: object][] = [
  [
    'too long, by its code alone',
    400,
    inError('Invalid parameter', { code: 'characters_too_long' }),
    { kind: 'tooLong' },
  ],
  [
    'too long, in what a reseller hands on',
    400,
    inError('Provider returned error', {
      code: 400,
      metadata: { raw: inError('This endpoint has a maximum context length of 8192 tokens.'), provider_name: 'X' },
    }),
    { kind: 'tooLong' },
  ],
  [
    'a wrong key, in a list and as a bad request',
    400,
    `[${inError('API key not valid. Please pass a valid API key.', { code: 400, status: 'INVALID_ARGUMENT' })}]`,
    { kind: 'account', message: "Office doesn't accept the key. Check it in the settings under Providers." },
  ],
  [
    'a limit for the minute that speaks of plan and billing',
    429,
    `[${inError('You exceeded your current quota, please check your plan and billing details.', {
      details: [{ '@type': 'type.googleapis.com/google.rpc.RetryInfo', retryDelay: '34.5s' }],
    })}]`,
    { kind: 'temporary', retryAfterMs: 34_500 },
  ],
  [
    'debts',
    400,
    inError('Access denied, please make sure your account is in good standing.', { code: 'Arrearage' }),
    { kind: 'account', message: expect.stringContaining('no credit left') as string },
  ],
  [
    'debts, as a missing right',
    403,
    inError('The request failed because your account has an overdue balance.', { code: 'AccountOverdueError' }),
    { kind: 'account', message: expect.stringContaining('no credit left') as string },
  ],
  [
    'a model too large for the computer',
    500,
    JSON.stringify({ error: 'model requires more system memory (41.5 GiB) than is available (14.9 GiB)' }),
    { kind: 'refused', message: 'Office has too little memory for the model "m". Choose a smaller one.' },
  ],
  ...[
    [400, 'registry.ollama.ai/library/gemma3:4b does not support tools'],
    [404, 'No endpoints found that support tool use. Try disabling "read".'],
    [400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'],
    [500, 'tools param requires --jinja flag'],
    [400, 'Function calling is not enabled for this model'],
  ].map(([status, said]): (typeof sentences)[number] => [
    `a model without tools: ${said}`,
    status as number,
    inError(said as string),
    { kind: 'refused', message: expect.stringContaining("can't use tools, so it can read no files.") as string },
  ]),
  [
    'a limit for the minute that counts tokens',
    429,
    inError('Too many tokens per minute, please wait before trying again.'),
    { kind: 'temporary', retryAfterMs: 20_000 },
  ],
  [
    'a limit whose end stands in words',
    429,
    inError('Rate limit reached. Please try again in 7m12.5s.'),
    { kind: 'temporary', retryAfterMs: 432_500 },
  ],
  [
    "a firm's budget that is used up",
    400,
    inError('Budget has been exceeded! Current cost: 10.2, Max budget: 10.0', { type: 'budget_exceeded' }),
    { kind: 'account', message: expect.stringContaining('takes no more requests from this account') as string },
  ],
  [
    "the page of a firm's filter",
    403,
    '<!DOCTYPE html><title>Access denied</title>',
    { kind: 'refused', message: expect.stringContaining('a web page came in place of its answer (403)') as string },
  ],
  [
    'a port for https that is spoken to in http',
    400,
    '<html><head><title>400 The plain HTTP request was sent to HTTPS port</title></head></html>',
    { kind: 'refused', message: expect.stringContaining('Check its address: http://127.0.0.1') as string },
  ],
  [
    'a gateway that takes less at once than the model',
    413,
    '<html><title>413 Request Entity Too Large</title></html>',
    { kind: 'tooLong' },
  ],
  [
    'a filter that refuses the question',
    400,
    inError('Content Exists Risk', { type: 'invalid_request_error' }),
    { kind: 'refused', message: expect.stringContaining('gave no answer because of its rules') as string },
  ],
  [
    'a reason for being out of order',
    503,
    inError('No channel is available for this model'),
    { kind: 'temporary', message: expect.stringContaining('It says: "No channel is available') as string },
  ],
];

// Many bodies fit several patterns, so these rows hold the order of the checks in `toModelError`.
// "Exceeded your current quota" would mean no credit, but a 429 with a `retryDelay` is settled
// before that. "Too many tokens" would mean too long, but a 429 is measured by `isTooMuchAtOnce`
// instead. The page with 413 is too long before anybody asks whether it is a page.
test.each(sentences)('%s', async (_name, status, body, expected) => {
  expect(await ask({ status, body })).toMatchObject(expected);
});

/**
 * One event of the chat form. The empty line ends it, and fields of `choice` win over the index 0
 * set here.
 */
const event = (choice: object) => `data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`;
/**
 * Half a sentence that changes its meaning if the rest is lost. Put first in a body, it makes
 * whatever follows happen in mid-answer.
 */
const said = event({ delta: { content: 'The accused is said to have' } });
/**
 * An event without words that gives a reason for the end; this is what tells a finished answer
 * from one that broke off.
 */
const end = (reason: string) => event({ delta: {}, finish_reason: reason });
/**
 * The sentence of `stoppedError` for an answer that had begun. A filter before the first word
 * gives the other one, "gave no answer".
 */
const incomplete = expect.stringContaining('because of its rules on content, so it is not complete') as string;

/**
 * The line between skipping and failing runs here. A complete event of the wrong shape is skipped
 * if a proper end follows, but one cut off inside its JSON fails the answer even though more words
 * and an end come after it. An empty `finish_reason` is no end, while a count of tokens followed
 * by `[DONE]` is one.
 */
const streams: [name: string, body: string, expected: unknown][] = [
  ['a whole answer', said + end('stop'), ['The accused is said to have', 'stop']],
  ['an end that has another name here', said + end('eos'), ['The accused is said to have', 'stop']],
  [
    'an event that nobody knows',
    `${said}data: {"choices":[{"delta":{"content":7}}]}\n\ndata: nonsense\n\n${end('stop')}`,
    ['The accused is said to have', 'stop'],
  ],
  [
    'half an event in its middle, where a "not" may have stood',
    `${said}data: {"choices":[{"delta":{"content":"not\n\n${event({ delta: { content: 'paid' } })}${end('stop')}`,
    { kind: 'temporary', message: 'Office broke off in the middle of the answer.' },
  ],
  [
    'reasons for an end in every event, but no end',
    event({ delta: { content: 'The accused' }, finish_reason: '' }),
    { kind: 'temporary' },
  ],
  [
    'no reason for its end, but a count',
    `${said}data: {"choices":[],"usage":{"prompt_tokens":9}}\n\ndata: [DONE]\n\n`,
    ['The accused is said to have', 'stop'],
  ],
  ['a filter', said + end('content_filter'), { kind: 'refused', message: incomplete }],
  ['a filter with a name of its own', said + end('sensitive'), { kind: 'refused', message: incomplete }],
  [
    'a filter before the first word',
    end('content_filter'),
    { message: expect.stringContaining('gave no answer because of its rules') as string },
  ],
  ['a server that gives up', said + end('insufficient_system_resource'), { kind: 'temporary' }],
  ['half a stream', said, { kind: 'temporary', message: 'Office broke off in the middle of the answer.' }],
  [
    'half an event',
    `${said}data: {"choi`,
    { kind: 'temporary', message: 'Office broke off in the middle of the answer.' },
  ],
  [
    'a limit for the minute that counts tokens, in mid-answer',
    `${said}data: ${inError('Rate limit reached on tokens per min: Limit 30000, Used 29000, Requested 2000. Please try again in 20s.', { type: 'tokens', code: 'rate_limit_exceeded' })}\n\n`,
    { kind: 'temporary', retryAfterMs: 20_000 },
  ],
  [
    'an overloaded server, in mid-answer',
    `${said}data: ${inError('Provider returned error', { code: 502 })}\n\n`,
    { kind: 'temporary' },
  ],
];

test.each(streams)('a stream with %s', async (_name, body, expected) => {
  const answer = await ask({ body });
  // An answer must be equal to the last piece, so lost or doubled words fail. Of an error only the
  // fields named in the row are compared.
  if (Array.isArray(expected)) expect(answer).toEqual(expected);
  else expect(answer).toMatchObject(expected as object);
});

/**
 * An event for the forms `messages` and `responses`, which carry their type inside the data.
 */
const typed = (type: string, fields: object = {}) => `data: ${JSON.stringify({ type, ...fields })}\n\n`;
/**
 * A whole chat answer without any `data:` before it, though `ask` still labels it as a stream.
 */
const message = (fields: object) => JSON.stringify({ choices: [{ message: fields, finish_reason: 'stop' }] });
/**
 * The arguments are JSON as text; one row below replaces them with an object and expects the same
 * call.
 */
const call = { name: 'read', arguments: '{"path":"a"}' };
/**
 * Written the way `ask` notes a call: the tool's name, a gap and the input. The `stop` only holds
 * the place of an end, which the test compares more loosely.
 */
const oneCall = ['read {"path":"a"}', 'stop'];

/** Words and calls that were left out because of something beside them. */
const sloppy: [name: string, form: WireForm, body: string, said: string[]][] = [
  [
    'fields of the wrong kind',
    'chat',
    event({ index: 1, delta: { role: 'model', content: 'He paid.', tool_calls: {} } }).replace(
      '{',
      '{"error":null,"created":"2026","usage":[],',
    ) + end('stop'),
    ['He paid.', 'stop'],
  ],
  [
    'lines without a gap',
    'chat',
    (said + end('stop')).replaceAll('\n\n', '\n'),
    ['The accused is said to have', 'stop'],
  ],
  ['a whole answer instead of a stream', 'chat', message({ content: 'He paid.' }), ['He paid.', 'stop']],
  ['a whole call instead of a stream', 'chat', message({ tool_calls: [{ id: 'a', function: call }] }), oneCall],
  [
    'arguments that are no text',
    'chat',
    event({ delta: { tool_calls: [{ index: 0, id: 'a', function: { ...call, arguments: { path: 'a' } } }] } }) +
      end('tool_calls'),
    oneCall,
  ],
  [
    'nothing counted, and a call that comes twice and has no end',
    'messages',
    typed('message_start', { message: { usage: null } }) +
      typed('content_block_start', {
        index: 0,
        content_block: { type: 'tool_use', name: 'read', input: { path: 'a' } },
      }) +
      typed('content_block_delta', { index: 0, delta: { type: 'input_json_delta', partial_json: call.arguments } }) +
      typed('message_delta', { delta: { stop_reason: 'tool_use' } }),
    oneCall,
  ],
  [
    'a call without an id and a state',
    'responses',
    typed('response.output_item.added', {
      output_index: 0,
      item: { type: 'function_call', call_id: 'a', name: 'read' },
    }) +
      typed('response.output_item.done', { output_index: 0, item: { type: 'function_call', call_id: 'a', ...call } }) +
      typed('response.completed', { response: {} }),
    oneCall,
  ],
];

test.each(sloppy)('nothing is lost of an answer with %s', async (_name, form, body, expected) => {
  const answer = await ask({ body, form });
  // The last entry is replaced by a pattern, because a call may end in `stop` or in `tool-calls`.
  // All before it must be equal, so a call that is sent twice may be reported only once.
  expect(answer).toEqual([...expected.slice(0, -1), expect.stringMatching(/^(stop|tool-calls)$/)]);
});

test('a connection that is cut behind the end costs nothing', async () => {
  // The reason for the end arrives before the cut, so the broken connection behind it must not
  // turn a complete answer into an error.
  expect(await ask({ body: said + end('stop'), isCut: true })).toEqual(['The accused is said to have', 'stop']);
});

test('nothing at all is a wrong address for the first question, and a stumble in the midst of the work', async () => {
  // Shared by the call and its result below, so that both carry the same id. Within this test it
  // hides the outer `call`, which has other fields.
  const call = { toolCallId: 'a', toolName: 'read' };
  const output = { type: 'text' as const, value: 'A lease.' };
  const work: LanguageModelV3Prompt = [
    ...question,
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output }] },
  ];
  // The same empty body is judged by the prompt. After a lone question the address is in doubt,
  // and the user is told so; a prompt that already holds a call and its result shows that the
  // service has answered before, so trying again makes sense.
  expect(await ask({ body: '' })).toMatchObject({ kind: 'refused' });
  expect(await ask({ body: '' }, work)).toMatchObject({ kind: 'temporary' });
});

// The code stands either beside the type of the event or one level down under `error`. Both must
// lead to `tooLong`, though the status of the response is 200.
test.each([
  { code: 'context_length_exceeded', message: 'Your input exceeds the context window of this model.' },
  { error: { code: 'context_length_exceeded', message: 'Your input exceeds the context window of this model.' } },
])('an error event of the responses form is read, whichever way it is written: %j', async (event) => {
  const body = typed('response.created', { response: {} }) + typed('error', event);
  expect(await ask({ body, form: 'responses' })).toMatchObject({ kind: 'tooLong' });
});

test('a refusal with the status of an answer is a refusal', async () => {
  // "Invalid token" fits no pattern for a wrong key, so the number has to decide: `factsOf` takes
  // a numeric code from 400 to 599 for the status, and 401 means the account.
  const body = inError('Invalid token', { code: 401 });
  expect(await ask({ body })).toMatchObject({ kind: 'account' });
});

test('a fault of this program is not put into the mouth of the service', async () => {
  // Keeps the expected complaint out of the test's output and records it for the check below.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A prompt that the types forbid, so that the failure arises on this side and not in anything
  // the server said.
  const broken = [{ role: 'user', content: null }] as unknown as LanguageModelV3Prompt;
  expect(await ask({ body: '' }, broken)).toMatchObject({
    kind: 'refused',
    message: 'The question could not be sent to Office: something is wrong in this program.',
  });
  // `ownFault` logs the kind of error and where it happened; the user's sentence holds neither.
  expect(log).toHaveBeenCalledWith(expect.stringContaining('TypeError'));
  log.mockRestore();
});

test('a proxy that refuses is named, and not the service', async () => {
  // A client asks a proxy for a way to an https address with CONNECT. Node hands over the bare
  // socket for it and no response object, so the status line and the empty line that ends the
  // headers are written by hand.
  const proxy = createServer().on('connect', (_request, socket) => {
    socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
  });
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  // Must be set before the question is asked, and is taken back at the end so that later requests
  // don't go through this proxy.
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  // It has to be https for `HTTPS_PROXY` to apply. The name need not exist, since the proxy
  // refuses before anybody looks for it.
  const baseUrl = 'https://models.example/v1';
  // The number in the sentence is what follows `PROXY_` in the network code, here 407.
  expect(await ask({ body: '' }, question, baseUrl)).toMatchObject({
    message:
      "Office can't be reached: the proxy of your network refuses the connection (407). Ask whoever looks after it.",
  });
  vi.unstubAllEnvs();
  proxy.close();
});

test('a certificate of somebody else is that of a hotel, or the fault of whoever set up the own server', () => {
  // The code sits on the cause and not on the error itself, as `fetch` wraps what went wrong in
  // the network; `networkCodeOf` has to look inside.
  const cause = Object.assign(new Error('altnames'), { code: 'ERR_TLS_CERT_ALTNAME_INVALID' });
  const error = new TypeError('fetch failed', { cause });
  // Only the kind of provider differs between the two calls, so any difference in the sentences
  // comes from it.
  const told = (kind: Provider['kind']) => {
    const place = { id: 'a', name: 'A', baseUrl: 'https://a.example', form: 'chat', models: [] } as const;
    const provider: Provider = { ...place, kind, connected: true, keySource: 'none' };
    // With `hasAnswered` true every network code would end in "broke off the connection", and the
    // certificate would not be mentioned.
    return toModelError(error, { provider, modelId: 'm', prompt: question, hasAnswered: false }).message;
  };
  expect(told('known')).toContain('Your network may want you to sign in');
  // A custom provider passes over the first branch of `networkError` and reaches the general one
  // for certificates, which blames the certificate and not the network's sign-in.
  expect(told('custom')).toContain('its certificate is not valid');
});
