/*
 * Runs streamAnswer against real HTTP servers on the loopback address and checks both ends: the
 * stream parts or the error that come out, and the request that went in. Most scenarios run once
 * for each of the three wire forms, with a provider and a request built by small helpers and the
 * stream gathered into an array. A scripted model server is started anew before each test and held
 * in a module variable, so the first recorded request belongs to the test that is running. Where a
 * server has to misbehave at the level of bytes or sockets, the test starts a plain one of its
 * own.
 */
import type { LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import { createServer } from 'node:http';
import type { ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { onThisMachine } from '../../../tests/support/busy-machine.ts';
import { startModelServer } from '../../../tests/support/model-server.ts';
import type { ModelServer, ScriptedAnswer } from '../../../tests/support/model-server.ts';
import { ModelError } from '../internal.ts';
import type { ModelRequest } from '../internal.ts';
import { streamAnswer } from './answer-stream.ts';
import { PROVIDERS } from './provider-table.ts';
import type { KnownModel, WireForm } from './provider-table.ts';
import { unknownModel } from './provider.ts';
import type { Provider } from './provider.ts';

/**
 * The refusal tests search whole errors for this value, and one scripted refusal echoes it, so it
 * must stay distinctive enough not to turn up by chance.
 */
const KEY = 'sk-very-secret-key';
/**
 * Default user text of every request. The refusal tests look for its surname in errors, and one
 * scripted refusal quotes part of it, so those places have to change together.
 */
const CASE = 'The claimant Anna Müller was dismissed on 3 May without notice.';
/**
 * The array type doesn't demand completeness: a wire form added to WireForm is tested only once it
 * is also listed here.
 */
const forms: readonly WireForm[] = ['chat', 'responses', 'messages'];

/**
 * Assigned only while tests run. Tables built at module level can't read it, which is why they
 * hold plain data and leave the provider to the test body.
 */
let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

/**
 * The changes are spread last and win over every default, the address included. It reads the
 * current server, so it has to be called inside a test.
 */
function providerFor(form: WireForm, changes: Partial<Provider> = {}): Provider {
  const baseUrl = form === 'messages' ? server.origin : server.baseUrl;
  return {
    id: 'office',
    name: 'Office',
    baseUrl,
    form,
    kind: 'custom',
    connected: true,
    keySource: 'auth_file',
    key: KEY,
    models: [],
    ...changes,
  };
}

/**
 * Changes replace whole fields and merge nothing: a given prompt drops both default messages. The
 * default signal is never aborted.
 */
function requestFor(changes: Partial<ModelRequest> = {}): ModelRequest {
  const tool = {
    type: 'function' as const,
    name: 'read',
    description: 'Reads.',
    inputSchema: { type: 'object' as const },
  };
  return {
    prompt: [
      { role: 'system', content: 'You are careful.' },
      { role: 'user', content: [{ type: 'text', text: CASE }] },
    ],
    tools: [{ ...tool, name: 'ls' }, tool],
    sessionId: 'session-1',
    signal: new AbortController().signal,
    ...changes,
  };
}

/**
 * Rejects with whatever the stream throws, and the parts gathered until then are lost to the
 * caller. The default request is built anew for each call, so no two calls share a signal.
 */
async function ask(provider: Provider, request = requestFor(), model: KnownModel = unknownModel('scripted')) {
  const parts: LanguageModelV3StreamPart[] = [];
  for await (const part of streamAnswer(provider, model, request)) parts.push(part);
  return parts;
}

test.each(forms)('%s: words, thoughts and calls arrive, and the end says what it cost', async (form) => {
  // The thought comes before the words so that a leak would show: if it were sent as text, the
  // joined result would be "Hm.On 3 May." and the comparison would fail.
  server.script({
    pieces: [{ reasoning: 'Hm.' }, 'On 3', ' May.', { tool: 'read', arguments: '{"path":"a.txt","limit":"10"}' }],
    usage: { input: 50, output: 7 },
  });
  const parts = await ask(providerFor(form));
  // flatMap flattens arrays but not strings, so a delta stays whole, while the empty array removes
  // parts of other types.
  const said = parts.flatMap((part) => (part.type === 'text-delta' ? part.delta : []));
  expect(said.join('')).toBe('On 3 May.');
  expect(parts.find((part) => part.type === 'tool-call')).toMatchObject({
    toolName: 'read',
    input: '{"path":"a.txt","limit":"10"}',
  });
  // Finish has to be the very last part, not merely present, because callers that stop there would
  // miss anything after it.
  expect(parts.at(-1)).toMatchObject({
    type: 'finish',
    usage: { inputTokens: { total: 50 }, outputTokens: { total: 7 } },
  });
  const [sent] = server.requests;
  expect(sent).toMatchObject({ form, model: 'scripted', system: 'You are careful.', tools: ['ls', 'read'] });
  // The messages form carries the key in a header of its own, the other two in authorization. Only
  // containment is checked, since a scheme may stand before the key.
  expect(sent?.headers[form === 'messages' ? 'x-api-key' : 'authorization']).toContain(KEY);
});

// As no id occurs twice, only output_index still ties the events of one item together: 0 for the
// thought, 1 for the message. Matching deltas to items by id would lose the text here.
test('an answer is whole although its server gives every event another id', async () => {
  let events = 0;
  const odd = createServer((request, response) => {
    request.resume();
    const event = (type: string, place: number, body: object) => {
      const id = `other-${++events}`;
      // An event about an item carries the id inside the item, any other carries it as item_id.
      // The first event therefore has item.id "other-1" and the second item_id "other-2", although
      // both concern output 0.
      const named = 'item' in body ? { item: { ...(body.item as object), id } } : { ...body, item_id: id };
      return `data: ${JSON.stringify({ type, output_index: place, ...named })}\n\n`;
    };
    // The second summary part is opened but gets no text before its item is done, so an empty part
    // must not upset the answer either.
    const text = [
      event('response.output_item.added', 0, { item: { type: 'reasoning', encrypted_content: 'sealed' } }),
      event('response.reasoning_summary_part.added', 0, { summary_index: 0 }),
      event('response.reasoning_summary_text.delta', 0, { summary_index: 0, delta: 'Hm.' }),
      event('response.reasoning_summary_part.added', 0, { summary_index: 1 }),
      event('response.output_item.done', 0, { item: { type: 'reasoning', encrypted_content: 'sealed' } }),
      event('response.output_item.added', 1, { item: { type: 'message' } }),
      event('response.output_text.delta', 1, { delta: 'Am 3. Mai, Müller' }),
      event('response.output_item.done', 1, { item: { type: 'message' } }),
      `data: ${JSON.stringify({ type: 'response.completed', response: { usage: { input_tokens: 1, output_tokens: 1 } } })}\n\n`,
    ].join('');
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    // In pieces that end within a line, and within a letter.
    const bytes = Buffer.from(text);
    // subarray stops at the end of the buffer, so the last piece may be shorter than seven bytes
    // without a case of its own.
    for (let from = 0; from < bytes.length; from += 7) response.write(bytes.subarray(from, from + 7));
    response.end();
  });
  // Port 0 lets the system choose a free port. It is known only once the server listens, so the
  // wait must come before address() is read.
  await new Promise<void>((resolve) => odd.listen(0, '127.0.0.1', resolve));
  const baseUrl = `http://127.0.0.1:${(odd.address() as AddressInfo).port}/v1`;
  const parts = await ask({ ...providerFor('responses'), baseUrl }).finally(() => odd.close());
  expect(parts.flatMap((part) => (part.type === 'text-delta' ? part.delta : [])).join('')).toBe('Am 3. Mai, Müller');
  expect(parts.at(-1)).toMatchObject({ type: 'finish', finishReason: { unified: 'stop' } });
});

test.each(forms)('%s: without a key of ours none from the environment is sent', async (form) => {
  // The provider libraries fall back to these variables when they are given no key. Both are set
  // for every form, so a fallback to the wrong one would be noticed too.
  vi.stubEnv('OPENAI_API_KEY', 'sk-of-someone-else');
  vi.stubEnv('ANTHROPIC_API_KEY', 'sk-of-someone-else');
  // Taking the key out by destructuring removes the property altogether instead of leaving it
  // present as undefined.
  const { key: _key, ...provider } = providerFor(form);
  await ask(provider);
  // Undone before the expectation, so that a failing check doesn't hand the variables on to later
  // tests.
  vi.unstubAllEnvs();
  expect(JSON.stringify(server.requests[0]?.headers)).not.toContain('someone-else');
});

test.each(forms)('%s: an abort ends the answer at once, at both ends', async (form) => {
  server.script({ pieces: ['a'], endless: ' more' });
  const controller = new AbortController();
  const reason = new Error('stopped by the user');
  // Not awaited yet: the scripted answer goes on without end, so this promise settles only through
  // the abort.
  const parts = ask(providerFor(form), requestFor({ signal: controller.signal }));
  // Waits until the server is in the middle of answering. An abort before that would test a
  // request that never started.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(1));
  const start = performance.now();
  controller.abort(reason);
  // toBe compares identity: the caller gets its own reason back, not a ModelError wrapped around
  // it.
  await expect(parts).rejects.toBe(reason);
  expect(performance.now() - start).toBeLessThan(onThisMachine(250));
  // The rejection shows only that the client let go. The server's count falling to zero shows that
  // the connection was given up as well.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(0));
});

/**
 * Each row holds a title, the scripted answer and the fields the error must have; fields left out
 * aren't checked. The status alone doesn't decide: 429 is "account" for a used-up quota or a limit
 * for hours, but "temporary" for a limit per minute, and 400 is "tooLong" or "refused" by its
 * words. A retry-after of 7 seconds becomes 7000 ms. The server's words are quoted only in part:
 * twenty million characters leave at most 30 after the status, and words that repeat the prompt
 * are dropped.
 */
const refusals: [string, ScriptedAnswer, Partial<ModelError>][] = [
  [
    'a wrong key',
    { status: 401, error: `Incorrect API key provided: ${KEY}` },
    { kind: 'account', message: "Office doesn't accept the key. Check it in the settings under Providers." },
  ],
  [
    'no credit',
    { status: 402, error: 'Insufficient Balance' },
    {
      kind: 'account',
      message: 'Office says that the account has no credit left. Top it up, or choose another model.',
    },
  ],
  ['no credit, said as a rate limit', { status: 429, error: 'You exceeded your current quota.' }, { kind: 'account' }],
  [
    'a rate limit',
    { status: 429, error: 'Slow down', headers: { 'retry-after': '7' } },
    {
      kind: 'temporary',
      retryAfterMs: 7000,
      message: 'Office is getting too many requests at the moment. It says: "Slow down"',
    },
  ],
  [
    'a limit for hours',
    { status: 429, error: 'You have reached your limit, it is reset at 13:00' },
    {
      kind: 'account',
      message:
        'Office takes no more requests from this account for now. It says: "You have reached your limit, it is reset at 13:00"',
    },
  ],
  [
    'a limit for the minute',
    { status: 429, error: 'Rate limit reached: 3 requests per min. Please try again in 20s.' },
    { kind: 'temporary' },
  ],
  [
    'a refusal of megabytes',
    { status: 400, error: 'Too much. '.repeat(2_000_000) },
    { kind: 'refused', message: expect.stringMatching(/^Office refused the request \(400\)\..{0,30}$/) as string },
  ],
  [
    'a fault of the server',
    { status: 503, error: '<html>' },
    { kind: 'temporary', message: 'Office is overloaded or out of order at the moment (503).' },
  ],
  [
    'a conversation that is too long',
    { status: 400, error: 'This model has a maximum context length of 8192 tokens.' },
    { kind: 'tooLong' },
  ],
  [
    'a limit for the answer that is too high',
    { status: 400, error: 'max_tokens exceeds the limit of this model' },
    { kind: 'refused' },
  ],
  [
    'an unknown model',
    { status: 404, error: 'no such model' },
    { kind: 'refused', message: expect.stringContaining('doesn\'t know the model "scripted"') as string },
  ],
  [
    'anything else',
    { status: 400, error: 'Tools are switched off here.' },
    { kind: 'refused', message: 'Office refused the request (400). It says: "Tools are switched off here."' },
  ],
  [
    'a repeated question',
    { status: 422, error: `Invalid message: 'Anna Müller was dismissed on 3 May'` },
    { kind: 'refused', message: 'Office refused the request (422).' },
  ],
  ['overload in the middle of an answer', { pieces: ['On'], errorInStream: 'Overloaded' }, { kind: 'temporary' }],
  [
    'a lost connection',
    { pieces: ['On', { wait: 20 }], breakOff: true },
    { kind: 'temporary', message: 'Office broke off the connection.' },
  ],
];

// Every form is crossed with every row, so a new row counts three times and must hold for all
// forms.
test.each(forms.flatMap((form) => refusals.map(([name, answer, error]) => [form, name, answer, error] as const)))(
  '%s: %s becomes one sentence',
  async (form, _name, answer, expected) => {
    server.script(answer);
    // Turns the rejection into a value. Had the answer succeeded, this would be the array of
    // parts, and the instance check below would fail.
    const error = await ask(providerFor(form)).catch((thrown: unknown) => thrown);
    expect(error).toBeInstanceOf(ModelError);
    expect(error).toMatchObject(expected);
    // JSON.stringify skips the message and the stack of an Error because they aren't enumerable,
    // so they are listed separately. Otherwise a key in the stack would go unnoticed.
    const everything = JSON.stringify([
      error,
      (error as Error).message,
      (error as Error).stack,
      (error as Error).cause,
    ]);
    expect(everything).not.toContain(KEY);
    expect(everything).not.toContain('Müller');
  },
);

/**
 * Each row holds a title, what the server does with its response, and a piece of the expected
 * message. Rows that set no status answer with 200, so the content alone must give them away.
 */
const oddServers: [string, (response: ServerResponse) => void, string][] = [
  [
    'a web page',
    (response) => response.end('<html><body>Welcome to your router</body></html>'),
    "Office doesn't answer like a model service. Check its address:",
  ],
  [
    'other data',
    (response) => response.end('data: {"foo":"Müller"}\n\n'),
    "Office doesn't answer like a model service. Check its address:",
  ],
  [
    'broken data',
    (response) => response.end('data: nonsense\n\n'),
    "Office doesn't answer like a model service. Check its address:",
  ],
  ['nothing', (response) => response.destroy(), 'Office broke off the connection.'],
  [
    'another address',
    (response) => response.writeHead(302, { location: 'https://elsewhere.example' }).end(),
    'Office has moved away from',
  ],
];

test.each(forms.flatMap((form) => oddServers.map(([name, answer, message]) => [form, name, answer, message] as const)))(
  '%s: a server that sends %s',
  async (form, _name, answer, message) => {
    // The 'end' event comes only after the body has been read, which resume() sets going. So the
    // odd answer follows a complete request and isn't mistaken for a failed upload.
    const odd = createServer((incoming, response) => void incoming.resume().on('end', () => answer(response)));
    await new Promise<void>((resolve) => odd.listen(0, '127.0.0.1', resolve));
    const baseUrl = `http://127.0.0.1:${(odd.address() as AddressInfo).port}`;
    const error = await ask(providerFor(form, { baseUrl })).catch((thrown: unknown) => thrown);
    // Connections kept alive would hold the server open after close(), so they are cut first.
    odd.closeAllConnections();
    odd.close();
    expect(error).toBeInstanceOf(ModelError);
    expect((error as Error).message).toContain(message);
  },
);

// The wording follows the provider's kind: a custom one names its address, a local one is to be
// started, a known one points to the connection and the proxy. Names under .invalid are reserved
// and never resolve, so the last row needs no network.
test.each<[Partial<Provider>, string]>([
  [
    { kind: 'custom' },
    "Office can't be reached at http://127.0.0.1:9/v1. Check the address, and whether the server is running.",
  ],
  [{ kind: 'local', name: 'Ollama' }, "Ollama doesn't answer. Start it on this computer and try again."],
  [
    { kind: 'known', name: 'DeepSeek', baseUrl: 'https://api.nowhere.invalid' },
    "DeepSeek can't be reached. Check the internet connection. If your firm uses a proxy, the environment variable HTTPS_PROXY must name it.",
  ],
])('nobody at the address: %j', async (changes, message) => {
  // The row's changes come after the loopback address, so the last row replaces it with its own.
  const request = ask(providerFor('chat', { baseUrl: 'http://127.0.0.1:9/v1', ...changes }));
  await expect(request).rejects.toMatchObject({ kind: 'temporary', message });
});

/**
 * Tests look for this data string in message texts to tell a real picture from one that was pasted
 * in as words.
 */
const picture = { type: 'image-data' as const, data: 'aGk=', mediaType: 'image/png' };
/**
 * Later tests cut this by position: the first three entries without the tool result, or everything
 * after the system message. Keep the order, and keep the same id on the call and its result.
 */
const history: LanguageModelV3Prompt = [
  { role: 'system', content: 'You are careful.' },
  { role: 'user', content: [{ type: 'text', text: 'Look.' }] },
  { role: 'assistant', content: [{ type: 'tool-call', toolCallId: 'c1', toolName: 'read', input: { path: 'a.png' } }] },
  {
    role: 'tool',
    content: [
      {
        type: 'tool-result',
        toolCallId: 'c1',
        toolName: 'read',
        output: { type: 'content', value: [{ type: 'text', text: 'A scan.' }, picture] },
      },
    ],
  },
];

test.each(forms)('%s: a picture that a tool returned arrives as a picture', async (form) => {
  await ask(providerFor(form), requestFor({ prompt: history }));
  const messages = server.requests[0]?.messages ?? [];
  // The sum over all messages must be exactly one, so the picture is neither dropped nor sent
  // twice. Which message carries it is left open, as the forms differ.
  expect(messages.reduce((sum, message) => sum + message.images, 0)).toBe(1);
  expect(messages.find((message) => message.role === 'tool')?.text).toContain('A scan.');
  expect(messages.map((message) => message.text).join()).not.toContain('aGk=');
});

test('in the chat form each picture stands behind the words of its own result', async () => {
  const result = (toolCallId: string, text: string) => ({
    ...{ type: 'tool-result' as const, toolCallId, toolName: 'read' },
    output: { type: 'content' as const, value: [{ type: 'text' as const, text }, picture] },
  });
  const content = [result('c1', 'Picture a.png'), result('c2', 'Picture b.png')];
  // The original tool turn is cut off and replaced by one with two results, so the pictures have
  // to be told apart.
  await ask(providerFor('chat'), requestFor({ prompt: [...history.slice(0, 3), { role: 'tool', content }] }));
  const messages = server.requests[0]?.body['messages'] as { content: { type: string; text?: string }[] }[];
  // The first entry of the last message is skipped. Of the rest, a text shows its words and a
  // picture its type, which makes the order readable: a caption, its picture, the next caption,
  // its picture.
  expect(
    messages
      .at(-1)!
      .content.slice(1)
      .map(({ type, text }) => text ?? type),
  ).toEqual([...['Picture a.png', 'image_url'], ...['Picture b.png', 'image_url']]);
});

test.each(forms)('%s: a call that another model made has a name that every provider takes', async (form) => {
  // Replacing the quoted id in the JSON changes the call and its result together, so they still
  // belong to each other.
  const foreign = JSON.parse(JSON.stringify(history).replaceAll('"c1"', '"functions.read:0"')) as LanguageModelV3Prompt;
  await ask(providerFor(form), requestFor({ prompt: foreign }));
  // Splitting at an id that occurs twice gives three pieces, so a length of 3 means that call and
  // result both carry it. The chat form keeps the id as it is; the other two replace the dot and
  // the colon with underscores.
  const sent = JSON.stringify(server.requests[0]?.body).split(
    form === 'chat' ? 'functions.read:0' : 'functions_read_0',
  );
  expect(sent).toHaveLength(3);
});

test('models that want their thoughts back get a field for them also where another model made the call', async () => {
  await ask(providerFor('chat'), requestFor({ prompt: history }), unknownModel('deepseek-v4-pro'));
  const sent = server.requests[0]?.body['messages'] as Record<string, unknown>[];
  // The history holds no thoughts at all, so the field has to be added as an empty string. The
  // model's name alone asks for it, as the provider is the same custom one as elsewhere.
  expect(sent.find((message) => message['tool_calls'])).toMatchObject({ reasoning_content: '' });
});

test('a server of the user’s own, whose model may refuse anything else, is spoken to in turns', async () => {
  const say = (text: string) => ({ role: 'user' as const, content: [{ type: 'text' as const, text }] });
  await ask(providerFor('chat'), requestFor({ prompt: [say('Who pays?'), say('Go on')] }));
  // Two user messages in a row become one, with a rule between them, so that roles alternate.
  // Comparing the whole list also shows that nothing else was added.
  expect(server.requests[0]?.body['messages']).toEqual([{ role: 'user', content: 'Who pays?\n\n---\n\nGo on' }]);
});

test.each([
  ['messages', 'messages.1.content.0: Invalid `signature` in `thinking` block'],
  ['responses', 'The encrypted content for item rs_1 could not be verified.'],
] as const)('%s: thoughts that can no longer be opened cost no conversation', async (form, error) => {
  // Each form reads its sealed thoughts from its own provider options, so a seal under the other
  // name would never reach the request.
  const seal =
    form === 'messages' ? { anthropic: { signature: 'sealed' } } : { openai: { reasoningEncryptedContent: 'sealed' } };
  const prompt: LanguageModelV3Prompt = [
    { role: 'user', content: [{ type: 'text', text: 'Who pays?' }] },
    {
      role: 'assistant',
      content: [
        { type: 'reasoning', text: 'Hm.', providerOptions: seal },
        { type: 'text', text: 'She.' },
      ],
    },
    { role: 'user', content: [{ type: 'text', text: 'When?' }] },
  ];
  // The scripted answers are used in order: the first request is refused, the second succeeds.
  server.script({ status: 400, error }, 'In May.');
  const parts = await ask(providerFor(form), requestFor({ prompt }));
  expect(parts).toContainEqual(expect.objectContaining({ type: 'text-delta', delta: 'In May.' }));
  // The list proves two things: there were exactly two requests, and only the first carried the
  // seal. The retry has to leave it out or it would be refused again.
  expect(server.requests.map(({ body }) => JSON.stringify(body).includes('sealed'))).toEqual([true, false]);
});

// The last column is max_tokens in the second request. The limit is read from the refusal: the
// upper end of "[1, 8192]", or "8,192" with its comma removed. Where the field itself is
// unsupported, undefined means that it is left out.
test.each([
  ['chat', 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', 8192],
  ['chat', "Unsupported parameter: 'max_tokens' is not supported with this model.", undefined],
  ['messages', 'max_tokens: 20000 > 8,192, which is the maximum allowed number of output tokens for scripted', 8192],
] as const)('%s: an answer may be as long as its service allows: %s', async (form, error, allowed) => {
  server.script({ status: 400, error }, 'In May.');
  const parts = await ask(providerFor(form), requestFor({ maxOutputTokens: 20_000 }));
  expect(parts).toContainEqual(expect.objectContaining({ type: 'text-delta', delta: 'In May.' }));
  expect(server.requests.map(({ body }) => body['max_tokens'])).toEqual([20_000, allowed]);
});

test.each([
  ['Unrecognized request argument supplied: stream_options'],
  ['[{"type":"extra_forbidden","loc":["body","tools",0,"function","strict"],"msg":"Extra inputs are not permitted"}]'],
])('a gateway that knows only the oldest fields is asked with them: %s', async (error) => {
  server.script({ status: 400, error }, 'In May.');
  // strict is set explicitly so that the request has this field for the second refusal to complain
  // about.
  const tools = [{ type: 'function' as const, name: 'read', inputSchema: {}, strict: false }];
  const parts = await ask(providerFor('chat'), requestFor({ tools }));
  expect(parts).toContainEqual(expect.objectContaining({ type: 'text-delta', delta: 'In May.' }));
  const sent = server.requests.map(({ body }) => JSON.stringify(body));
  // Whichever field the gateway names, the retry must contain neither, since one expression covers
  // both. That saves a second refusal over the other field.
  expect(sent.map((body) => /stream_options|strict/.test(body))).toEqual([true, false]);
});

test.each(forms)(
  '%s: pictures from before go when a gateway takes less at once, and the question stays',
  async (form) => {
    const ofQuestion = { type: 'file' as const, mediaType: 'image/png', data: 'AAAA' };
    const photo = { role: 'user' as const, content: [{ type: 'text' as const, text: 'The door.' }, ofQuestion] };
    const answer = { role: 'assistant' as const, content: [{ type: 'text' as const, text: 'Seen.' }] };
    const tooMuch = { status: 413, error: 'Request Entity Too Large' };
    // The first two entries serve the first question, a refusal and then an answer; the third
    // refuses the second question further down.
    server.script(tooMuch, 'In May.', tooMuch);
    const next = { role: 'user' as const, content: [{ type: 'text' as const, text: 'When?' }] };
    // Two earlier pictures are in this prompt, one from the user and one from the tool, and the
    // last message has none. Both may therefore go.
    await ask(providerFor(form), requestFor({ prompt: [photo, answer, ...history.slice(1), next] }));
    // Counted before the second question is asked, because its request would be added to the same
    // list.
    const images = server.requests.map(({ messages }) => messages.reduce((sum, message) => sum + message.images, 0));
    expect(images).toEqual([2, 0]);
    // Here the only picture belongs to the question itself. There is nothing older to leave out,
    // so the user is told instead of the picture vanishing silently.
    await expect(ask(providerFor(form), requestFor({ prompt: [photo] }))).rejects.toThrow('Send fewer pictures');
  },
);

test('the messages form marks what stays the same, in at most four places', async () => {
  await ask(providerFor('messages'), requestFor({ prompt: history }));
  const { tools, system, messages, max_tokens } = (server.requests[0]?.body ?? {}) as Record<string, unknown[]>;
  // A text split at a word has one piece more than the word has occurrences, hence the minus one.
  // The marks add up to 1 + 1 + 2 = 4, the most that this form accepts.
  const marks = [tools, system, messages].map((part) => JSON.stringify(part).split('"cache_control"').length - 1);
  expect(marks).toEqual([1, 1, 2]);
  // The request names no limit of its own, so this is the default that the messages form gets for
  // an unknown model.
  expect(max_tokens).toBe(32_000);
  expect(JSON.stringify(tools)).not.toContain('eager');
});

test('nothing of a case is kept by the provider in the responses form', async () => {
  await ask(providerFor('responses'));
  // With store off the provider keeps no thoughts to refer back to, so they are requested in
  // encrypted form and can be sent along with the next request.
  expect(server.requests[0]?.body).toMatchObject({ store: false, include: ['reasoning.encrypted_content'] });
});

/** What each provider of the table is told for a level that it has, and for one that it lacks. */
const told: [provider: string, model: string, level: string, body: Record<string, unknown>][] = [
  ['deepseek', 'deepseek-v4-pro', 'off', { thinking: { type: 'disabled' } }],
  ['deepseek', 'deepseek-v4-pro', 'medium', { reasoning_effort: 'high' }],
  ['zhipu', 'glm-5.3', 'off', { reasoning_effort: 'low' }],
  ['dashscope', 'qwen3.8-max', 'off', { enable_thinking: false }],
  ['dashscope', 'qwen3.8-max', 'low', { enable_thinking: true, thinking_budget: 4096 }],
  ['google', 'gemini-3.8-flash', 'max', { reasoning_effort: 'high' }],
  ['openai', 'gpt-5.6-terra', 'off', { reasoning: { effort: 'none' } }],
  ['openai', 'gpt-6-sol', 'minimal', { reasoning: { effort: 'low' } }],
  ['anthropic', 'claude-sonnet-5', 'xhigh', { thinking: { type: 'adaptive' }, output_config: { effort: 'xhigh' } }],
  ['anthropic', 'claude-haiku-4-5', 'low', { thinking: { type: 'enabled', budget_tokens: 4096 } }],
];

// Levels that a model lacks are mapped to one that it has: "medium" becomes "high" for
// deepseek-v4-pro, and "off" becomes "low" for glm-5.3. Some models take a budget instead, such as
// 4096 tokens for "low".
test.each(told)('%s %s thinks %s', async (providerId, modelId, thinkingLevel, body) => {
  const row = PROVIDERS.find((provider) => provider.id === providerId);
  const model = row?.models.find(({ id }) => id === modelId);
  // Narrows both types for the lines below, and makes a renamed or removed table entry fail with a
  // clear reason.
  if (!row || !model) throw new Error('Not in the table.');
  // Form and id come from the table while the address stays that of the scripted server, so the
  // real rules apply without a call to the real service.
  const provider = providerFor(row.form, { id: row.id, kind: 'known' });
  await ask(provider, requestFor({ thinkingLevel }), model);
  expect(server.requests[0]?.body).toMatchObject(body);
});

let proxied: ModelServer;
// Although it stands near the end, this hook runs before the first test of the file. The server
// then lives until all tests are done, unlike the one renewed for each test.
beforeAll(async () => void (proxied = await startModelServer()));
afterAll(() => proxied.close());

test('a model server on this computer is asked directly, whatever proxy the firm has', async () => {
  // Nothing is expected to listen at this address, so a request sent through the proxy would fail
  // instead of reaching the server.
  vi.stubEnv('HTTP_PROXY', 'http://127.0.0.1:9');
  // Uses the server that no other test asks, so the single recorded request can only come from
  // here.
  await ask({ ...providerFor('chat'), baseUrl: proxied.baseUrl });
  vi.unstubAllEnvs();
  expect(proxied.requests).toHaveLength(1);
});
