/*
 * Runs a scripted HTTP server on 127.0.0.1. A POST's path picks the wire form, and its body is
 * brought into one common shape and kept in `requests`. The answer comes from the `respond`
 * callback, the script queue or `sideAnswer`, and is streamed as server-sent events by a writer
 * made for that form. Queue, callback and open count belong to one server, while the counter for
 * call ids is shared by the whole module. An answer is picked as soon as the request's body is
 * complete, so script it before the program asks.
 */
import { createServer } from 'node:http';
import type { IncomingHttpHeaders, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * A model that says what a test tells it to, over the three wire forms that providers speak:
 * chat completions under `/v1/chat/completions`, responses under `/v1/responses`, messages under `/v1/messages`.
 */
export interface ModelServer {
  /** For the chat and the responses form: `<origin>/v1`. The messages form takes `origin` itself. */
  baseUrl: string;
  origin: string;
  /** What it was asked, oldest first. */
  requests: ModelServerRequest[];
  /**
   * Answers for the next requests that offer tools, one each; when none is left, "Done.". Requests without tools
   * (thread titles, summaries) don't use them up: they get `sideAnswer`.
   */
  script(...answers: ModelAnswer[]): void;
  /** Decides every answer from now on, for conversations that run side by side. */
  respond(decide: (request: ModelServerRequest) => ModelAnswer): void;
  /**
   * Read afresh for each request without tools, so a test may assign it at any time.
   */
  sideAnswer: ModelAnswer;
  /** Answers being sent at this moment. */
  openAnswers(): number;
  close: () => Promise<void>;
}

/** A text by itself is a whole answer. */
export type ModelAnswer = string | ScriptedAnswer;

/**
 * The parts apply in this order: `delayMs`, `status`, `pieces`, `endless`, `errorInStream`,
 * `breakOff`. A `status` ends the answer there, so nothing after it is looked at.
 */
export interface ScriptedAnswer {
  pieces?: readonly AnswerPiece[];
  /** After the pieces: go on with this text every 5 ms until the client hangs up. */
  endless?: string;
  /** Cut the connection after the pieces, without an end. */
  breakOff?: boolean;
  /** An error after the answer has begun. */
  errorInStream?: string;
  /** Refuse the request instead. */
  status?: number;
  /**
   * The refusal's message, used only together with `status`; "Refused." if left out.
   */
  error?: string;
  /**
   * Goes out with refusals and streams alike, and replaces the default `content-type` if it names
   * that key.
   */
  headers?: Record<string, string>;
  /** Wait before the first byte. */
  delayMs?: number;
  /** "length" when the output limit was reached, "filter" when the service's rules forbade the rest. */
  stop?: 'length' | 'filter';
  usage?: { input: number; output: number };
}

/**
 * Neighbouring texts, or neighbouring reasonings, continue one block where the form has blocks.
 * Each tool piece opens its own.
 */
export type AnswerPiece =
  | string
  /** So many milliseconds, or until something has happened. */
  | { wait: number | Promise<unknown> }
  | { reasoning: string }
  /** Arguments as an object, or as the exact text a careless model would send. */
  | { tool: string; arguments?: unknown; id?: string };

export interface ModelServerRequest {
  form: WireForm;
  model: string;
  /**
   * The body's own `system` text first, then system and developer messages, joined by line breaks.
   * Those messages are left out of `messages`.
   */
  system: string;
  /** The conversation in one form for all three wires. A tool's answer has the role "tool". */
  messages: { role: string; text: string; images: number; calls: string[] }[];
  tools: string[];
  body: Record<string, unknown>;
  headers: IncomingHttpHeaders;
}

type WireForm = 'chat' | 'responses' | 'messages';
type Json = Record<string, unknown>;

export async function startModelServer(
  options: { models?: readonly string[]; port?: number } = {},
): Promise<ModelServer> {
  const models = options.models ?? ['scripted'];
  const queue: ModelAnswer[] = [];
  let decide: ((request: ModelServerRequest) => ModelAnswer) | undefined;
  let open = 0;

  const server = createServer((incoming, response) => {
    // The query is cut off first, because paths are matched by their ending.
    const path = (incoming.url ?? '').split('?')[0] ?? '';
    if (incoming.method === 'GET' && path.endsWith('/models')) {
      sendJson(response, 200, { object: 'list', data: models.map((id) => ({ id, object: 'model' })) });
      return;
    }
    const form = formOfPath(path);
    if (!form || incoming.method !== 'POST') {
      sendJson(response, 404, { error: { message: `Nothing is served at ${path}.` } });
      return;
    }
    const parts: Buffer[] = [];
    incoming.on('data', (part: Buffer) => parts.push(part));
    incoming.on('end', () => {
      // The parts are joined as bytes before decoding, since a character of several bytes may be
      // split between two of them.
      const request = readRequest(form, JSON.parse(Buffer.concat(parts).toString('utf8')) as Json, incoming.headers);
      handle.requests.push(request);
      // With a `respond` callback in place the queue isn't touched. Otherwise, after `script('a',
      // 'b')`, three requests with tools get "a", "b" and "Done.", and one without tools in
      // between gets `sideAnswer` and takes nothing from the queue.
      const answer = decide?.(request) ?? (request.tools.length > 0 ? (queue.shift() ?? 'Done.') : handle.sideAnswer);
      // Counted before any delay begins. `close` comes both after a finished answer and after a
      // hang-up, so the count goes down once in either case.
      open++;
      response.once('close', () => open--);
      sendAnswer(response, request, typeof answer === 'string' ? { pieces: [answer] } : answer).catch(() =>
        response.destroy(),
      );
    });
  });
  // Port 0 lets the system choose a free one, so servers can run side by side. A port already
  // taken rejects the start instead of leaving it pending.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(options.port ?? 0, '127.0.0.1', resolve);
  });
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // The request callback above uses this constant. Nothing is awaited between listening and this
  // point, so it is set before a first request is handled.
  const handle: ModelServer = {
    origin,
    baseUrl: `${origin}/v1`,
    requests: [],
    sideAnswer: 'A short title',
    script: (...answers) => void queue.push(...answers),
    respond: (next) => void (decide = next),
    openAnswers: () => open,
    close: () =>
      new Promise((resolve) => {
        // `close` alone waits for connections to end, and an endless answer would hold it up;
        // cutting them all lets the callback come.
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
  return handle;
}

function formOfPath(path: string): WireForm | undefined {
  if (path.endsWith('/chat/completions')) return 'chat';
  if (path.endsWith('/responses')) return 'responses';
  return path.endsWith('/messages') ? 'messages' : undefined;
}

function sendJson(response: ServerResponse, status: number, body: unknown, headers: Record<string, string> = {}) {
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify(body));
}

async function sendAnswer(
  response: ServerResponse,
  request: ModelServerRequest,
  answer: ScriptedAnswer,
): Promise<void> {
  if (answer.delayMs) await pause(answer.delayMs, response);
  // Checked after the delay, so a refusal can be slow too.
  if (answer.status !== undefined) {
    const error = { type: 'error', message: answer.error ?? 'Refused.' };
    sendJson(response, answer.status, { type: 'error', error }, answer.headers);
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream', ...answer.headers });
  // A new writer for each answer, because it counts blocks and calls as it goes.
  const wire = writers[request.form](request.model, answer);
  response.write(wire.start());
  // Small pieces travel together, or a test of many thousands would measure this server.
  let waiting = '';
  // Collects text and writes it once 16,384 characters are waiting, or at once with `now`. With
  // events of 100 characters, the 164th brings it to 16,400 and sends them all.
  const send = async (text: string, now: boolean): Promise<void> => {
    waiting += text;
    if (!now && waiting.length < 16_384) return;
    const full = !response.write(waiting);
    waiting = '';
    // Waits until the client has caught up. `close` has to count as well: after a hang-up no
    // `drain` would come, and the answer would stay open for good.
    if (full && !response.destroyed) await either(response, 'drain', 'close');
  };
  for (const piece of answer.pieces ?? []) {
    if (response.destroyed) return;
    if (typeof piece === 'object' && 'wait' in piece) {
      // Sends what has been collected before waiting; otherwise the client would see the earlier
      // pieces only after the pause.
      await send('', true);
      await pause(piece.wait, response);
    } else {
      await send(wire.piece(piece), false);
    }
  }
  await send('', true);
  // Only the client's hang-up ends this loop, so whatever is set to follow `endless` no longer
  // reaches anyone.
  while (answer.endless !== undefined && !response.destroyed) {
    await send(wire.piece(answer.endless), true);
    await pause(5, response);
  }
  if (answer.errorInStream !== undefined) await send(wire.error(answer.errorInStream), true);
  if (answer.breakOff) {
    // What was sent must arrive before the connection goes.
    await pause(20, response);
    response.destroy();
    return;
  }
  // After an error in the stream the response ends without the closing events, so it doesn't also
  // look like a completed answer.
  response.end(answer.errorInStream === undefined ? wire.end() : undefined);
}

/**
 * Resolves at the first of the events and takes its listeners off the others, so they don't pile
 * up on a response that waits many times.
 */
function either(response: ServerResponse, ...events: string[]): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      for (const event of events) response.off(event, done);
      resolve();
    };
    for (const event of events) response.once(event, done);
  });
}

