import { modelFetch } from './network.ts';
import { createTidier } from './plain-events.ts';
import type { Tidier } from './plain-events.ts';
import type { WireForm } from './provider-table.ts';

/** For what a server may still send behind the end of an answer, so that its connection can be used again. */
const AFTER_THE_END_MS = 1000;

/**
 * The packages read the events of an answer more strictly than many servers write them, and leave out what they don't
 * understand: a word in the middle of a sentence, or a call. So each event gets the form that they know.
 */
export function fetchEventsOf(form: WireForm): typeof globalThis.fetch {
  return async (input, init) => {
    const response = await modelFetch(input, init && { ...init, body: withoutHalfCharacters(init.body ?? null) });
    if (!response.ok || !response.body) return response;
    const headers = { 'content-type': 'text/event-stream' };
    return new Response(tidied(response.body, createTidier(form)), { status: response.status, headers });
  };
}

/**
 * A cut leaves them behind, be it in a result or where an answer was stopped, and some providers refuse the whole
 * conversation for one. In JSON only they stand as such a number.
 */
function withoutHalfCharacters<Body>(body: Body): Body | string {
  if (typeof body !== 'string' || !body.includes(String.raw`\ud`)) return body;
  return body.replaceAll(/(\\\\)|\\ud[89a-f][\da-f]{2}/g, '$1');
}

function tidied(body: ReadableStream<Uint8Array>, tidier: Tidier): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  const events = createEventReader(tidier);
  const encoder = new TextEncoder();
  return new ReadableStream({
    async pull(controller) {
      for (let text = ''; !text;) {
        const { done, value } = await reader.read().catch((error: unknown) => {
          // Some servers cut the connection instead of ending it.
          if (!tidier.isWhole) throw error;
          return { done: true, value: undefined };
        });
        text = done ? events.rest() : events.take(value!);
        if (text) controller.enqueue(encoder.encode(text));
        if (!done && !tidier.isOver) continue;
        controller.close();
        // Others never end it.
        if (!done) drain(reader);
        return;
      }
    },
    cancel: (reason) => reader.cancel(reason),
  });
}

function drain(reader: ReadableStreamDefaultReader<Uint8Array>): void {
  const limit = setTimeout(() => void reader.cancel().catch(() => {}), AFTER_THE_END_MS);
  const read = async () => {
    while (!(await reader.read()).done);
  };
  read()
    .catch(() => {})
    .finally(() => clearTimeout(limit));
}

/** Gives the events that are complete, one on each line. */
function createEventReader(tidier: Tidier): { take(bytes: Uint8Array): string; rest(): string } {
  const decoder = new TextDecoder();
  let line = '';
  /** Of an event that goes on over several lines. */
  let begun = '';
  /** A whole answer instead of a stream: not every gateway can pass one on. */
  let whole = '';

  const write = (events: readonly object[]) => events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');
  const readLine = (text: string): string => {
    if (whole || text.startsWith('{')) {
      whole += `${text}\n`;
      return '';
    }
    if (text.startsWith('data:')) {
      begun += text.slice('data:'.length);
      if (begun.trim() === '[DONE]') {
        begun = '';
        return write(tidier.end());
      }
      const event = objectIn(begun);
      if (!event) return '';
      begun = '';
      return write(tidier.take(event));
    }
    if (text !== '') return '';
    // Half an event held words that nobody knows now: whoever reads it must notice. Others say only that all is well.
    const lost = begun.trimStart().startsWith('{') ? `data: ${begun}\n\n` : '';
    begun = '';
    return lost;
  };
  const readLines = (text: string): string => {
    const lines = (line + text).split(/\r?\n/);
    line = lines.pop()!;
    return lines.map(readLine).join('');
  };
  return {
    take: (bytes) => readLines(decoder.decode(bytes, { stream: true })),
    rest() {
      const last = readLines(`${decoder.decode()}\n`);
      const event = objectIn(whole);
      const events = event ? tidier.take(event) : [];
      return last + write(event || tidier.isWhole ? [...events, ...tidier.end()] : events);
    },
  };
}

function objectIn(text: string): Record<string, unknown> | undefined {
  if (!text.trimEnd().endsWith('}')) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}
