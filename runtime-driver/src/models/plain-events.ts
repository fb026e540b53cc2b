import { randomUUID } from 'node:crypto';
import type { WireForm } from './provider-table.ts';

type Fields = Record<string, unknown>;

/** Brings the events of one answer into the form that the packages read. */
export interface Tidier {
  take(event: Fields): object[];
  /** The server says that there is nothing more, or the answer is whole and its connection ends. */
  end(): object[];
  /** The answer is complete: what may still come only counts it. */
  readonly isWhole: boolean;
  readonly isOver: boolean;
}

export function createTidier(form: WireForm): Tidier {
  if (form === 'chat') return new ChatEvents();
  return form === 'messages' ? new MessagesEvents() : new ResponsesEvents();
}

class ChatEvents implements Tidier {
  isWhole = false;
  isOver = false;
  private hasAnswered = false;
  private counts = 0;

  take(event: Fields): object[] {
    const choices = Array.isArray(event['choices']) ? event['choices'].filter(isObject) : [];
    const error = choices.length > 0 || isSaying(event['error']) ? event['error'] : errorIn(event);
    if (isSaying(error)) return [{ error: plainError(error) }];
    // Only one answer was asked for.
    const choice = choices.find(({ index }) => !index) ?? choices[0] ?? {};
    const usage = countsIn(event['usage'] ?? choice['usage']);
    if (usage) this.counts++;
    const delta = this.deltaOf(choice);
    const finish = choice['finish_reason'];
    const reason = typeof finish === 'string' && finish !== '' && finish !== 'null' ? finish : undefined;
    this.isWhole ||= reason !== undefined;
    if (!delta && !reason && !usage) return [];
    const plain = { index: 0, ...(delta && { delta }), ...(reason && { finish_reason: reason }) };
    return [{ choices: delta || reason ? [plain] : [], ...(usage && { usage }) }];
  }

  end(): object[] {
    this.isOver = true;
    // Some services name no reason, and count what they have said when all of it is. Without that count it may be a
    // gateway that says so, although the service behind it broke off.
    if (this.isWhole || this.counts !== 1 || !this.hasAnswered) return [];
    this.isWhole = true;
    return [{ choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] }];
  }

  private deltaOf({ delta, message, text }: Fields): object | undefined {
    // Some repeat at the end, as a message, what they have said.
    const said = isObject(delta)
      ? delta
      : this.hasAnswered
        ? undefined
        : isObject(message)
          ? message
          : { content: text };
    if (!said) return undefined;
    const { content, reasoning_content, reasoning, refusal, reasoning_details, tool_calls } = said;
    const thought = [reasoning_content, reasoning].find((value) => typeof value === 'string' && value !== '');
    const calls = listOf(tool_calls).filter(isSaying).map(plainCall);
    const plain = {
      ...(isContent(content) && { content }),
      ...(thought !== undefined && { reasoning_content: thought }),
      ...(typeof refusal === 'string' && { refusal }),
      ...(Array.isArray(reasoning_details) && { reasoning_details }),
      ...(calls.length > 0 && { tool_calls: calls }),
    };
    if (Object.keys(plain).length === 0) return undefined;
    this.hasAnswered ||= Boolean(thought ?? plain.tool_calls ?? (content !== '' && plain.content));
    return plain;
  }
}

function plainCall({ index, id, function: called, extra_content }: Fields): Fields {
  const { name, arguments: input } = isObject(called) ? called : {};
  return {
    ...(typeof index === 'number' && { index }),
    ...(typeof id === 'string' && { id }),
    function: {
      ...(typeof name === 'string' && { name }),
      ...(isSaying(input) && { arguments: typeof input === 'string' ? input : JSON.stringify(input) }),
    },
    ...(isObject(extra_content) && { extra_content }),
  };
}

class MessagesEvents implements Tidier {
  isWhole = false;
  isOver = false;
  /** The blocks that have begun and not ended, each with the arguments of a call that came with its beginning. */
  private readonly open = new Map<unknown, string>();

  take(event: Fields): object[] {
    const { type, index } = event;
    if (type === 'message_start') {
      const message = isObject(event['message']) ? event['message'] : {};
      return [{ type, message: { ...message, usage: { input_tokens: 0, ...countsIn(message['usage']) } } }];
    }
    if (type === 'content_block_start' && isObject(event['content_block']))
      return this.begin(index, event['content_block']);
    if (type === 'content_block_delta' && isObject(event['delta']) && event['delta']['partial_json']) {
      // Then they come a second time.
      this.open.set(index, '');
    }
    if (type === 'content_block_stop') return this.close(index);
    if (type === 'message_delta') {
      const delta = isObject(event['delta']) ? event['delta'] : {};
      this.isWhole ||= typeof delta['stop_reason'] === 'string';
      const usage = { output_tokens: 0, ...countsIn(event['usage']) };
      return [...[...this.open.keys()].flatMap((block) => this.close(block)), { ...event, delta, usage }];
    }
    this.isOver ||= type === 'message_stop';
    const error = type === 'error' || type === undefined ? (event['error'] ?? errorIn(event)) : undefined;
    return [isSaying(error) ? { type: 'error', error: { type: 'error', ...plainError(error) } } : event];
  }