/**
 * Ends when the time is up, when the promise settles either way, or when the response closes. A
 * test's promise that never settles therefore can't hold an answer whose client has gone.
 */
function pause(wait: number | Promise<unknown>, response: ServerResponse): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      response.off('close', done);
      resolve();
    };
    const timer = typeof wait === 'number' ? setTimeout(done, wait) : undefined;
    if (typeof wait === 'object') wait.then(done, done);
    response.once('close', done);
  });
}

/**
 * Turns pieces into the text of events and sends nothing itself. The calls must come in the order
 * start, pieces, end, since `end` depends on what the pieces left open or counted.
 */
interface Writer {
  start(): string;
  piece(piece: Exclude<AnswerPiece, { wait: unknown }>): string;
  error(message: string): string;
  end(): string;
}

/**
 * Shared by all answers, so generated ids don't repeat between the turns of a conversation.
 */
let lastCall = 0;
const callId = (piece: { id?: string }) => piece.id ?? `call_${++lastCall}`;
/**
 * A string passes through untouched, even if it is broken JSON. Anything else is encoded, and
 * missing arguments become `{}`.
 */
const argumentText = (piece: { arguments?: unknown }) =>
  typeof piece.arguments === 'string' ? piece.arguments : JSON.stringify(piece.arguments ?? {});
