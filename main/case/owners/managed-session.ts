import type { ExtensionApi, PromptedSession } from '../../../runtime-driver/src/types.ts';
import { reloadAccountsWhenIdle } from './account-changes.ts';
import type { FirmAccount, ManagedModelConfig } from '../account/case-account.ts';
import { type CaseSide, requireFirm } from './case-side.ts';

const providerOf = (sessionId: string) => `corvelane-managed-${sessionId}`;

/** Gives a thread the firm's model for its next prompt, reserved with the service. Refuses the prompt by failing. */
export async function prepareManagedSession(side: CaseSide, session: PromptedSession): Promise<void> {
  if (side.isRestarting) throw new Error('正在保存草稿并重启，暂不能开始 Agent 任务。');
  const firm = requireFirm(side);
  await reloadAccountsWhenIdle(side, { patient: true });
  const config = await firm.beginModelRun(session.sessionId);
  try {
    if (!(await selectManagedModel(session, session.sessionId, config))) throw new Error('后台模型不可用');
  } catch (error) {
    await firm.endModelRun(session.sessionId, 'failed').catch(() => undefined);
    throw error;
  }
}

/**
 * Gives a thread that was just loaded the firm's model, so that it can be summed up before its next prompt. Until the
 * service has answered, and while nobody is signed in, it has one that answers nothing. Never waits for the service.
 */
export async function startManagedSession(
  api: Pick<ExtensionApi, 'registerProvider' | 'setModel' | 'setThinkingLevel'>,
  sessionId: string,
  firm: FirmAccount | undefined,
): Promise<void> {
  if (!(await selectManagedModel(api, sessionId, blocked()))) throw new Error('后台模型尚不可用');
  if (!firm?.snapshot.user) return;
  const take = async () => {
    const config = await firm.modelConfig();
    // What a prompt has registered meanwhile belongs to its reserved run.
    if (!firm.modelRuns.has(sessionId)) await selectManagedModel(api, sessionId, config);
  };
  take().catch(() => undefined);
}

/** Stands in place of a model: nothing that it is asked can reach one. */
function blocked(): ManagedModelConfig {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  const limits = { contextWindow: 200_000, maxTokens: 8192 };
  return {
    baseUrl: `${process.env['CORVELANE_SERVICE_URL'] ?? ''}/api/llm`,
    api: 'anthropic-messages',
    apiKey: 'signed-out',
    models: [{ id: 'managed', name: 'Managed by administrator', reasoning: false, input: ['text'], ...limits, cost }],
  };
}

async function selectManagedModel(
  session: Pick<ExtensionApi, 'registerProvider' | 'setModel' | 'setThinkingLevel'>,
  sessionId: string,
  config: ManagedModelConfig,
): Promise<boolean> {
  const provider = providerOf(sessionId);
  session.registerProvider(provider, config);
  const [model] = config.models;
  if (!model || !(await session.setModel({ provider, modelId: model.id }))) return false;
  session.setThinkingLevel(config.thinkingLevel ?? 'off');
  return true;
}
