import { modelFetch } from './network.ts';

/**
 * Some servers of the responses form give one item another id with every event, and only its place stays the same. The
 * package that reads the events fails over an id that it hasn't seen begin, so each item keeps its first one.
 */
export const fetchWithSteadyItems: typeof globalThis.fetch = async (input, init) => {
  const response = await modelFetch(input, init);
  if (!response.ok || !response.body || !response.headers.get('content-type')?.includes('event-stream'))
    return response;
  const { status, headers } = response;
  return new Response(response.body.pipeThrough(steadyItems()), { status, headers: [...headers] });
};

function steadyItems(): TransformStream<Uint8Array, Uint8Array> {
  const ids = new Map<unknown, string>();
  const [decoder, encoder] = [new TextDecoder(), new TextEncoder()];
  let last = '';
  return new TransformStream({
    transform(bytes, controller) {
      const lines = (last + decoder.decode(bytes, { stream: true })).split('\n');
      last = lines.pop()!;
      if (lines.length > 0)
        controller.enqueue(encoder.encode(`${lines.map((line) => steady(line, ids)).join('\n')}\n`));
    },
    flush: (controller) => controller.enqueue(encoder.encode(steady(last + decoder.decode(), ids))),
  });
}

interface ItemEvent {
  output_index?: unknown;
  item_id?: unknown;
  item?: { id?: unknown } | null;
}

function steady(line: string, ids: Map<unknown, string>): string {
  if (!line.startsWith('data:') || !line.includes('"output_index"')) return line;
  let event: ItemEvent;
  try {
    event = JSON.parse(line.slice('data:'.length)) as ItemEvent;
  } catch {
    return line;
  }
  const found = event.item?.id ?? event.item_id;
  const id = ids.get(event.output_index);
  if (id === undefined && typeof found === 'string') ids.set(event.output_index, found);
  if (id === undefined || found === id) return line;
  const changed = event.item ? { ...event, item: { ...event.item, id } } : { ...event, item_id: id };
  return `data: ${JSON.stringify(changed)}`;
}