  end(): object[] {
    const isMissing = this.isWhole && !this.isOver;
    this.isOver = true;
    return isMissing ? [{ type: 'message_stop' }] : [];
  }

  private begin(index: unknown, block: Fields): object[] {
    const { type, text, input, id } = block;
    const start = (content_block: object) => ({ type: 'content_block_start', index, content_block });
    const isCall = type === 'tool_use';
    this.open.set(index, isCall && isSaying(input) ? JSON.stringify(input) : '');
    if (isCall) return [start({ ...block, id: typeof id === 'string' ? id : '', input: {} })];
    if (type !== 'text' || !isSaying(text)) return [start(type === 'text' ? { type, text: '' } : block)];
    return [start({ type, text: '' }), { type: 'content_block_delta', index, delta: { type: 'text_delta', text } }];
  }

  private close(index: unknown): object[] {
    const partial_json = this.open.get(index);
    this.open.delete(index);
    const stop = { type: 'content_block_stop', index };
    if (!partial_json) return [stop];
    return [{ type: 'content_block_delta', index, delta: { type: 'input_json_delta', partial_json } }, stop];
  }
}

class ResponsesEvents implements Tidier {
  isWhole = false;
  isOver = false;
  /**
   * Some servers give one item another id with every event, and only its place stays the same. The package fails over
   * an id that it hasn't seen begin, so each item keeps its first one.
   */
  private readonly ids = new Map<unknown, string>();

  take(event: Fields): object[] {
    const { type, output_index: place } = event;
    const failed = type === 'response.failed' && isObject(event['response']) ? event['response'] : undefined;
    const isError = failed || type === 'error' || type === undefined;
    const error = isError ? ((failed ?? event)['error'] ?? errorIn(event)) : undefined;
    if (isSaying(error)) return [{ type: 'error', sequence_number: 0, message: plainError(error)['message'] }];
    this.isOver ||= type === 'response.completed' || type === 'response.incomplete';
    this.isWhole ||= this.isOver;
    if (place === undefined) return [event];
    const item = isObject(event['item']) ? event['item'] : undefined;
    const found = item ? item['id'] : event['item_id'];
    const id = this.ids.get(place) ?? (typeof found === 'string' ? found : randomUUID());
    this.ids.set(place, id);
    if (!item) return [{ ...event, item_id: id }];
    const { arguments: input, status } = item;
    const call = item['type'] === 'function_call' && { arguments: input ?? '', status: status ?? 'completed' };
    return [{ ...event, item: { ...item, ...call, id } }];
  }

  end(): object[] {
    this.isOver = true;
    return [];
  }
}

function isObject(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function listOf(value: unknown): Fields[] {
  return (Array.isArray(value) ? value : [value]).filter(isObject);
}

function isContent(value: unknown): boolean {
  return typeof value === 'string' || (Array.isArray(value) && value.every((part) => isObject(part) && part['type']));
}

/** Some servers send every field that they know, most of them empty. */
function isSaying(value: unknown): boolean {
  if (typeof value === 'object' && value !== null) return Object.keys(value).length > 0;
  return typeof value === 'string' && value !== '';
}

function countsIn(usage: unknown): Fields | undefined {
  if (!isObject(usage)) return undefined;
  const counts = Object.entries(usage).flatMap(([name, value]) => {
    const count = typeof value === 'number' ? value : countsIn(value);
    return count === undefined ? [] : [[name, count] as const];
  });
  return counts.length > 0 ? Object.fromEntries(counts) : undefined;
}

/** An error that stands by itself: `{"code":500,"msg":"…"}`. */
function errorIn(event: Fields): unknown {
  const { code, message, msg, detail } = event;
  const isFine = code === 0 || code === 200;
  return !isFine && [message, msg, detail].some(isSaying) ? event : undefined;
}

/** Whatever form it has, its words stay together for whoever explains it. */
function plainError(error: unknown): Fields {
  const { code, status } = isObject(error) ? error : {};
  const number = Number(code ?? status);
  return {
    message: typeof error === 'string' ? error : JSON.stringify(error),
    ...(Number.isInteger(number) && { code: number }),
  };
}
