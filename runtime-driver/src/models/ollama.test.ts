import { createServer } from 'node:http';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { checkOllamaWindow } from './ollama.ts';

let server: Server | undefined;
afterEach(() => server?.close().closeAllConnections());

/** A server that loads the model with the given window when it is first asked for it. */
async function start(window: number | undefined): Promise<string> {
  let loaded = false;
  server = createServer((request, response) => {
    if (request.url === '/api/generate') loaded = true;
    const models = loaded ? [{ name: 'qwen3:8b', context_length: window }] : [];
    response.end(JSON.stringify(request.url === '/api/ps' ? { models } : {}));
  });
  await new Promise<void>((resolve) => server?.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
}

const prompt = (characters: number) => [{ role: 'system' as const, content: '案'.repeat(characters) }];
const { signal } = new AbortController();

test.each([
  ['fits', 4096, 1000, undefined],
  [
    'would lose its beginning',
    4096,
    9000,
    {
      kind: 'refused',
      message: expect.stringMatching(
        /^Ollama is set to read only 4,096 tokens at once, and this conversation has about 6,\d{3}\. Raise/,
      ) as string,
    },
  ],
  ['outgrows a sensible setting', 32_768, 60_000, { kind: 'tooLong' }],
  ['meets a server that tells no window', undefined, 9000, undefined],
])('a conversation that %s', async (_name, window, characters, error) => {
  const check = checkOllamaWindow(await start(window), 'qwen3:8b', prompt(characters), signal);
  if (error) await expect(check).rejects.toMatchObject(error);
  else await expect(check).resolves.toBeUndefined();
});