const usageOf = (answer: ScriptedAnswer) => answer.usage ?? { input: 100, output: 20 };

const writers: Record<WireForm, (model: string, answer: ScriptedAnswer) => Writer> = {
  chat(model, answer) {
    let calls = 0;
    const data = (body: Json) =>
      `data: ${JSON.stringify({ id: 'answer', object: 'chat.completion.chunk', created: 1, model, ...body })}\n\n`;
    const delta = (value: Json, finish: string | null = null) =>
      data({ choices: [{ index: 0, delta: value, finish_reason: finish }] });
    return {
      start: () => delta({ role: 'assistant', content: '' }),
      piece(piece) {
        if (typeof piece === 'string') return delta({ content: piece });
        if ('reasoning' in piece) return delta({ reasoning_content: piece.reasoning });
        const call = { name: piece.tool, arguments: argumentText(piece) };
        // The whole call travels in one chunk. Each has its own `index`, by which clients tell
        // parallel calls apart.
        return delta({ tool_calls: [{ index: calls++, id: callId(piece), type: 'function', function: call }] });
      },
      error: (message) =>
        `data: ${JSON.stringify({ error: { message, type: 'server_error', code: null, param: null } })}\n\n`,
      end() {
        const usage = usageOf(answer);
        const tokens = {
          prompt_tokens: usage.input,
          completion_tokens: usage.output,
          total_tokens: usage.input + usage.output,
        };
        // A given `stop` wins over the calls: "length" with a tool piece still finishes as
        // "length". Usage follows in a chunk with no choices, then the end marker.
        return `${delta({}, answer.stop === 'filter' ? 'content_filter' : (answer.stop ?? (calls > 0 ? 'tool_calls' : 'stop')))}${data({ choices: [], usage: tokens })}data: [DONE]\n\n`;
      },
    };
  },

  messages(model, answer) {
    let index = -1;
    let block = '';
    let calls = 0;
    const event = (type: string, body: Json = {}) => `event: ${type}\ndata: ${JSON.stringify({ type, ...body })}\n\n`;
    const delta = (value: Json) => event('content_block_delta', { index, delta: value });
    const close = () => {
      if (!block) return '';
      // A thinking block gets its signature just before it stops, while its index is still the
      // current one.
      const signature = block === 'thinking' ? delta({ type: 'signature_delta', signature: 'signed' }) : '';
      block = '';
      return signature + event('content_block_stop', { index });
    };
    // Makes sure a block of this type is open. For "a", "b" and a tool, the first text opens block
    // 0, the second adds nothing here, and the tool stops block 0 and opens block 1.
    const into = (type: string, body: Json) => {
      if (block === type && type !== 'tool_use') return '';
      const before = close();
      block = type;
      index++;
      return before + event('content_block_start', { index, content_block: { type, ...body } });
    };
    return {
      start: () =>
        event('message_start', {
          message: {
            id: 'answer',
            type: 'message',
            role: 'assistant',
            content: [],
            model,
            stop_reason: null,
            stop_sequence: null,
            usage: { input_tokens: usageOf(answer).input, output_tokens: 1 },
          },
        }),
      piece(piece) {
        if (typeof piece === 'string') return into('text', { text: '' }) + delta({ type: 'text_delta', text: piece });
        if ('reasoning' in piece) {
          return (
            into('thinking', { thinking: '', signature: '' }) +
            delta({ type: 'thinking_delta', thinking: piece.reasoning })
          );
        }
        calls++;
        // `into` must come first: it moves `index` on, and the delta after it reads that index.
        return (
          into('tool_use', { id: callId(piece), name: piece.tool, input: {} }) +
          delta({ type: 'input_json_delta', partial_json: argumentText(piece) })
        );
      },
      error: (message) => event('error', { error: { type: 'overloaded_error', message } }),
      end() {
        const cut = answer.stop && { length: 'max_tokens', filter: 'refusal' }[answer.stop];
        const reason = cut ?? (calls > 0 ? 'tool_use' : 'end_turn');
        const last = event('message_delta', {
          delta: { stop_reason: reason, stop_sequence: null },
          usage: { output_tokens: usageOf(answer).output },
        });
        return close() + last + event('message_stop');
      },
    };
  },

  responses(model, answer) {
    let output = -1;
    let item: Json | undefined;
    const event = (type: string, body: Json) => `data: ${JSON.stringify({ type, ...body })}\n\n`;
    const close = () => {
      if (!item) return '';
      // For a text the finished item holds only its type and id; the words themselves travel in
      // the deltas.
      const done = event('response.output_item.done', { output_index: output, item });
      item = undefined;
      return done;
    };
    const into = (next: Json) => {
      if (item?.['type'] === next['type'] && next['type'] !== 'function_call') return '';
      const before = close();
      item = { ...next, id: `item_${++output}` };
      return before + event('response.output_item.added', { output_index: output, item });
    };
    return {
      start: () => event('response.created', { response: { id: 'answer', created_at: 1, model } }),
      piece(piece) {
        if (typeof piece === 'string') {
          return (
            into({ type: 'message' }) + event('response.output_text.delta', { item_id: `item_${output}`, delta: piece })
          );
        }
        if ('reasoning' in piece) {
          // Empty when the reasoning item was already open, so its summary part is announced only
          // once.
          const opened = into({ type: 'reasoning', encrypted_content: 'sealed' });
          const part = { item_id: `item_${output}`, summary_index: 0 };
          return (
            opened +
            (opened ? event('response.reasoning_summary_part.added', part) : '') +
            event('response.reasoning_summary_text.delta', { ...part, delta: piece.reasoning })
          );
        }
        const text = argumentText(piece);
        const call = { type: 'function_call', call_id: callId(piece), name: piece.tool };
        const opened = into({ ...call, arguments: '' });
        // The item was announced with empty arguments. It is replaced here so that the event that
        // closes it carries them in full.
        item = { ...item, arguments: text, status: 'completed' };
        return (
          opened +
          event('response.function_call_arguments.delta', {
            item_id: `item_${output}`,
            output_index: output,
            delta: text,
          })
        );
      },
      error: (message) =>
        event('error', {
          sequence_number: 1,
          error: { type: 'server_error', code: 'server_error', message, param: null },
        }),
      end() {
        const usage = usageOf(answer);
        const tokens = {
          input_tokens: usage.input,
          input_tokens_details: { cached_tokens: 0 },
          output_tokens: usage.output,
          output_tokens_details: { reasoning_tokens: 0 },
        };
        const cut = answer.stop && { length: 'max_output_tokens', filter: 'content_filter' }[answer.stop];
        return (
          close() +
          event(cut ? 'response.incomplete' : 'response.completed', {
            response: { incomplete_details: cut ? { reason: cut } : null, usage: tokens },
          })
        );
      },
    };
  },
};

