/*
 * Lets the user pick the default model and reasoning level, tick which models are enabled, and
 * browse the whole catalog. The enabled models are worked out once at the top and handed to every
 * part, so the default picker, the pills and both lists of checkboxes agree. Changes go out
 * through the handlers, and the saved values come back in the runtime snapshot. Only the default
 * picker holds state of its own, to bridge the time until its request is answered.
 */
import { useState } from 'react';
import type { RuntimeModel, RuntimeSnapshot } from '../../common/runtime.ts';
import { getModelThinkingLevels } from './models/model-options.ts';
import { sentenceGap, useI18n, type Translate } from '../ui/i18n.tsx';
import { filterModels, labelForThinking, settingsPill } from '../ui/model-lists.ts';
import { InventoryPanel } from './inventory-panel.tsx';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';
import { modelPattern, useEnabledModels, type EnabledModels } from './use-enabled-models.ts';

interface SettingsModelsSectionProps extends Pick<
  SettingHandlers,
  'onSetDefaultModel' | 'onSetThinkingLevel' | 'onSetScopedModelPatterns'
> {
  runtime: RuntimeSnapshot | undefined;
}

/**
 * The scope handler is taken out for the hook; the rest, the two handlers for defaults, goes on to
 * the default picker unchanged.
 */
export function SettingsModelsSection({ runtime, onSetScopedModelPatterns, ...defaults }: SettingsModelsSectionProps) {
  const { t, language } = useI18n();
  const models = useEnabledModels(runtime, onSetScopedModelPatterns);
  return (
    <>
      <DefaultModel runtime={runtime} offered={models.enabled} {...defaults} />
      <SettingsGroup
        title={t('Enabled models')}
        description={[
          t('Which models can be chosen.'),
          t('After a change, models that are new appear only when you add them.'),
        ].join(sentenceGap(language))}
      >
        <EnabledModelRows models={models} settings={runtime?.settings} />
        <InventoryPanel
          summary={t('Edit enabled models')}
          searchLabel={t('Search enabled models')}
          items={models.available}
          filter={filterModels}
        >
          {(model) => (
            <label key={modelPattern(model)} className="settings-option">
              <EnabledCheckbox model={model} models={models} />
              <span>
                <strong>{t(model.providerName)}</strong> · {model.label} <small>· {modelPattern(model)}</small>
              </span>
            </label>
          )}
        </InventoryPanel>
      </SettingsGroup>
      <SettingsGroup
        title={t('All models')}
        description={t('Everything your providers offer. Enable a model above to use it.')}
      >
        <InventoryPanel
          summary={t('Show all models')}
          searchLabel={t('Search models')}
          items={runtime?.models ?? []}
          filter={filterModels}
        >
          {(model) => <CatalogEntry key={modelPattern(model)} model={model} models={models} />}
        </InventoryPanel>
      </SettingsGroup>
    </>
  );
}

/** How a default model is named. The model's own id may hold further colons. */
const modelKey = (providerId: string, modelId: string) => `${providerId}:${modelId}`;
const modelName = ({ providerName, label }: RuntimeModel, t: Translate) => `${t(providerName)} · ${label}`;

/**
 * Both halves are needed: a provider without a model id, or the reverse, counts as no default.
 */
function savedDefaultKey(settings: RuntimeSnapshot['settings'] | undefined): string | undefined {
  const { defaultProvider, defaultModelId } = settings ?? {};
  return defaultProvider && defaultModelId ? modelKey(defaultProvider, defaultModelId) : undefined;
}

/**
 * Built on the section's props without the scope handler, since choosing a default doesn't change
 * which models are enabled.
 */
interface DefaultModelProps extends Omit<SettingsModelsSectionProps, 'onSetScopedModelPatterns'> {
  offered: readonly RuntimeModel[];
}

