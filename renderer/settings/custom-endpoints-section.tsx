/*
 * Shows the user's own model servers as rows and lets them be added, edited and removed. The rows
 * are read from the app into local state, while the parent holds which dialog is open and passes
 * in the handlers that save and delete. Both handlers answer undefined on success or a refusal
 * text, and a success makes the section read its list again instead of patching it.
 */
import { useEffect, useState } from 'react';
import type { CustomProviderEntry } from '../../common/runtime.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n } from '../ui/i18n.tsx';
import { useConfirmation } from '../ui/use-confirmation.tsx';
import { CustomEndpointDialog, type CustomEndpointMode } from './custom-endpoint-dialog.tsx';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

interface SettingsCustomEndpointsSectionProps extends Pick<
  SettingHandlers,
  'onSaveCustomProvider' | 'onDeleteCustomProvider'
> {
  /** Of all providers, built in or not: no two may share a name. */
  existingProviderIds: readonly string[];
  /**
   * Not shown here: a new value makes the effect below read the list again, so that the rows
   * follow it.
   */
  configurationRevision: string | undefined;
  dialog: CustomEndpointMode | undefined;
  onDialog: (dialog: CustomEndpointMode | undefined) => void;
}

/** The model servers that the user has added. */
export function SettingsCustomEndpointsSection(props: SettingsCustomEndpointsSectionProps) {
  const { existingProviderIds, configurationRevision, dialog, onDialog } = props;
  const { onSaveCustomProvider, onDeleteCustomProvider } = props;
  const { t } = useI18n();
  const { app } = useRequests();
  const [entries, setEntries] = useState<readonly CustomProviderEntry[]>([]);
  const [error, setError] = useState<string>();
  const [reloads, setReloads] = useState(0);
  const [confirm, confirmation] = useConfirmation();
  // Raising the count reruns the effect, which depends on it; the number itself has no other use.
  const readAgain = () => setReloads((count) => count + 1);

  useEffect(() => {
    // Belongs to one run of the effect. The cleanup clears it before the next run or on unmount,
    // so a slow older answer can't overwrite a newer list.
    let isNewest = true;
    app.listCustomProviders().then(
      (read) => {
        if (!isNewest) return;
        setEntries(read);
        setError(undefined);
      },
      (failure: unknown) => {
        // The entries stay as they were, so a failed read shows its message above the last list
        // that was read.
        if (isNewest) setError(failureMessage(failure));
      },
    );
    return () => {
      isNewest = false;
    };
  }, [app, reloads, configurationRevision]);

  // Nothing is sent until the user has confirmed. A refusal leaves the row in place and shows its
  // text; after a success the row goes once the new read arrives.
  const remove = async ({ providerId }: CustomProviderEntry) => {
    const question = t('Remove {provider}? Its saved key is deleted as well.', { provider: providerId });
    if (!(await confirm({ question, action: t('Remove') }))) return;
    const refusal = await onDeleteCustomProvider(providerId);
    if (refusal === undefined) readAgain();
    else setError(refusal);
  };

  return (
    <SettingsGroup
      title={t('Your own endpoints')}
      description={t(
        'Servers that use the OpenAI chat format, such as your firm’s own. Keys are stored apart from other settings.',
      )}
    >
      {error && (
        <div className="settings-row">
          <p className="banner tone-error" role="alert">
            {t(error)}
          </p>
        </div>
      )}
      {entries.map((entry) => (
        <SettingsRow
          key={entry.providerId}
          title={entry.providerId}
          description={`${entry.baseUrl} · ${t('{count} models', { count: entry.models.length })}`}
        >
          <button type="button" className="button" onClick={() => onDialog({ kind: 'edit', original: entry })}>
            {t('Edit')}
          </button>
          <button type="button" className="button is-quiet" onClick={() => remove(entry)}>
            {t('Remove')}
          </button>
        </SettingsRow>
      ))}
      {entries.length === 0 && <p className="settings-row hint">{t('No custom endpoints yet.')}</p>}
      <SettingsRow title={t('Add endpoint')} description={t('Enter its address.')}>
        <button type="button" className="button" onClick={() => onDialog({ kind: 'create' })}>
          {t('Add endpoint')}
        </button>
      </SettingsRow>
      {dialog && (
        <CustomEndpointDialog
          mode={dialog}
          existingProviderIds={existingProviderIds}
          onClose={() => onDialog(undefined)}
          onSave={async (provider) => {
            // The refusal is returned to the dialog and not put into this section's own error,
            // unlike one from a removal.
            const refusal = await onSaveCustomProvider(provider);
            if (refusal === undefined) readAgain();
            return refusal;
          }}
        />
      )}
      {confirmation}
    </SettingsGroup>
  );
}
