import tls from 'node:tls';
import type { Dispatcher, RequestInit as PatientRequest } from 'undici';
import { proxyFor } from './proxy.ts';

/**
 * A local server may read a long case for many minutes before its first word, so only the user's patience ends a
 * request. Redirects aren't followed: the key would travel to wherever they lead.
 */
const PATIENT = { headersTimeout: 0, bodyTimeout: 0 } as const;
let trust: ReturnType<typeof systemTrust>;
/** By proxy; the one without a name asks directly. */
const agents = new Map<string | undefined, Dispatcher>();

/** Honours the firm's proxy from the environment, except for servers on this computer. */
export const modelFetch: typeof globalThis.fetch = async (input, init) => {
  try {
    return await send(input, init);
  } catch (error) {
    // Nothing was sent yet. Reading the system's list takes a tenth of a second, so it is read only for those who need it.
    if (trust || !isCertificateProblem(networkCodeOf(error))) throw error;
    trust = systemTrust();
    if (!trust) throw error;
    agents.clear();
    return send(input, init);
  }
};

/** A firm's own certificates, with which its proxy signs, stand in the system's list. Older versions of Node can't read it. */
function systemTrust() {
  const { getCACertificates } = tls as { getCACertificates?: (kind: 'default' | 'system') => string[] };
  if (!getCACertificates) return undefined;
  const ca = [...new Set([...getCACertificates('default'), ...getCACertificates('system')])];
  const connect = { secureContext: tls.createSecureContext({ ca }) };
  return { connect, requestTls: connect, proxyTls: connect };
}

/** Not every failure of a safe connection: it also fails where the server knows none. */
export const isCertificateProblem = (code: string) => /CERT|SIGNATURE/.test(code);

/** The code of the deepest cause that has one. */
export function networkCodeOf(error: unknown): string {
  if (typeof error !== 'object' || error === null) return '';
  const { code, cause, message } = error as { code?: unknown; cause?: unknown; message?: unknown };
  const refusal = typeof message === 'string' ? /^Proxy .{0,30}\((\d+)\)/.exec(message)?.[1] : undefined;
  return networkCodeOf(cause) || (refusal ? `PROXY_${refusal}` : typeof code === 'string' ? code : '');
}

const send: typeof globalThis.fetch = async (input, init) => {
  const url = input instanceof Request ? input.url : String(input);
  // Loaded with the first request: it takes longer than all else that start-up needs of this component.
  const undici = await import('undici');
  const proxy = proxyFor(url);
  let dispatcher = agents.get(proxy);
  if (!dispatcher) {
    const options = { ...PATIENT, ...trust };
    // Strict proxies open a tunnel for safe connections alone, and pass on all else.
    const passingOn = {
      proxyTunnel: false,
      factory: (origin: URL, own: object) => new undici.Pool(origin, { ...own, ...PATIENT }),
    };
    dispatcher = proxy ? new undici.ProxyAgent({ ...options, ...passingOn, uri: proxy }) : new undici.Agent(options);
    agents.set(proxy, dispatcher);
  }
  const response = await undici.fetch(url, { redirect: 'manual', ...init, dispatcher } as PatientRequest);
  return response.ok ? (response as unknown as Response) : withoutMostOf(response as unknown as Response);
};

/** What a server has to say when it refuses is short. One that sends megabytes, or never ends, is read no further. */
const MOST_BYTES_OF_REFUSAL = 100_000;
const LONGEST_REFUSAL_MS = 5000;

function withoutMostOf(response: Response): Response {
  const { body, status, statusText, headers } = response;
  if (!body) return response;
  let left = MOST_BYTES_OF_REFUSAL;
  let limit: NodeJS.Timeout | undefined;
  const beginning = new TransformStream<Uint8Array, Uint8Array>({
    start(controller) {
      limit = setTimeout(() => controller.terminate(), LONGEST_REFUSAL_MS).unref();
    },
    flush: () => clearTimeout(limit),
    transform(bytes, controller) {
      controller.enqueue(bytes.subarray(0, left));
      left -= bytes.length;
      if (left > 0) return;
      clearTimeout(limit);
      controller.terminate();
    },
  });
  return new Response(body.pipeThrough(beginning), { status, statusText, headers: [...headers] });
}
