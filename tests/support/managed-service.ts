/*
 * Runs an HTTP server on the loopback address that plays sign-in, profile, run bookkeeping and
 * model access. A visit to the sign-in page leaves a code, the code is traded for tokens, an
 * access token allows a run to be reserved, and a question that names a run reaches the scripted
 * model only until the end of that run is reported. Tests steer it through the returned object,
 * whose fields are read anew at each request. Tokens and runs are kept in memory outside the
 * listening server, so they outlast a time of absence.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createServer, request as forward } from 'node:http';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { AccountProfile } from '../../common/case.ts';
import { type ModelServer, startModelServer } from './model-server.ts';

export interface ManagedService {
  /** What the program is configured with. */
  readonly url: string;
  /** What the sign-in page does with whoever comes. */
  signIn: 'accept' | 'decline' | 'other-user' | 'wrong-issuer' | 'silent';
  /** Whoever signs in next; a profile can be changed in place. */
  readonly users: AccountProfile[];
  /**
   * Read when tokens are issued: a change leaves the life of earlier ones as it was.
   */
  accessSeconds: number;
  /** The answer of `/api/model`. */
  model: Record<string, unknown>;
  /** Refuses the next reservations with this sentence. */
  refusal: string | undefined;
  readonly models: ModelServer;
  /** Reserved runs, oldest first; `ends` lists every report of their end. */
  readonly runs: { id: string; kind: string; userId: string; ends: string[] }[];
  /** Refresh tokens that it was told to forget. */
  readonly revoked: string[];
  /** Every token that it ever issued. */
  readonly issued: string[];
  /** What it was asked, oldest first. */
  readonly requests: { method: string; path: string }[];
  /** From now on nothing is answered, or nobody is there; answers under way break off. */
  goAway(how: 'hang' | 'refuse'): Promise<void>;
  /**
   * Listens at the same address as before, with all tokens and runs still known.
   */
  comeBack(): Promise<void>;
  /** Ends the life of all access tokens, as an administrator does. */
  endAccess(): void;
  close(): Promise<void>;
}

interface Grant {
  user: AccountProfile;
  /**
   * In milliseconds, compared with `Date.now()`.
   */
  expires: number;
}

export const firmUser = (id: string, name = id): AccountProfile => ({
  id,
  name,
  email: `${id}@firm.example`,
  firmName: '恒信律师事务所',
  quota: 100,
  used: 0,
  expiresAt: '2031-05-01T00:00:00.000Z',
});

/**
 * The firm's service as the program knows it: sign-in, profiles, reserved runs, and a scripted model behind them. It
 * refuses what a real one refuses, so that a client that sends nothing right doesn't pass.
 */
