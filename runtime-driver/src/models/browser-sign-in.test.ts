/*
 * Runs signInWithBrowser against a provider played by a local HTTP server, with a function passed
 * to signIn playing the browser. onAuth notes the challenge from the address it gets, and the
 * server later hashes the verifier from the exchange and compares the two. Server and origin are
 * new for each test.
 */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { signInWithBrowser } from './browser-sign-in.ts';

let provider: Server;
let origin: string;
/**
 * Set by onAuth before the browser's part starts, because the provider's check reads it as soon as
 * the code is exchanged.
 */
let challenge = '';

/** Gives a key for the code "good", if the verifier fits what the browser was sent with. */
beforeEach(async () => {
  provider = createServer((request, response) => {
    const parts: Buffer[] = [];
    request.on('data', (part: Buffer) => parts.push(part));
    request.on('end', () => {
      const { code, code_verifier } = JSON.parse(Buffer.concat(parts).toString()) as Record<string, string>;
      const fits =
        createHash('sha256')
          .update(code_verifier ?? '')
          .digest('base64url') === challenge;
      response
        .writeHead(code === 'good' && fits ? 200 : 403)
        .end(JSON.stringify(code === 'good' && fits ? { key: 'sk-new' } : {}));
    });
  });
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => provider.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
});
afterEach(() => void provider.close());

const signIn = (answer: (callback: URL) => Promise<unknown>) =>
  signInWithBrowser(
    {
      onAuth: async ({ url }) => {
        const { searchParams } = new URL(url);
        challenge = searchParams.get('code_challenge') ?? '';
        // A rejection here passes through onAuth and ends the sign-in with that same error.
        await answer(new URL(searchParams.get('callback_url') ?? ''));
      },
    },
    origin,
  );
const visit = (callback: URL, query: string) => fetch(`${callback.href}${query}`);

test('the user signs in and the key comes back', async () => {
  let page = '';
  const key = await signIn(async (callback) => {
    // A wrong path gets no outcome, so even with a good code the wait goes on and the real visit
    // can still finish it.
    const stranger = await fetch(new URL('/guess?code=good', callback));
    expect(stranger.status).toBe(404);
    page = await (await visit(callback, '?code=good')).text();
  });
  expect(key).toBe('sk-new');
  expect(page).toContain('You are signed in.');
});

// With a bad code the page itself still loads; the sign-in fails afterwards, when the exchange
// gets a 403 without a key.
test.each([
  ['the user declines', (callback: URL) => visit(callback, '?error=access_denied'), 'Login cancelled.'],
  [
    'the provider takes it back',
    (callback: URL) => visit(callback, '?code=bad'),
    "OpenRouter didn't complete the sign-in. Start it again.",
  ],
  [
    'no browser can be opened',
    () => Promise.reject(new Error('Main window is not available for login.')),
    'Main window is not available for login.',
  ],
])('when %s it ends with a sentence', async (_name, answer, message) => {
  await expect(signIn(answer)).rejects.toThrow(message);
});