function readRequest(form: WireForm, body: Json, headers: IncomingHttpHeaders): ModelServerRequest {
  const entries = ((form === 'responses' ? body['input'] : body['messages']) ?? []) as Json[];
  // Joined before system messages are taken out, so a system message between two assistant ones
  // keeps them apart.
  const all = joinAnswers(entries.flatMap(readMessage));
  const isSystem = (role: string) => role === 'system' || role === 'developer';
  const system = [
    contentOf(body['system']).text,
    ...all.filter((entry) => isSystem(entry.role)).map((entry) => entry.text),
  ];
  // The name lies directly on the tool or under `function`, depending on the form.
  const tools = ((body['tools'] ?? []) as Json[]).map((tool) =>
    String(tool['name'] ?? (tool['function'] as Json | undefined)?.['name']),
  );
  return {
    form,
    model: String(body['model']),
    system: system.filter(Boolean).join('\n'),
    messages: all.filter((entry) => !isSystem(entry.role)),
    tools,
    body,
    headers,
  };
}

type Message = ModelServerRequest['messages'][number];

function readMessage(entry: Json): Message[] {
  // Dropped entirely, so it doesn't separate the assistant's items around it when they are joined.
  if (entry['type'] === 'reasoning') return [];
  if (entry['type'] === 'function_call')
    return [{ role: 'assistant', text: '', images: 0, calls: [String(entry['name'])] }];
  if (entry['type'] === 'function_call_output') return [{ role: 'tool', ...contentOf(entry['output']) }];
  const parts = Array.isArray(entry['content']) ? (entry['content'] as Json[]) : [];
  const results = parts.filter((part) => part['type'] === 'tool_result');
  const rest = results.length > 0 ? parts.filter((part) => part['type'] !== 'tool_result') : entry['content'];
  const content = contentOf(rest);
  const calls = ((entry['tool_calls'] ?? []) as { function: { name: string } }[]).map((call) => call.function.name);
  const own = { role: String(entry['role'] ?? entry['type']), ...content, calls: [...content.calls, ...calls] };
  const answers = results.map((part) => ({ role: 'tool', ...contentOf(part['content']) }));
  // Tool results come before the rest of their message: a result "ok" with the text "go on" gives
  // a tool message, then the user's. If no text or image remains beside the results, they stand
  // alone.
  return results.length > 0 && !own.text && own.images === 0 ? answers : [...answers, own];
}

