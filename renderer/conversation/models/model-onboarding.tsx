/*
 * Works out whether a composer has a usable model and which notice to show when something is
 * amiss. The checks run from the broadest cause to the narrowest: managed models, unreadable
 * settings, no models at all, a lost selection, a missing default, a lost default. The first that
 * applies decides the result, so their order matters. The banner translates the notice and hands
 * its section back to the caller when the button is pressed.
 */
import type { RuntimeSnapshot } from '../../../common/runtime.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { buildModelOptions, MODEL_OPTIONS_EMPTY_TITLE } from '../../settings/models/model-options.ts';

export interface ModelOnboardingNotice {
  title: string;
  description: string;
  /** Stand in the description, whatever its language. */
  values?: Readonly<Record<string, string>>;
  actionLabel: string;
  /** The settings section that the action opens. */
  actionSection: 'models' | 'providers';
}

/** Whether a composer can send with the model it would use, and what the user is told when it can't. */
export interface ModelOnboardingState {
  hasSelectableModels: boolean;
  /**
   * Can be false while there is a notice: a usable selection still sends although the saved
   * default is gone.
   */
  requiresModelSelection: boolean;
  unselectedModelLabel: string;
  emptyModelTitle: string;
  emptyModelDescription: string;
  notice?: ModelOnboardingNotice;
}

export interface ModelSelection {
  provider?: string | undefined;
  modelId?: string | undefined;
}

/**
 * Gives undefined when either half is missing or empty, so half a selection counts as none. For
 * 'lumen' and 'lumen-3' it gives 'lumen:lumen-3', the same form as the entries of the selectable
 * set.
 */
const pairOf = ({ provider, modelId }: ModelSelection) => (provider && modelId ? `${provider}:${modelId}` : undefined);

function isUsableSelection(selection: ModelSelection, selectable: ReadonlySet<string>): boolean {
  const pair = pairOf(selection);
  return pair !== undefined && selectable.has(pair);
}

const openModels = { actionLabel: 'Open Settings > Models', actionSection: 'models' } as const;
const openProviders = { actionLabel: 'Connect a model', actionSection: 'providers' } as const;

export function deriveModelOnboardingState(
  runtime: RuntimeSnapshot | undefined,
  selection: ModelSelection,
  becomesDefault = false,
): ModelOnboardingState {
  if (window.corvelaneApp?.managedModels) {
    return {
      hasSelectableModels: true,
      requiresModelSelection: false,
      unselectedModelLabel: 'Managed by administrator',
      emptyModelTitle: 'Managed by administrator',
      emptyModelDescription: '',
    };
  }

  // Holds only what buildModelOptions offers, so a disabled model counts as gone.
  const selectable = new Set(buildModelOptions(runtime).map(({ providerId, modelId }) => `${providerId}:${modelId}`));
  // A problem with the settings is reported only when it stands in the way; a selection that still
  // works hides it.
  if (selectable.size === 0 || !isUsableSelection(selection, selectable)) {
    const known = runtime?.problem !== undefined && unreadable(runtime.problem, selectable.size > 0);
    if (known) return known;
  }
  // A signed-in provider means that models only need enabling; without one, or without a runtime,
  // a provider has to be connected first.
  if (selectable.size === 0) return withoutModels(runtime?.providers.some(({ hasAuth }) => hasAuth) ?? false);

  const { defaultProvider, defaultModelId } = runtime?.settings ?? {};
  const savedDefault = pairOf({ provider: defaultProvider, modelId: defaultModelId });
  const isUsable = isUsableSelection(selection, selectable);
  const state = {
    hasSelectableModels: true,
    requiresModelSelection: !isUsable,
    unselectedModelLabel: 'Pick a model',
    emptyModelTitle: MODEL_OPTIONS_EMPTY_TITLE,
    emptyModelDescription: 'Pick a model.',
  };

  // Comes before the checks of the default, since the conversation's own choice is what would be
  // sent. With nothing chosen, pairOf gives undefined and the default decides.
  if (pairOf(selection) && !isUsable) {
    const description =
      'The model of this conversation is no longer available. Choose another one, then set the default in Settings > Models.';
    return { ...state, notice: { title: 'Selected model unavailable', description, ...openModels } };
  }
  if (!savedDefault) {
    const title = 'No default model set';
    const advice = becomesDefault ? 'Pick a model below. It becomes the default.' : 'Pick a model.';
    // A stated reason for the missing default goes before the general advice.
    const description = runtime?.settings.noDefaultBecause ?? advice;
    const notice = { title, description, ...openModels };
    // A usable selection makes the default unnecessary here: spreading false adds no notice.
    return { ...state, emptyModelTitle: title, ...(!isUsable && { notice }) };
  }
  // Unlike a missing default, a lost one is mentioned even when the selection is usable; only the
  // wording changes, and no choice is required then.
  if (!selectable.has(savedDefault)) {
    const title = 'Default model unavailable';
    const description = isUsable
      ? 'Your default model ({model}) is no longer available. Open Settings > Models to update it.'
      : 'Your default model ({model}) is no longer available. Choose another one for this conversation, then set the default in Settings > Models.';
    // The pair goes in as a value, so that the description with its {model} placeholder stays one
    // translatable text.
    const notice = { title, description, values: { model: savedDefault }, ...openModels };
    return { ...state, emptyModelTitle: title, notice };
  }
  // The saved default is selectable, so an empty selection is fine too. The state above would
  // still require a choice for it, hence the override.
  return { ...state, requiresModelSelection: false };
}

/** The models are missing because the settings or the keys can't be read: nothing else has to be set up. */
function unreadable(problem: string, hasSelectableModels: boolean): ModelOnboardingState {
  const title = "Your settings can't be read";
  return {
    hasSelectableModels,
    requiresModelSelection: true,
    unselectedModelLabel: MODEL_OPTIONS_EMPTY_TITLE,
    emptyModelTitle: title,
    emptyModelDescription: problem,
    notice: { title, description: problem, actionLabel: 'Open settings', actionSection: 'providers' },
  };
}

/**
 * Both variants block sending; isConnected only decides between enabling models and connecting a
 * provider.
 */
function withoutModels(isConnected: boolean): ModelOnboardingState {
  const title = MODEL_OPTIONS_EMPTY_TITLE;
  return {
    hasSelectableModels: false,
    requiresModelSelection: true,
    unselectedModelLabel: title,
    emptyModelTitle: title,
    emptyModelDescription: isConnected
      ? 'Open Settings > Models to enable models.'
      : 'Open Settings > Providers to connect a provider and make models available.',
    notice: isConnected
      ? {
          title,
          description: 'All available models are currently disabled. Open Settings > Models to enable models.',
          ...openModels,
        }
      : {
          title,
          description: 'Corvelane answers with a model of your choice.',
          ...openProviders,
        },
  };
}

interface ModelOnboardingNoticeBannerProps {
  notice: ModelOnboardingNotice | undefined;
  onOpenSettings: (section: ModelOnboardingNotice['actionSection']) => void;
}

export function ModelOnboardingNoticeBanner({ notice, onOpenSettings }: ModelOnboardingNoticeBannerProps) {
  const { t } = useI18n();
  // Lets callers pass the state's notice on as it is, present or not.
  if (!notice) return null;
  return (
    <div className="banner composer-notice" role="status">
      <p>
        <strong>{t(notice.title)}</strong> {t(notice.description, notice.values)}
      </p>
      <button type="button" className="button is-small" onClick={() => onOpenSettings(notice.actionSection)}>
        {t(notice.actionLabel)}
      </button>
    </div>
  );
}