function DefaultModel({ runtime, offered, onSetDefaultModel, onSetThinkingLevel }: DefaultModelProps) {
  const { t } = useI18n();
  /** What the user chose last, shown until the answer comes. */
  const [asked, setAsked] = useState<{ model?: string; level?: string }>();
  const savedDefault = savedDefaultKey(runtime?.settings);
  // Without a saved default the key is undefined and matches nothing. A default that is no longer
  // offered has no option in the list, so the select falls back to the empty one.
  const isOffered = offered.some(({ providerId, modelId }) => modelKey(providerId, modelId) === savedDefault);
  // Follows the saved default, not a model still being saved, so the levels change only when a new
  // snapshot arrives. They are empty if the runtime doesn't know that model.
  const levels = getModelThinkingLevels(runtime);

  // The request has already started when it arrives here as an argument. While the choice is
  // pending, the select and the level buttons are disabled, so one change is saved at a time. Once
  // it resolves, the snapshot decides again what is shown, and an unchanged snapshot brings the
  // old value back.
  const save = async (choice: typeof asked, request: Promise<string | undefined>) => {
    setAsked(choice);
    await request;
    setAsked(undefined);
  };
  const chooseModel = async (key: string) => {
    // Splits at the first colon only: "custom:llama3:8b" becomes provider "custom" and model
    // "llama3:8b". A provider id must therefore hold no colon. The empty option has none, gives -1
    // and saves nothing.
    const colon = key.indexOf(':');
    if (colon > 0) await save({ model: key }, onSetDefaultModel(key.slice(0, colon), key.slice(colon + 1)));
  };

  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('Default model')} description={t('For new conversations.')}>
          <select
            className="field"
            aria-label={t('Default model')}
            value={asked?.model ?? (isOffered ? savedDefault : '')}
            disabled={asked !== undefined}
            onChange={(event) => chooseModel(event.target.value)}
          >
            <option value="">{t('Choose a model')}</option>
            {offered.map((model) => {
              // Has to be built like the saved key, or the select couldn't find the option for the
              // default.
              const key = modelKey(model.providerId, model.modelId);
              return (
                <option key={key} value={key}>
                  {modelName(model, t)}
                </option>
              );
            })}
          </select>
        </SettingsRow>
        <SettingsRow title={t('Reasoning')} description={t('How much the model thinks in new conversations.')}>
          {levels.map((level) => {
            // A pending level is shown before the saved one. While a model is being saved there is
            // no pending level, so the saved one stays pressed.
            const isChosen = level === (asked?.level ?? runtime?.settings.defaultThinkingLevel);
            return (
              <button
                key={level}
                type="button"
                className={settingsPill(isChosen)}
                aria-pressed={isChosen}
                disabled={asked !== undefined}
                onClick={() => save({ level }, onSetThinkingLevel(level))}
              >
                {labelForThinking(level, t)}
              </button>
            );
          })}
          {levels.length === 0 && <span className="hint">{t('Choose a model to see its reasoning options.')}</span>}
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}

interface EnabledModelRowsProps {
  models: EnabledModels;
  settings: RuntimeSnapshot['settings'] | undefined;
}

/**
 * An empty pill list has two causes with different hints: no model is available, or none of the
 * available ones is enabled. An empty pattern list is something else and means that all of them
 * are enabled.
 */
function EnabledModelRows({ models: { available, enabled }, settings }: EnabledModelRowsProps) {
  const { t } = useI18n();
  const savedDefault = savedDefaultKey(settings);
  // Also false when there is no default at all, so the warning below tests for a saved default
  // first.
  const isDefaultEnabled = enabled.some(({ providerId, modelId }) => modelKey(providerId, modelId) === savedDefault);
  return (
    <>
      <div className="settings-row settings-pills">
        {enabled.map((model) => (
          <span key={modelPattern(model)} className={settingsPill(true)}>
            {modelPattern(model)}
          </span>
        ))}
        {enabled.length === 0 && (
          <span className="hint">
            {t(
              available.length === 0
                ? 'No connected models available yet.'
                : 'No available models are currently enabled.',
            )}
          </span>
        )}
      </div>
      {settings?.enabledModelPatterns.length === 0 && available.length > 0 && (
        <p className="settings-row hint">{t('All available models enabled by default.')}</p>
      )}
      {savedDefault && !isDefaultEnabled && (
        <div className="settings-row">
          <p className="banner" role="alert">
            {t('Your default model ({model}) is not enabled. Choose a new default above.', { model: savedDefault })}
          </p>
        </div>
      )}
    </>
  );
}

/**
 * A model that isn't available is still listed, marked as not logged in, but gets no checkbox.
 */
function CatalogEntry({ model, models }: { model: RuntimeModel; models: EnabledModels }) {
  const { t } = useI18n();
  // Parts that don't apply are falsy and drop out before joining. An available model that takes
  // images but doesn't reason reads "provider:model · images".
  const details = [
    modelKey(model.providerId, model.modelId),
    model.reasoning && t('reasoning'),
    model.supportsImages && t('images'),
    !model.available && t('not logged in'),
  ];
  return (
    <div className="settings-option">
      <span>
        {modelName(model, t)}
        <small>{details.filter(Boolean).join(' · ')}</small>
      </span>
      {model.available && (
        <label>
          <span className="visually-hidden">{t('Enable')}</span>
          <EnabledCheckbox model={model} models={models} />
        </label>
      )}
    </div>
  );
}

function EnabledCheckbox({ model, models }: { model: RuntimeModel; models: EnabledModels }) {
  const { t } = useI18n();
  // Compares objects, not ids: the enabled list must hold the very object passed in, and an equal
  // copy would show as unticked.
  const isEnabled = models.enabled.includes(model);
  // The last enabled model can't be unticked, because a pattern list left empty would mean the
  // opposite, every available model. With two enabled, both can be changed; after one is removed,
  // the other locks.
  const isLast = isEnabled && models.enabled.length === 1;
  return (
    <input
      type="checkbox"
      checked={isEnabled}
      disabled={isLast}
      title={isLast ? t('At least one model must be enabled') : undefined}
      onChange={(event) => models.toggle(model, event.target.checked)}
    />
  );
}
