import {
  thinkingLevels,
  type ModelSettingsSnapshot,
  type RuntimeModel,
  type RuntimeSnapshot,
  type ThinkingLevel,
} from '../../../common/runtime.ts';
import type { DesktopAppState, WorkspaceRecord } from '../../../common/state.ts';
import { providerRankForId } from './provider-options.ts';

export interface ModelOption {
  value: string;
  label: string;
  description: string;
  providerId: string;
  modelId: string;
}

export interface ThinkingOption {
  value: ThinkingLevel;
  label: string;
  description: string;
}

const THINKING_OPTIONS: readonly ThinkingOption[] = [
  { value: 'off', label: 'Off', description: 'Disable optional reasoning' },
  { value: 'minimal', label: 'Minimal', description: 'Use the lightest reasoning effort' },
  { value: 'low', label: 'Low', description: 'Fast responses with lighter reasoning' },
  { value: 'medium', label: 'Medium', description: 'Balances speed and reasoning depth for everyday tasks' },
  { value: 'high', label: 'High', description: 'Greater reasoning depth for complex problems' },
  { value: 'xhigh', label: 'Extra High', description: 'Extra high reasoning depth for complex problems' },
  { value: 'max', label: 'Max', description: 'Maximum reasoning depth for supported models' },
];

export const MODEL_OPTIONS_EMPTY_TITLE = 'No models available';
export const MODEL_OPTIONS_EMPTY_DESCRIPTION = 'Open Settings to enable a model or log in to a provider.';

/** The model settings of the runtime give way to the others as a whole: a default that these lack is no default. */
function applyModelSettings(
  runtime: RuntimeSnapshot | undefined,
  settings: ModelSettingsSnapshot | undefined,
): RuntimeSnapshot | undefined {
  if (!runtime || !settings) return runtime;
  const { defaultProvider: _, defaultModelId: __, defaultThinkingLevel: ___, ...others } = runtime.settings;
  return { ...runtime, settings: { ...others, ...settings } };
}

/** The last answer for each runtime: pushes of the state come many times a second, other models hardly ever. */
const effective = new WeakMap<RuntimeSnapshot, { settings: ModelSettingsSnapshot; runtime: RuntimeSnapshot }>();

/** The runtime of a workspace with the model settings that apply there; before a project is chosen, the user's own. */
export function getEffectiveModelRuntime(
  state: Pick<DesktopAppState, 'runtimeByWorkspace' | 'userRuntime' | 'modelSettingsScopeMode' | 'globalModelSettings'>,
  workspace: Pick<WorkspaceRecord, 'id'> | undefined,
): RuntimeSnapshot | undefined {
  if (!workspace) return state.userRuntime;
  const published = state.runtimeByWorkspace[workspace.id];
  if (!published || state.modelSettingsScopeMode !== 'app-global') return published;
  const known = effective.get(published);
  if (known?.settings === state.globalModelSettings) return known.runtime;
  const runtime = applyModelSettings(published, state.globalModelSettings)!;
  effective.set(published, { settings: state.globalModelSettings, runtime });
  return runtime;
}

export function isModelEnabled(
  model: Pick<RuntimeModel, 'providerId' | 'modelId' | 'enabled'>,
  { enabledModelPatterns }: Pick<ModelSettingsSnapshot, 'enabledModelPatterns'>,
): boolean {
  if (model.enabled !== undefined) return model.enabled;
  return enabledModelPatterns.length === 0 || enabledModelPatterns.includes(`${model.providerId}/${model.modelId}`);
}

const options = new WeakMap<RuntimeSnapshot, readonly ModelOption[]>();

/** The models that a user can choose now. */
export function buildModelOptions(runtime: RuntimeSnapshot | undefined): readonly ModelOption[] {
  if (!runtime) return [];
  const known = options.get(runtime);
  if (known) return known;
  const built = runtime.models
    .filter((model) => model.available && isModelEnabled(model, runtime.settings))
    .map((model) => ({
      model,
      rank: providerRankForId(runtime, model.providerId),
      name: `${model.providerName} ${model.label}`,
    }))
    .toSorted((left, right) => left.rank - right.rank || left.name.localeCompare(right.name))
    .map(({ model: { providerId, providerName, modelId, label } }) => ({
      value: modelId,
      label: `${providerName} · ${label}`,
      description: modelId,
      providerId,
      modelId,
    }));
  options.set(runtime, built);
  return built;
}

interface ChosenModel {
  provider?: string | undefined;
  modelId?: string | undefined;
  thinkingLevel?: string | undefined;
}

/** What was chosen, and the defaults where nothing was; a default model counts only as long as it can be chosen. */
export function resolveModelChoice(
  runtime: RuntimeSnapshot | undefined,
  chosen: ChosenModel = {},
): Required<ChosenModel> {
  const { defaultProvider, defaultModelId, defaultThinkingLevel } = runtime?.settings ?? {};
  const isOffered = buildModelOptions(runtime).some(
    ({ providerId, modelId }) => providerId === defaultProvider && modelId === defaultModelId,
  );
  return {
    provider: chosen.provider ?? (isOffered ? defaultProvider : undefined),
    modelId: chosen.modelId ?? (isOffered ? defaultModelId : undefined),
    thinkingLevel: chosen.thinkingLevel ?? defaultThinkingLevel,
  };
}

/**
 * The first model that is chosen becomes the default, or it would have to be chosen for every conversation. Where each
 * project has its own, one conversation's model says nothing of the others, and only a trusted project can keep it.
 */
export function choiceBecomesDefault(
  { modelSettingsScopeMode }: Pick<DesktopAppState, 'modelSettingsScopeMode'>,
  runtime: RuntimeSnapshot | undefined,
): boolean {
  return modelSettingsScopeMode === 'app-global' && !runtime?.settings.defaultModelId;
}

/** What the model can be asked for; nothing for a model that is not known. */
export function getModelThinkingLevels(
  runtime: RuntimeSnapshot | undefined,
  provider: string | undefined = runtime?.settings.defaultProvider,
  modelId: string | undefined = runtime?.settings.defaultModelId,
): readonly string[] {
  const model = runtime?.models.find((one) => one.providerId === provider && one.modelId === modelId);
  if (!model) return [];
  return model.thinkingLevels ?? (model.reasoning ? thinkingLevels : ['off']);
}

/** The levels of a model as a user chooses among them, the lightest first. */
export function buildThinkingOptions(
  runtime: RuntimeSnapshot | undefined,
  provider?: string,
  modelId?: string,
): readonly ThinkingOption[] {
  const levels = getModelThinkingLevels(runtime, provider, modelId);
  return THINKING_OPTIONS.filter(({ value }) => levels.includes(value));
}

export function groupByProvider<Option extends { providerId: string }>(
  modelOptions: readonly Option[],
): readonly { provider: string; items: readonly Option[] }[] {
  return [...new Set(modelOptions.map(({ providerId }) => providerId))].map((provider) => ({
    provider,
    items: modelOptions.filter(({ providerId }) => providerId === provider),
  }));
}
