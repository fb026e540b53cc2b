import { createServer } from 'node:http';
import type { OutgoingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface CallbackAnswer<Result> {
  status: number;
  headers?: OutgoingHttpHeaders;
  body: string;
  /** What the wait ends with once the page has its answer. Without it the request was none of ours, and the wait goes on. */
  outcome?: { value: Result } | { error: Error };
}

export interface BrowserCallback<Result> {
  readonly port: number;
  /** Only the first outcome counts. It may fail before anybody waits for it. */
  readonly result: Promise<Result>;
  /** Ends the wait, if it still goes on. */
  end(error: Error): void;
}

const REQUEST_TIMEOUT_MS = 10_000;
const NO_ADDRESS: CallbackAnswer<never> = { status: 400, body: 'Invalid request' };

/** Waits on this computer for what a page in the user's browser brings back. Any other program can ask here too. */
export async function awaitBrowser<Result>(
  patience: { ms: number; error: Error },
  answer: (url: URL, method: string | undefined) => CallbackAnswer<Result>,
): Promise<BrowserCallback<Result>> {
  const server = createServer({ headersTimeout: REQUEST_TIMEOUT_MS, requestTimeout: REQUEST_TIMEOUT_MS });
  let finish = (_outcome: { value: Result } | { error: Error }) => {};
  const result = new Promise<Result>((resolve, reject) => {
    finish = (outcome) => {
      clearTimeout(timer);
      server.close();
      server.closeAllConnections();
      if ('error' in outcome) reject(outcome.error);
      else resolve(outcome.value);
    };
  });
  result.catch(() => {});
  const timer = setTimeout(() => finish({ error: patience.error }), patience.ms);
  timer.unref();
  server.on('request', (request, response) => {
    const url = URL.canParse(request.url ?? '', 'http://localhost')
      ? new URL(request.url ?? '', 'http://localhost')
      : undefined;
    const { status, headers, body, outcome } = url ? answer(url, request.method) : NO_ADDRESS;
    response.writeHead(status, { ...headers, connection: 'close' });
    response.end(body, () => outcome && finish(outcome));
  });
  try {
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(0, '127.0.0.1', resolve);
    });
  } catch (error) {
    clearTimeout(timer);
    throw error;
  }
  server.on('error', (error) => finish({ error }));
  return { port: (server.address() as AddressInfo).port, result, end: (error) => finish({ error }) };
}