/** One answer is one message in two of the forms, and an item for each of its parts in the third. */
function joinAnswers(messages: readonly Message[]): Message[] {
  const joined: Message[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    // Only direct neighbours are joined: a text item followed by two function calls becomes one
    // message with two calls, while a tool's answer in between starts a new one.
    if (last?.role !== 'assistant' || message.role !== 'assistant') joined.push(message);
    else
      joined[joined.length - 1] = { ...last, text: last.text + message.text, calls: [...last.calls, ...message.calls] };
  }
  return joined;
}

/**
 * Takes a plain string or a list of parts; anything else, such as a missing field, counts as
 * empty. Texts of several parts are joined by line breaks, and parts without a `text` string add
 * none.
 */
function contentOf(content: unknown): { text: string; images: number; calls: string[] } {
  if (typeof content === 'string') return { text: content, images: 0, calls: [] };
  const parts = Array.isArray(content) ? (content as Json[]) : [];
  const ofType = (...types: string[]) => parts.filter((part) => types.includes(String(part['type'])));
  return {
    text: parts.flatMap((part) => (typeof part['text'] === 'string' ? [part['text']] : [])).join('\n'),
    images: ofType('image', 'image_url', 'input_image').length,
    calls: ofType('tool_use').map((part) => String(part['name'])),
  };
}
