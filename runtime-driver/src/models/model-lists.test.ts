import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { ModelLists } from './model-lists.ts';

test('the models of a provider stay when it gives no list of them', async () => {
  const answers: [status: number, body: string][] = [
    [200, '{"data":[{"id":"a"}]}'],
    [500, ''],
    [200, '<html>Maintenance</html>'],
    [200, '{"data":[]}'],
  ];
  const server = createServer((_request, response) => {
    const [status, body] = answers.shift()!;
    response.writeHead(status).end(body);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const lists = new ModelLists(join(tmpdir(), randomUUID(), 'lists.json'));
  const provider = { id: 'office', baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, key: 'sk' };
  await lists.ask(provider);
  for (let left = answers.length; left > 0; left--) await expect(lists.ask(provider)).rejects.toThrow();
  expect(lists.get('office')?.models).toMatchObject([{ id: 'a' }]);
});