export async function startManagedService(
  options: { users?: readonly AccountProfile[]; accessSeconds?: number; port?: number } = {},
): Promise<ManagedService> {
  const models = await startModelServer();
  // What the sign-in page was given, kept until the exchange has to prove that it comes from the
  // same client.
  const codes = new Map<string, { user: AccountProfile; challenge: string; redirect: string }>();
  const access = new Map<string, Grant>();
  const refresh = new Map<string, AccountProfile>();
  // With 0 the system chooses a free port. The chosen one is stored here after the first start, so
  // that coming back doesn't change the address.
  let port = options.port ?? 0;
  let isHanging = false;

  const service: ManagedService = {
    url: '',
    signIn: 'accept',
    users: [...(options.users ?? [firmUser('lin', '林律师')])],
    accessSeconds: options.accessSeconds ?? 3600,
    model: {
      ...{ configured: true, api: 'openai-completions', modelId: 'firm-model', name: 'Firm model' },
      ...{ reasoning: false, vision: 1, contextWindow: '200000', maxTokens: 8192, thinkingLevel: null },
    },
    refusal: undefined,
    models,
    runs: [],
    revoked: [],
    issued: [],
    requests: [],
    async goAway(how) {
      isHanging = how === 'hang';
      // Closing alone would wait for open connections, and a hanging request would hold it up
      // without end, so they are cut as well.
      if (how === 'refuse') await new Promise((resolve) => server.close(resolve).closeAllConnections());
    },
    async comeBack() {
      isHanging = false;
      // Requests that came while it was hanging are never answered later. Cutting them lets the
      // client notice and ask again.
      server.closeAllConnections();
      if (!server.listening) await listen();
    },
    // Refresh tokens stay valid, so a client can get new access without another sign-in.
    endAccess: () => access.clear(),
    async close() {
      // It may have been closed already by `goAway('refuse')`.
      if (server.listening) await new Promise((resolve) => server.close(resolve).closeAllConnections());
      await models.close();
    },
  };

  const issue = (user: AccountProfile) => {
    const [accessToken, refreshToken] = [`access-${randomUUID()}`, `refresh-${randomUUID()}`];
    service.issued.push(accessToken, refreshToken);
    // 3600 seconds become 3,600,000 milliseconds from now.
    access.set(accessToken, { user, expires: Date.now() + service.accessSeconds * 1000 });
    refresh.set(refreshToken, user);
    return {
      access_token: accessToken,
      refresh_token: refreshToken,
      token_type: 'Bearer',
      expires_in: service.accessSeconds,
    };
  };
  // Unknown, missing and expired tokens all give undefined, which callers answer with 401.
  const userOf = (token: string | undefined) => {
    const grant = access.get(token ?? '');
    return grant && grant.expires > Date.now() ? grant.user : undefined;
  };

  /** The page that the browser is sent to. It needs no click. */
  function authorize(query: URLSearchParams, response: ServerResponse): void {
    const redirect = query.get('redirect_uri') ?? '';
    const isRight =
      query.get('client_id') === 'corvelane-desktop' &&
      query.get('response_type') === 'code' &&
      query.get('code_challenge_method') === 'S256' &&
      /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/.test(redirect);
    // Answered here and not by a redirect, since the address to go back to may be what is wrong.
    if (!isRight) return void response.writeHead(400).end('This sign-in can’t be right.');
    if (service.signIn === 'silent') return void response.writeHead(200).end('Please wait.');
    const back = new URL(redirect);
    // Goes back unchanged, also when sign-in is declined, so that the client can match the answer
    // to its own request.
    back.searchParams.set('state', query.get('state') ?? '');
    if (service.signIn === 'decline') {
      back.searchParams.set('error', 'access_denied');
    } else {
      const code = randomUUID();
      // `other-user` needs a second entry in `users`; the default list has one.
      const user = service.users[service.signIn === 'other-user' ? 1 : 0]!;
      codes.set(code, { user, challenge: query.get('code_challenge') ?? '', redirect });
      back.searchParams.set('code', code);
      back.searchParams.set(
        'iss',
        service.signIn === 'wrong-issuer' ? 'https://other.example/api/auth' : `${service.url}/api/auth/`,
      );
    }
    response.writeHead(302, { location: back.href }).end();
  }

  function exchange(form: URLSearchParams): [number, object] {
    if (form.get('client_id') !== 'corvelane-desktop') return [401, { error: 'invalid_client' }];
    if (form.get('grant_type') === 'refresh_token') {
      const user = refresh.get(form.get('refresh_token') ?? '');
      // A refresh token works once: using it again gives `invalid_grant`, and the client must go
      // on with the new one from the answer.
      refresh.delete(form.get('refresh_token') ?? '');
      return user ? [200, issue(user)] : [400, { error: 'invalid_grant' }];
    }
    const code = codes.get(form.get('code') ?? '');
    // Removed before it is checked, so a failed attempt uses up the code too.
    codes.delete(form.get('code') ?? '');
    // The client sent the hash of its secret to the sign-in page and shows the secret itself only
    // now. Hashed the same way, it must give the stored challenge.
    const verified = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    // An unknown code has no challenge and so fails the first comparison, which is why `code` is
    // certain to exist below.
    if (code?.challenge !== verified || code.redirect !== form.get('redirect_uri'))
      return [400, { error: 'invalid_grant' }];
    return [200, issue(code.user)];
  }

  function answer(path: string, body: string, token: string | undefined): [number, object] {
    if (path === '/api/auth/oauth2/token') return exchange(new URLSearchParams(body));
    // Stands before the check of the access token, as the exchange does, because a client may come
    // here with none that is still valid.
    if (path === '/api/auth/oauth2/revoke') {
      const revoked = new URLSearchParams(body).get('token') ?? '';
      refresh.delete(revoked);
      service.revoked.push(revoked);
      return [200, {}];
    }
    const user = userOf(token);
    if (!user) return [401, { error: '登录已过期，请重新登录。' }];
    if (path === '/api/me') return [200, { ...user, role: 'member' }];
    if (path === '/api/model') return [200, service.model];
    const { id, kind, status } = JSON.parse(body || '{}') as Record<string, string>;
    if (path === '/api/runs/reserve') {
      // Comes before anything is recorded: a refused run neither appears in `runs` nor raises
      // `used`. It holds until the test clears the sentence.
      if (service.refusal !== undefined) return [402, { error: service.refusal }];
      if (!id || !['conversation', 'analyze', 'draft', 'ocr'].includes(kind ?? '')) return [400, { error: 'No run.' }];
      service.runs.push({ id, kind: kind!, userId: user.id, ends: [] });
      // This is the very object in `users`, so the next `/api/me` and the test both see the higher
      // count.
      user.used++;
      return [200, {}];
    }
    // Somebody else's run is answered like one that doesn't exist.
    const run = service.runs.find((run) => run.id === id && run.userId === user.id);
    if (path !== '/api/runs/finish' || !run) return [404, { error: 'Nothing is here.' }];
    // A repeated report is added and not merged, so a test can see that an end was told twice.
    run.ends.push(status ?? '');
    return [200, {}];
  }

  /** Hands a question to the scripted model, if somebody pays for it. */
  function ask(incoming: IncomingMessage, response: ServerResponse, body: string, token: string | undefined): void {
    // Minutes of a conversation are no run of their own.
    const named = incoming.headers['x-corvelane-run-id'];
    const run = service.runs.find(({ id }) => id === named);
    // Without a run id a valid token is enough. With one, the run must have been reserved and must
    // have no reported end.
    if (!userOf(token) || (named !== undefined && (!run || run.ends.length > 0))) {
      sendJson(response, 401, { error: { message: 'The run is not reserved.' } });
      return;
    }
    // `/api/llm/chat/completions` becomes `/v1/chat/completions` at the model server.
    const target = models.origin + (incoming.url ?? '').replace('/api/llm', '/v1');
    const passed = forward(target, { method: incoming.method, headers: incoming.headers }, (answered) => {
      response.writeHead(answered.statusCode ?? 500, answered.headers);
      answered.pipe(response);
    });
    // The head of the answer may be out already, so breaking the connection is the one way left to
    // show the failure.
    passed.on('error', () => response.destroy());
    // When the client gives up, the question to the model is dropped with it.
    response.on('close', () => passed.destroy());
    passed.end(body);
  }

  const server = createServer((incoming, response) => {
    const { pathname, searchParams } = new URL(incoming.url ?? '', 'http://localhost');
    const parts: Buffer[] = [];
    incoming.on('data', (part: Buffer) => parts.push(part));
    incoming.on('end', () => {
      // Noted before the check for hanging, so that a test also sees the requests that get no
      // answer.
      service.requests.push({ method: incoming.method ?? '', path: pathname });
      if (isHanging) return;
      const body = Buffer.concat(parts).toString();
      // Some clients send the token as an API key. With neither header the token is the word
      // `undefined`, which was never issued and is refused like any other unknown one.
      const header = incoming.headers.authorization ?? `Bearer ${String(incoming.headers['x-api-key'])}`;
      const token = /^Bearer (.+)$/.exec(header)?.[1];
      if (pathname === '/api/auth/oauth2/authorize') authorize(searchParams, response);
      else if (pathname === '/account') response.end('Your account');
      else if (pathname.startsWith('/api/llm/')) ask(incoming, response, body, token);
      else sendJson(response, ...answer(pathname, body, token));
    });
  });
  const listen = () =>
    new Promise<void>((resolve, reject) => {
      // Without this a port that is taken would leave the start waiting instead of failing.
      server.once('error', reject);
      server.listen(port, '127.0.0.1', resolve);
    });
  await listen();
  ({ port } = server.address() as AddressInfo);
  // Fills in the same object and makes no copy: the handlers above read `service.url` and the
  // other fields from it.
  return Object.assign(service, { url: `http://127.0.0.1:${port}` });
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
