import { randomUUID } from 'node:crypto';
import type { ProviderConfig, RunStatus } from '../../../runtime-driver/src/types.ts';
import { createMemoryModelSource } from '../../../runtime-driver/src/upstream.ts';
import type { ManagedModelConfig, ModelOptions, ModelWork } from './case-account.ts';
import { refreshAccount } from './account-actions.ts';
import type { AccountClient } from './account-client.ts';
import { reloadAtBoundary } from './reload-credentials.ts';
import { authorized, renewedToken } from './tokens.ts';

/** The model for one prompt of a thread, reserved and paid for by the firm. */
export async function beginModelRun(client: AccountClient, sessionId: string): Promise<ManagedModelConfig> {
  await reloadAtBoundary(client);
  // Its end was never reported.
  if (client.modelRuns.has(sessionId)) await endModelRun(client, sessionId, 'failed');
  const runId = randomUUID();
  const config = await modelConfig(client, runId);
  await reserve(client, runId, 'conversation');
  client.modelRuns.set(sessionId, runId);
  return config;
}

export async function endModelRun(client: AccountClient, sessionId: string, status: RunStatus): Promise<void> {
  const runId = client.modelRuns.get(sessionId);
  client.modelRuns.delete(sessionId);
  if (runId !== undefined) await finish(client, runId, status);
}

export async function reserve(client: AccountClient, id: string, kind: ModelWork): Promise<void> {
  if (!client.configured) return;
  await authorized(client, '/api/runs/reserve', { id, kind });
  client.openRuns.add(id);
  try {
    await refreshAccount(client);
  } catch (error) {
    // The run will not take place, and the firm would pay for it.
    await finish(client, id, 'failed').catch(() => undefined);
    throw error;
  }
}

export async function finish(client: AccountClient, id: string, status: RunStatus): Promise<void> {
  if (!client.configured) return;
  client.openRuns.delete(id);
  await authorized(client, '/api/runs/finish', { id, status });
}

/**
 * The firm's model. Its key is read anew for each answer: a long run outlives its first token. A conversation keeps it
 * after its run, and may be summed up then: that belongs to no run, and to whoever is signed in.
 */
export async function modelConfig(client: AccountClient, runId?: string): Promise<ManagedModelConfig> {
  const reply = Object(await authorized(client, '/api/model')) as Record<string, unknown>;
  if (!reply['configured']) throw new Error('管理员尚未配置模型，请联系管理员');
  const { activeId } = client;
  const isInRun = () => runId !== undefined && client.openRuns.has(runId);
  const payer = () => (isInRun() ? activeId : client.activeId) ?? '';
  const config: ProviderConfig = {
    baseUrl: `${client.serviceUrl}/api/llm`,
    get apiKey() {
      return client.find(payer())?.credentials?.accessToken ?? '';
    },
    renewApiKey: (refused) => renewedToken(client, payer(), refused),
    get headers() {
      return isInRun() ? { 'x-corvelane-run-id': runId! } : {};
    },
    api: String(reply['api']),
    models: [
      {
        id: String(reply['modelId']),
        name: String(reply['name']),
        reasoning: reply['reasoning'] === true,
        input: reply['vision'] ? ['text', 'image'] : ['text'],
        contextWindow: Number(reply['contextWindow']),
        maxTokens: Number(reply['maxTokens']),
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
      },
    ],
  };
  return Object.assign(config, { thinkingLevel: reply['thinkingLevel'] as string | undefined });
}

const TASK_PROVIDER = 'corvelane-managed';

/** The same for a piece of work outside threads. Nothing of it is written down. */
export async function modelOptions(client: AccountClient, runId?: string): Promise<ModelOptions> {
  const config = await modelConfig(client, runId);
  const modelRegistry = createMemoryModelSource();
  modelRegistry.registerProvider(TASK_PROVIDER, config);
  return {
    modelRegistry,
    model: { provider: TASK_PROVIDER, modelId: config.models[0]!.id },
    ...(config.thinkingLevel && { thinkingLevel: config.thinkingLevel }),
  };
}
