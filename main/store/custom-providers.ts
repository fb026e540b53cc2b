/*
 * Lists, saves, deletes and tries out model providers that the user adds. Saving and deleting hand
 * a callback to `changeProvider`, which runs it with the supervisor and the workspace. The probe
 * changes nothing: it picks the key, asks the endpoint for its models and sorts each failure into
 * a reason, first by HTTP status and otherwise by the error that was thrown.
 */
import { isRecord } from '../../common/read-json.ts';
import type {
  CustomProviderEntry,
  CustomProviderInput,
  CustomProviderModel,
  ProbeFailure,
  ProviderProbeInput,
  ProviderProbeResult,
} from '../../common/runtime.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { checkedKey, isValidHttpBaseUrl } from '../../runtime-driver/src/config.ts';
import { isCertificateProblem, modelFetch, modelsIn, networkCodeOf } from '../../runtime-driver/src/upstream.ts';
import { isManagedMode } from './managed-mode.ts';
import { changeProvider } from './providers.ts';
import type { DesktopAppStore } from './store.ts';
import { filledText, listOf } from './value-readers.ts';

/**
 * Bounds the whole probe with one signal. The message for a timeout spells out the 5 seconds and
 * has to change along with it.
 */
const PROBE_TIMEOUT_MS = 5000;

export async function listCustomProviders(store: DesktopAppStore): Promise<readonly CustomProviderEntry[]> {
  // In managed mode the list is empty, and the store isn't even initialized for it.
  if (isManagedMode()) return [];
  await store.initialize();
  return store.driver.runtimeSupervisor.listCustomProviders();
}

export function setCustomProvider(
  store: DesktopAppStore,
  workspaceId: string,
  input: CustomProviderInput,
): Promise<DesktopAppState> {
  // Field by field: a page decides nothing else about the configuration file.
  const { providerId, baseUrl, apiKey, credentialAction, models } = input;
  // Optional fields are left out when undefined, so a missing `apiKey` or `contextWindow` doesn't
  // turn into a key with no value.
  const provider: CustomProviderInput = {
    providerId,
    baseUrl,
    ...(apiKey === undefined ? {} : { apiKey }),
    credentialAction,
    models: models.map(({ id, contextWindow }): CustomProviderModel =>
      contextWindow === undefined ? { id } : { id, contextWindow },
    ),
  };
  return changeProvider(
    store,
    workspaceId,
    (supervisor, workspace) => supervisor.setCustomProvider(workspace, provider),
    { allWorkspaces: true },
  );
}

export function deleteCustomProvider(
  store: DesktopAppStore,
  workspaceId: string,
  providerId: string,
): Promise<DesktopAppState> {
  return changeProvider(
    store,
    workspaceId,
    (supervisor, workspace) => supervisor.deleteCustomProvider(workspace, providerId),
    { allWorkspaces: true },
  );
}

/** Asks an endpoint which models it has, before it is saved. Every failure is an answer; a key that can't be one throws. */
export async function probeCustomProviderModels(
  store: DesktopAppStore,
  input: ProviderProbeInput,
): Promise<ProviderProbeResult> {
  const baseUrl = input.baseUrl.trim();
  if (!isValidHttpBaseUrl(baseUrl)) {
    return { ok: false, reason: 'address', error: 'Base URL must start with http:// or https://' };
  }
  const target = `${baseUrl.replace(/\/+$/, '')}/models`;
  // Stands outside the `try`, so the error for an impossible key reaches the caller and isn't
  // turned into an answer.
  const key = probeKey(store, input);
  const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  try {
    // As the model itself will be asked, but for lists that have moved.
    const headers = key ? { authorization: `Bearer ${key}` } : {};
    const response = await modelFetch(target, { signal, redirect: 'follow', headers });
    if (!response.ok) {
      const error = `${response.status} ${response.statusText} from ${target}`;
      // Who refuses with a page is no model server.
      const isPage = response.headers.get('content-type')?.includes('html');
      // The same status can mean different things: 403 with a web page points to something in
      // between, hence "network", while 403 without one points to the key.
      const reasons = isPage ? refusalsByPage : refusals;
      // A status that isn't in the table, such as 500, is told as "refused".
      return { ok: false, reason: reasons.get(response.status) ?? 'refused', error };
    }
    // A body that is no JSON throws a SyntaxError here, which the catch below turns into
    // "no-list".
    const entries = modelsIn(await response.json());
    // Entries without a usable id are passed over. Undefined means that there was no list at all,
    // which is different from an empty one.
    const models = listOf(entries, (entry) => (isRecord(entry) ? filledText(entry['id']) : undefined));
    if (models) return { ok: true, models };
    return { ok: false, reason: 'no-list', error: `Response from ${target} is missing a "data" array` };
  } catch (error) {
    // Asked first, since an aborted request also throws and would otherwise be described by its
    // abort error.
    if (signal.aborted) return { ok: false, reason: 'no-answer', error: `Timed out after 5s contacting ${target}` };
    // Of a request that failed on its way, only the first cause says why.
    let cause = error;
    // Follows the chain down to the innermost error for the message. The reason is still worked
    // out from the outer one.
    while (cause instanceof Error && cause.cause instanceof Error) cause = cause.cause;
    return { ok: false, reason: reasonOf(error), error: cause instanceof Error ? cause.message : String(cause) };
  }
}

const refusals: ReadonlyMap<number, ProbeFailure> = new Map([
  [401, 'key'],
  [403, 'key'],
  [404, 'no-list'],
]);

/**
 * Used when the refusal came as HTML. Only 400 and 403 differ from the table above.
 */
const refusalsByPage: ReadonlyMap<number, ProbeFailure> = new Map([
  [400, 'no-list'],
  [401, 'key'],
  [403, 'network'],
  [404, 'no-list'],
]);

/**
 * The proxy codes are looked at before the certificate, and whatever is left counts as no answer.
 */
function reasonOf(error: unknown): ProbeFailure {
  if (error instanceof SyntaxError) return 'no-list';
  const code = networkCodeOf(error);
  if (code.startsWith('PROXY_')) return 'network';
  return isCertificateProblem(code) ? 'certificate' : 'no-answer';
}

function probeKey(store: DesktopAppStore, input: ProviderProbeInput): string | undefined {
  const { apiKey, providerId, credentialAction = 'keep' } = input;
  if (credentialAction === 'remove') return undefined;
  // Keeping wins over a typed key as long as the provider is known. Without a provider id the
  // typed key is used, although the action is still "keep".
  if (credentialAction === 'keep' && providerId) {
    return store.driver.runtimeSupervisor.resolveProviderApiKey(providerId);
  }
  // A blank field means no key and isn't checked; anything else must pass `checkedKey`, which can
  // throw.
  return apiKey?.trim() ? checkedKey(apiKey) : undefined;
}
