import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';

/** The one address the windows know. Nothing listens there: every request is answered by interception. */
export const origin = 'https://corvelane.localhost';
export const pageAddress = `${origin}/`;
/** Requests below this path are answered by the layer itself. */
export const shellPath = '/.shell/';

export interface PageResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
}

const types: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.pfb': 'application/octet-stream',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

// `frame-src` is for the layer's own dialogs.
const pagePolicy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self'",
  "worker-src 'self'",
  "frame-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');

/** A worker obeys its own header, not the page's; those that decode pictures need compiled code. */
const workerPolicy = "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; connect-src 'self'; font-src data:";

export function respond(
  status: number,
  type: string,
  body: string | Uint8Array,
  headers: Record<string, string> = {},
): PageResponse {
  return {
    status,
    // File names carry no hash, so a kept copy could be of an older build.
    headers: { 'content-type': type, 'cache-control': 'no-store', 'x-content-type-options': 'nosniff', ...headers },
    body: typeof body === 'string' ? Buffer.from(body) : body,
  };
}

/** Answers with a file of the built page; `/` is its entry. */
export async function servePageFile(folder: string, path: string): Promise<PageResponse> {
  const name = path === '/' ? 'index.html' : normalize(decodeURIComponent(path)).slice(1);
  const file = join(folder, name);
  if (!file.startsWith(folder + sep)) return respond(404, 'text/plain', '');
  try {
    const body = await readFile(file);
    const policy = /\bworker\b/.test(name) ? workerPolicy : pagePolicy;
    return respond(200, types[extname(file).toLowerCase()] ?? 'application/octet-stream', body, {
      'content-security-policy': policy,
      // A frame without an origin fetches its script as a stranger would.
      'access-control-allow-origin': 'null',
    });
  } catch {
    return respond(404, 'text/plain', '');
  }
}
