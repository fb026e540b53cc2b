/*
 * Turns the facts about a provider into a settings row with a status line and at most one button.
 * Two pure functions make the decisions, one for the text and one for the action, and both take
 * the translator as an argument so that they work outside React. `ProviderRow` merely joins their
 * results.
 */
import type { RuntimeProvider } from '../../common/runtime.ts';
import { useI18n, type Translate } from '../ui/i18n.tsx';
import { SettingsRow } from './settings-group.tsx';

interface ProviderOperations {
  onLoginProvider: (providerId: string) => void;
  onLogoutProvider: (providerId: string) => void;
  onConfigureApiKey: (provider: RuntimeProvider) => void;
}

/**
 * `onClick` is missing exactly when the action is disabled: the button then states where things
 * stand and does nothing.
 */
interface ProviderAction {
  label: string;
  disabled: boolean;
  onClick?: () => void;
}

/** Whether a key is accepted or a server runs shows only when it is asked: nothing is called connected before. */
export function describeProviderStatus(provider: RuntimeProvider, t: Translate): string {
  // There is no default branch, so with the declared return type a new `authSource` has to be
  // given a text here.
  switch (provider.authSource) {
    case 'oauth':
      return t('Signed in');
    case 'auth_file':
      return t('Key saved');
    case 'env':
      return t('Key from an environment variable');
    case 'external':
      // For an external provider that needs no authentication, `hasAuth` is read as whether it is
      // running.
      if (provider.authType === 'none') return t(provider.hasAuth ? 'Running on this computer' : 'Not running');
      return t(provider.apiKeySetupSupported ? 'Your own endpoint, without a key' : 'Configured externally');
    case 'none':
      if (provider.oauthSupported) return 'OAuth';
      return t(provider.apiKeySetupSupported || provider.authType === 'api_key' ? 'API key' : 'Built in');
  }
}

/** The one thing that can be done about a provider here; nothing where its credential comes from elsewhere. */
export function resolveProviderAction(
  provider: RuntimeProvider,
  operations: ProviderOperations,
  t: Translate,
): ProviderAction | undefined {
  const { id, authSource, oauthSupported, apiKeySetupSupported } = provider;
  // Builds an enabled action; the label is translated here, so callers pass the English text.
  const action = (label: string, onClick: () => void) => ({ label: t(label), disabled: false, onClick });
  // The order of these checks matters. An existing sign-in comes first, so a provider that also
  // supports a key still offers "Sign out".
  if (authSource === 'oauth') return action('Sign out', () => operations.onLogoutProvider(id));
  if (oauthSupported && authSource === 'none') return action('Sign in', () => operations.onLoginProvider(id));
  // A saved key can be managed only where key setup is supported; otherwise `auth_file` falls
  // through to the disabled action at the end.
  if (apiKeySetupSupported && (authSource === 'none' || authSource === 'auth_file'))
    return action(authSource === 'auth_file' ? 'Manage' : 'Set API key', () => operations.onConfigureApiKey(provider));
  if (authSource === 'env' || authSource === 'external') return undefined;
  // Reached with no credential and no supported way to add one, or with a saved key that cannot be
  // edited here.
  return { label: t('Configure externally'), disabled: true };
}

export function ProviderRow({ provider, ...operations }: { provider: RuntimeProvider } & ProviderOperations) {
  const { t } = useI18n();
  const action = resolveProviderAction(provider, operations, t);
  return (
    <SettingsRow title={t(provider.name)} description={describeProviderStatus(provider, t)}>
      {action && (
        <button type="button" className="button" disabled={action.disabled} onClick={action.onClick}>
          {action.label}
        </button>
      )}
    </SettingsRow>
  );
}
