import { createHash, randomBytes } from 'node:crypto';
import type { LoginCallbacks } from '../types.ts';
import { awaitBrowser } from './browser-callback.ts';
import { modelFetch } from './network.ts';

const PATIENCE_MS = 5 * 60 * 1000;

/**
 * Lets the user sign in to OpenRouter in the browser and gives the key that it makes for this application. The answer
 * comes back to a server on this computer, under a path that only the browser page was told.
 */
export async function signInWithBrowser(
  { onAuth }: Pick<LoginCallbacks, 'onAuth'>,
  origin = 'https://openrouter.ai',
): Promise<string> {
  const verifier = randomBytes(32).toString('base64url');
  const path = `/${randomBytes(24).toString('base64url')}`;
  const callback = await awaitBrowser<string>(
    { ms: PATIENCE_MS, error: new Error('The sign-in was not finished within 5 minutes. Start it again.') },
    ({ pathname, searchParams }) => {
      if (pathname !== path) return { status: 404, body: '' };
      const code = searchParams.get('code');
      return {
        status: 200,
        headers: { 'content-type': 'text/html; charset=utf-8' },
        body: pageOf(code ? SIGNED_IN : CANCELLED),
        outcome: code ? { value: code } : { error: new Error('Login cancelled.') },
      };
    },
  );
  try {
    const address = new URL('/auth', origin);
    address.searchParams.set('callback_url', `http://localhost:${callback.port}${path}`);
    address.searchParams.set('code_challenge', createHash('sha256').update(verifier).digest('base64url'));
    address.searchParams.set('code_challenge_method', 'S256');
    // The window may still be showing something when the browser has answered already.
    const opened = onAuth({ url: address.href });
    const code = await Promise.race([callback.result, opened.then(() => callback.result)]);
    return await exchangeCode(origin, code, verifier);
  } finally {
    callback.end(new Error('Login cancelled.'));
  }
}

async function exchangeCode(origin: string, code: string, verifier: string): Promise<string> {
  const failure = new Error("OpenRouter didn't complete the sign-in. Start it again.");
  try {
    const response = await modelFetch(new URL('/api/v1/auth/keys', origin), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: 'S256' }),
      signal: AbortSignal.timeout(30_000),
    });
    const { key } = (await response.json()) as { key?: unknown };
    if (typeof key === 'string' && key) return key;
  } catch {
    // Whatever went wrong there, the user can only try again.
  }
  throw failure;
}

const SIGNED_IN = [
  'You are signed in. You can close this page and go back to Corvelane.',
  '登录成功。您可以关闭此页面并返回 Corvelane。',
];
const CANCELLED = ['The sign-in was cancelled. You can close this page.', '登录已取消。您可以关闭此页面。'];

function pageOf(lines: readonly string[]): string {
  const text = lines.map((line) => `<p>${line}</p>`).join('');
  return `<!doctype html><meta charset="utf-8"><title>Corvelane</title><style>:root{color-scheme:light dark}body{font:16px system-ui;text-align:center;margin-top:20vh}</style>${text}`;
}
