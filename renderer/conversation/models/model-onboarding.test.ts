/*
 * Checks which notice the composer gets for a given runtime and selection, and how the model
 * options behind it are built. The cases start from one sample runtime and change a single aspect
 * of it, such as the models, the providers' sign-in or the default. Later tests cover managed
 * models, app-wide against per-project settings, and the thinking levels.
 */
import { expect, test } from 'vitest';
import type { RuntimeModel, RuntimeSnapshot } from '../../../common/runtime.ts';
import { createEmptyDesktopAppState } from '../../../common/state.ts';
import { installFakeBridges } from '../../testing/fake-bridges.ts';
import { sampleRuntime, workspace } from '../../testing/sample-cases.ts';
import { deriveModelOnboardingState } from './model-onboarding.tsx';
import {
  buildModelOptions,
  buildThinkingOptions,
  choiceBecomesDefault,
  getEffectiveModelRuntime,
} from '../../settings/models/model-options.ts';

const project = workspace('w', 'W', []);
const sample = sampleRuntime(project);
const lumen = { provider: 'lumen', modelId: 'lumen-3' };
/**
 * Switches one model off in a copy. The settings still name it, so switching off 'lumen-3' gives a
 * saved default that can't be selected.
 */
const without = (modelId: string): RuntimeSnapshot => ({
  ...sample,
  models: sample.models.map((model) => (model.modelId === modelId ? { ...model, enabled: false } : model)),
});
/**
 * Takes both keys out of the settings instead of setting them to undefined; the rest is kept.
 */
const { defaultProvider: _, defaultModelId: __, ...noDefault } = sample.settings;
/**
 * With no provider signed in, an empty model list leads to the 'providers' section instead of
 * 'models'.
 */
const disconnected = sample.providers.map((provider) => ({ ...provider, hasAuth: false }));

// The columns are the case's name, the runtime, the selection, the notice's title, the section its
// button opens, and whether a model must be picked first. An undefined title and section mean that
// there is no notice.
test.each<[string, RuntimeSnapshot | undefined, object, string | undefined, string | undefined, boolean]>([
  ['everything is there', sample, lumen, undefined, undefined, false],
  ['all models are off', { ...sample, models: [] }, {}, 'No models available', 'models', true],
  ['no provider', { ...sample, models: [], providers: disconnected }, {}, 'No models available', 'providers', true],
  [
    'the settings can’t be read',
    { ...sample, models: [], providers: disconnected, problem: 'config.toml has a mistake in line 3.' },
    {},
    "Your settings can't be read",
    'providers',
    true,
  ],
  ['no runtime yet', undefined, {}, 'No models available', 'providers', true],
  [
    'the chosen model went',
    without('north-2'),
    { provider: 'northgate', modelId: 'north-2' },
    'Selected model unavailable',
    'models',
    true,
  ],
  ['no default, nothing chosen', { ...sample, settings: noDefault }, {}, 'No default model set', 'models', true],
  [
    'the project’s own default awaits trust',
    { ...sample, settings: { ...noDefault, noDefaultBecause: 'Not trusted.' } },
    {},
    'No default model set',
    'models',
    true,
  ],
  ['no default, one chosen', { ...sample, settings: noDefault }, lumen, undefined, undefined, false],
  ['the default went, nothing chosen', without('lumen-3'), {}, 'Default model unavailable', 'models', true],
  [
    'the default went, another chosen',
    without('lumen-3'),
    { provider: 'northgate', modelId: 'north-2' },
    'Default model unavailable',
    'models',
    false,
  ],
])('when %s', (_when, runtime, selection, title, section, requiresModelSelection) => {
  // Needed before the call, which reads window.corvelaneApp.
  installFakeBridges();
  const state = deriveModelOnboardingState(runtime, selection);
  expect([state.notice?.title, state.notice?.actionSection]).toEqual([title, section]);
  expect(state.requiresModelSelection).toBe(requiresModelSelection);
});

test('where the firm chooses the models, nobody is asked to', () => {
  // Even without a runtime no choice is required, because the managed check comes before any look
  // at the models.
  installFakeBridges({ managedModels: true });
  expect(deriveModelOnboardingState(undefined, {})).toMatchObject({ requiresModelSelection: false });
});

test('app-wide settings replace a project’s as a whole; a model’s own flag beats the patterns', () => {
  const model = (modelId: string, more: Partial<RuntimeModel>): RuntimeModel => ({
    providerId: 'p',
    providerName: 'P',
    modelId,
    label: modelId,
    available: true,
    ...more,
  });
  // Keeps the sample's settings, whose default is 'lumen-3', but swaps in four models that differ
  // only in their id and their own enabled flag.
  const runtime = {
    ...sample,
    models: [
      model('listed', {}),
      model('unlisted', {}),
      model('on', { enabled: true }),
      model('off', { enabled: false }),
    ],
  };
  const state = {
    ...createEmptyDesktopAppState(),
    runtimeByWorkspace: { w: runtime },
    globalModelSettings: { enabledModelPatterns: ['p/listed', 'p/off'] },
  };
  const effective = getEffectiveModelRuntime(state, project);
  // The app-wide settings name no default, and the project's 'lumen-3' doesn't fill the gap.
  expect(effective?.settings.defaultModelId).toBeUndefined();
  // 'listed' has no flag and matches a pattern; 'on' matches none but is enabled itself. 'off'
  // matches a pattern, yet its own flag is false, and 'unlisted' has neither.
  expect(buildModelOptions(effective).map(({ modelId }) => modelId)).toEqual(['listed', 'on']);
  expect(choiceBecomesDefault(state, effective)).toBe(true);
  // What was chosen for one case says nothing of the others, and a project keeps it only once it is trusted.
  expect(choiceBecomesDefault({ modelSettingsScopeMode: 'per-repo' }, effective)).toBe(false);
  // In the per-repo mode the project's own settings count again, and with them their default.
  const own = getEffectiveModelRuntime({ ...state, modelSettingsScopeMode: 'per-repo' }, project);
  expect(own?.settings.defaultModelId).toBe('lumen-3');
});

test.each<[Partial<RuntimeModel>, string[]]>([
  [{ thinkingLevels: ['high', 'off'] }, ['off', 'high']],
  [{ reasoning: true }, ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']],
  [{}, ['off']],
  [{ modelId: 'another' }, []],
])('a model %j thinks on the levels %j', (more, levels) => {
  // The row is spread last, so that 'another' replaces the id 'm'. The lookup of 'm' below then
  // finds no model and gives no levels, not even 'off'.
  const model = { providerId: 'p', providerName: 'P', modelId: 'm', label: 'M', available: true, ...more };
  const options = buildThinkingOptions({ ...sample, models: [model] }, 'p', 'm');
  // The order is fixed, not the model's: 'high', 'off' comes back as 'off', 'high'.
  expect(options.map(({ value }) => value)).toEqual(levels);
});
