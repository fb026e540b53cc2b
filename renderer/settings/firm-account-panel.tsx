/*
 * Lets the people who share a device sign in and out and manage the accounts saved on it.
 * useFirmAccount supplies the account snapshot, the busy flag, the error and the function that
 * performs requests; the panel adds one piece of state, the question to be confirmed. Removing an
 * account and signing out all of them first set that question, and the request is sent when it is
 * confirmed. The refresh button performs its request directly.
 */
import { useState } from 'react';
import type { AccountSnapshot } from '../../common/case.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import { useI18n } from '../ui/i18n.tsx';
import { AccountCard } from './account-card.tsx';
import { type AccountToRemove, SavedAccounts } from './saved-accounts.tsx';
import { SettingsGroup } from './settings-group.tsx';
import { isWaiting, SignInButton, SignInError, SignInProgress } from './sign-in.tsx';
import { useFirmAccount } from './use-firm-account.ts';

/**
 * The question now open. A removal carries the account's own fields, so the text can name the
 * email and the request can use the id.
 */
type Confirmation = ({ kind: 'remove' } & AccountToRemove) | { kind: 'logout-all' };

/**
 * Keyed by the snapshot's persistence. The index type is any string, so a value without an entry
 * gives undefined, and the footer falls back to its sentence about authorizations kept while the
 * app runs.
 */
const storage: Readonly<Record<string, string>> = {
  plaintext: 'Authorizations are saved in the local auth.json file.',
  encrypted: 'Authorizations are saved with this device’s system encryption.',
};

/** Who works on this device, in the settings: signing in and out, and changing between the people who share it. */
export function FirmAccountPanel() {
  const { t } = useI18n();
  const firm = useFirmAccount();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const { account, busy, error } = firm;
  // Closes an open question before an action starts, so that it can't be confirmed against
  // accounts that the action may have changed. It is passed after the spread of firm below and so
  // replaces the hook's own perform there.
  const perform = (act: (app: LegalApp) => Promise<unknown>) => {
    setConfirmation(undefined);
    return firm.perform(act);
  };
  const waits = isWaiting(account);
  // busy covers a request under way, locked also the time in which a sign-in waits to be finished.
  // Cancel in the confirmation depends on busy alone and so still works during that wait, while
  // the confirming button does not.
  const locked = busy || waits;
  return (
    <div className="firm-account" aria-busy={busy}>
      <SettingsGroup title={t('Firm account')} description={t('Manage your identity and access on this device.')}>
        {!account && !error && (
          <p className="settings-row" role="status">
            {t('Loading accounts…')}
          </p>
        )}
        {account && <AccountCard user={account.user} busy={busy} locked={locked} perform={perform} />}
        <div className="settings-row">
          <SignInButton {...firm} perform={perform} />
          <SignInProgress {...firm} perform={perform} />
          <button
            type="button"
            className="button is-quiet firm-account-refresh"
            disabled={locked}
            onClick={() => perform((app) => app.refreshAccount())}
          >
            {t('Refresh account')}
          </button>
          {account?.user && <p className="hint">{t(waits ? KEPT_MEANWHILE : ANOTHER_ACCOUNT)}</p>}
          <SignInError {...firm} />
        </div>
      </SettingsGroup>
      {account && account.savedAccounts.length > 0 && (
        <SavedAccounts
          account={account}
          locked={locked}
          perform={perform}
          onRemove={(removed) => setConfirmation({ kind: 'remove', ...removed })}
          onSignOutAll={() => setConfirmation({ kind: 'logout-all' })}
        />
      )}
      {confirmation && (
        <ConfirmationGroup
          confirmation={confirmation}
          busy={busy}
          locked={locked}
          onCancel={() => setConfirmation(undefined)}
          onConfirm={() =>
            perform((app) => (confirmation.kind === 'remove' ? app.removeAccount(confirmation.id) : app.logoutAll()))
          }
        />
      )}
      {account && <Footer persistence={account.persistence} />}
    </div>
  );
}

const KEPT_MEANWHILE = 'Your current account stays active until authorization finishes.';
const ANOTHER_ACCOUNT = 'Sign in with another account to add it to this device.';

interface ConfirmationGroupProps {
  confirmation: Confirmation;
  busy: boolean;
  locked: boolean;
  onCancel: () => void;
  onConfirm: () => Promise<void>;
}

/**
 * Serves both questions and holds no state: the kind picks the wording here, and the panel picks
 * the request in onConfirm.
 */
function ConfirmationGroup({ confirmation, busy, locked, onCancel, onConfirm }: ConfirmationGroupProps) {
  const { t } = useI18n();
  const isRemoval = confirmation.kind === 'remove';
  const title = t(isRemoval ? 'Remove this saved account?' : 'Sign out all saved accounts?');
  return (
    <div className="banner firm-account-confirmation" role="group" aria-label={title}>
      <strong>{title}</strong>
      <p>
        {isRemoval
          ? t('Remove {email} and its saved authorization from this device. You can add it again by signing in.', {
              email: confirmation.email,
            })
          : t('All saved accounts will require browser authorization again. Account profiles stay in this list.')}
      </p>
      <p>{t('Local cases and conversations stay on this device. Your browser remains signed in.')}</p>
      <div className="dialog-actions">
        {/* Whoever opened this by mistake presses Enter and nothing is lost. */}
        <button ref={focus} type="button" className="button" disabled={busy} onClick={onCancel}>
          {t('Cancel')}
        </button>
        <button type="button" className="button is-danger" disabled={locked} onClick={onConfirm}>
          {t(isRemoval ? 'Confirm removal' : 'Confirm sign out all')}
        </button>
      </div>
    </div>
  );
}

/**
 * Defined once, outside the component, so that React sees the same ref on each render and calls it
 * on mount and unmount. A function written inline would run again after every render and pull the
 * focus back to Cancel. On unmount the button is null and nothing happens.
 */
const focus = (button: HTMLButtonElement | null) => button?.focus();

function Footer({ persistence }: Pick<AccountSnapshot, 'persistence'>) {
  const { t } = useI18n();
  return (
    <footer className="hint">
      <p>
        {t(
          storage[persistence] ??
            'Authorizations are kept only while Corvelane is running. Sign in again after restarting.',
        )}
      </p>
      <p>
        {t(
          'Signing out takes effect on this device immediately and keeps the account profile. Server authorization is revoked when connected; offline requests are retried. Your browser login, local cases and conversations are unchanged.',
        )}
      </p>
    </footer>
  );
}
