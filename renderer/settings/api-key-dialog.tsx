/*
 * Draws the dialog in which a provider's key is entered, replaced or removed, and keeps no state
 * of its own. The draft, the error and the pending flag come from the parent, and typing and
 * buttons go back to it through callbacks. While pending is set, the field and the buttons are
 * disabled.
 */
import type { KeyboardEvent } from 'react';
import type { RuntimeProvider } from '../../common/runtime.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n } from '../ui/i18n.tsx';

interface ProviderApiKeyDialogProps {
  provider: RuntimeProvider;
  draft: string;
  error: string | undefined;
  pending: boolean;
  onChangeDraft: (draft: string) => void;
  onClose: () => void;
  /** Where a key is saved. */
  onRemove?: (() => void) | undefined;
  onSave: () => void;
}

/** Takes a provider's API key. A key that is saved already is never shown. */
export function ProviderApiKeyDialog(props: ProviderApiKeyDialogProps) {
  const { provider, draft, error, pending, onClose, onRemove, onSave } = props;
  const { t } = useI18n();
  // Only a key from the auth file counts as saved. This changes the wording alone; the remove
  // button depends on whether onRemove is given.
  const isSaved = provider.authSource === 'auth_file';
  // White space alone is blank, for the save button as well as for Enter.
  const isBlank = draft.trim() === '';
  const label = t('{provider} API key', { provider: t(provider.name) });

  const handleKey = (event: KeyboardEvent) => {
    // Other keys keep their normal effect in the field. Enter is held back from the browser even
    // when the draft is blank, and then does nothing.
    if (event.key !== 'Escape' && event.key !== 'Enter') return;
    event.preventDefault();
    if (event.key === 'Escape') onClose();
    else if (!isBlank) onSave();
  };

  return (
    <Dialog
      className="settings-dialog"
      title={t(isSaved ? 'Manage API key' : 'Set API key')}
      description={t(
        isSaved ? 'Replace or remove the saved API key for {provider}.' : 'Save an API key locally for {provider}.',
        { provider: t(provider.name) },
      )}
      actions={
        <>
          <button type="button" className="button" disabled={pending} onClick={onClose}>
            {t('Cancel')}
          </button>
          {onRemove && (
            <button type="button" className="button is-danger" disabled={pending} onClick={onRemove}>
              {t('Remove saved key')}
            </button>
          )}
          <button type="button" className="button is-primary" disabled={pending || isBlank} onClick={onSave}>
            {t(isSaved ? 'Save key' : 'Set API key')}
          </button>
        </>
      }
    >
      <input
        type="password"
        className="field"
        aria-label={label}
        placeholder={t('Enter API key')}
        autoComplete="off"
        value={draft}
        disabled={pending}
        onChange={(event) => props.onChangeDraft(event.target.value)}
        onKeyDown={handleKey}
      />
      {error && (
        <p className="error-text" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}
