/*
 * Lays out everything about model providers: the quick way to connect one, the connected ones,
 * those with browser sign-in, custom endpoints and the full searchable list. All the lists come
 * from one runtime snapshot, so a provider can show up in several groups at once. The section
 * itself holds just which dialog is open. Rows and the connect group set that state, and the
 * dialogs at the bottom or in the endpoints section follow from it.
 */
import { useState } from 'react';
import type { RuntimeProvider, RuntimeSnapshot } from '../../common/runtime.ts';
import { useI18n } from '../ui/i18n.tsx';
import { filterProviders } from '../ui/model-lists.ts';
import { ProviderApiKeyDialog } from './api-key-dialog.tsx';
import { ConnectModelGroup } from './connect-model-group.tsx';
import type { CustomEndpointMode } from './custom-endpoint-dialog.tsx';
import { SettingsCustomEndpointsSection } from './custom-endpoints-section.tsx';
import { InventoryPanel } from './inventory-panel.tsx';
import { ProviderRow } from './provider-row.tsx';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup } from './settings-group.tsx';
import { useDialogSave } from './use-dialog-save.ts';

interface SettingsProvidersSectionProps extends Pick<
  SettingHandlers,
  | 'onLoginProvider'
  | 'onLogoutProvider'
  | 'onSetProviderApiKey'
  | 'onRemoveProviderApiKey'
  | 'onSaveCustomProvider'
  | 'onDeleteCustomProvider'
> {
  /**
   * Undefined while there is no snapshot; the section then renders with empty lists.
   */
  runtime: RuntimeSnapshot | undefined;
  configurationRevision: string | undefined;
  onRefreshRuntime: () => void;
  onBack: () => void;
}

export function SettingsProvidersSection(props: SettingsProvidersSectionProps) {
  const { t } = useI18n();
  const providers = props.runtime?.providers ?? [];
  // Connected here means that a credential is present, or a local server was found running. It
  // does not prove that the credential is accepted.
  const connected = providers.filter(({ hasAuth }) => hasAuth);
  // Holds the id and not the provider object, so an open dialog works with the provider from the
  // newest snapshot.
  const [keyProviderId, setKeyProviderId] = useState<string>();
  // Kept here and not in the endpoints section because the connect group above opens the same
  // dialog in its `create` mode.
  const [endpointDialog, setEndpointDialog] = useState<CustomEndpointMode>();
  // If the provider drops out of the snapshot, this becomes undefined and the key dialog unmounts,
  // losing the draft with it.
  const keyProvider = providers.find(({ id }) => id === keyProviderId);

  // Shared by three lists, so that a provider has the same status and button wherever it appears.
  // It sets its own key, which need only be unique within one list.
  const row = (provider: RuntimeProvider) => (
    <ProviderRow
      key={provider.id}
      provider={provider}
      onLoginProvider={props.onLoginProvider}
      onLogoutProvider={props.onLogoutProvider}
      onConfigureApiKey={({ id }) => setKeyProviderId(id)}
    />
  );

  return (
    <>
      <ConnectModelGroup
        providers={providers}
        onEnterKey={setKeyProviderId}
        onAddEndpoint={() => setEndpointDialog({ kind: 'create' })}
        onLookAgain={props.onRefreshRuntime}
        onDone={props.onBack}
      />
      <SettingsGroup title={t('Connected')} description={t('Their models are offered first.')}>
        {connected.map(row)}
        {connected.length === 0 && <p className="settings-row hint">{t('None yet.')}</p>}
      </SettingsGroup>
      <SettingsGroup title={t('Sign in')} description={t('These let you sign in with the browser instead of a key.')}>
        {providers.filter(({ oauthSupported }) => oauthSupported).map(row)}
      </SettingsGroup>
      <SettingsCustomEndpointsSection
        existingProviderIds={providers.map(({ id }) => id)}
        configurationRevision={props.configurationRevision}
        dialog={endpointDialog}
        onDialog={setEndpointDialog}
        onSaveCustomProvider={props.onSaveCustomProvider}
        onDeleteCustomProvider={props.onDeleteCustomProvider}
      />
      <SettingsGroup title={t('All providers')} description={t('Every provider that Corvelane supports.')}>
        <InventoryPanel
          summary={t('Browse all providers')}
          searchLabel={t('Search providers')}
          items={providers}
          filter={filterProviders}
        >
          {row}
        </InventoryPanel>
      </SettingsGroup>
      {keyProvider && (
        <ApiKeyForm
          key={keyProvider.id}
          provider={keyProvider}
          onSetProviderApiKey={props.onSetProviderApiKey}
          onRemoveProviderApiKey={props.onRemoveProviderApiKey}
          onClose={() => setKeyProviderId(undefined)}
        />
      )}
    </>
  );
}

interface ApiKeyFormProps extends Pick<SettingHandlers, 'onSetProviderApiKey' | 'onRemoveProviderApiKey'> {
  provider: RuntimeProvider;
  onClose: () => void;
}

/**
 * Holds the draft of a key for as long as its dialog is open. The parent keys it by provider id,
 * so another provider starts with an empty draft and not with the key typed for the previous one.
 * Removal is offered only for a key from the auth file, and the draft is trimmed on saving, so a
 * pasted line break does not become part of the key.
 */
function ApiKeyForm({ provider, onSetProviderApiKey, onRemoveProviderApiKey, onClose }: ApiKeyFormProps) {
  const [draft, setDraft] = useState('');
  // Saving and removing both run through the same `save`, so they share one error and one pending
  // state in the dialog.
  const { error, pending, save, close } = useDialogSave(onClose);

  return (
    <ProviderApiKeyDialog
      provider={provider}
      draft={draft}
      error={error}
      pending={pending}
      onChangeDraft={setDraft}
      onClose={close}
      onRemove={provider.authSource === 'auth_file' ? () => save(() => onRemoveProviderApiKey(provider.id)) : undefined}
      onSave={() => save(() => onSetProviderApiKey(provider.id, draft.trim()))}
    />
  );
}
