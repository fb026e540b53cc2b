/*
 * Lists the accounts known on this device and lets the user switch to one, sign in to it again,
 * remove it or sign out of all. Switching and signing in run directly through `perform`, while
 * removing and signing out of all are only reported to the parent. The account's status decides
 * between switching and a new browser login.
 */
import type { AccountSnapshot } from '../../common/case.ts';
import { useI18n } from '../ui/i18n.tsx';
import { Avatar } from './account-card.tsx';
import { SettingsGroup } from './settings-group.tsx';
import type { FirmAccount } from './use-firm-account.ts';

/**
 * The email travels with the id, so the receiver can name the account without looking it up again.
 */
export interface AccountToRemove {
  id: string;
  email: string;
}

interface SavedAccountsProps extends Pick<FirmAccount, 'perform'> {
  account: AccountSnapshot;
  /**
   * Disables every button in the list, including the one that signs out all accounts.
   */
  locked: boolean;
  onRemove: (account: AccountToRemove) => void;
  onSignOutAll: () => void;
}

/**
 * Texts for accounts other than the current one, which reads "Current account" whatever its
 * status. The two statuses besides `ready` get different texts here but the same button, "Sign in
 * again".
 */
const states = { ready: 'Ready to switch', expired: 'Authorization expired', 'signed-out': 'Signed out' } as const;

/** Everybody who has worked on this device, most recent first. */
export function SavedAccounts({ account, locked, perform, onRemove, onSignOutAll }: SavedAccountsProps) {
  // Nothing is sorted here: the rows appear in the order in which the snapshot holds them. The
  // button for signing out all accounts appears as soon as one account is `ready`, and the current
  // one counts too.
  const { t } = useI18n();
  const { savedAccounts, activeAccountId } = account;
  return (
    <SettingsGroup title={`${t('Accounts on this device')} · ${savedAccounts.length}`}>
      {savedAccounts.map(({ id, user, status }) => {
        const { email } = user;
        // The current account gets no switch button but can still be removed. When this is false,
        // `aria-current` is set to undefined, which leaves the attribute out.
        const isCurrent = id === activeAccountId;
        return (
          <div key={id} className="settings-row account-row" aria-current={isCurrent || undefined}>
            <Avatar text={user.name || email} isSmall />
            <div className="settings-row-text">
              <span>{user.name || email}</span>
              <small>{email}</small>
              <small>
                {user.firmName} · {t(isCurrent ? 'Current account' : states[status])}
              </small>
            </div>
            <div className="settings-row-control">
              {!isCurrent && (
                <button
                  type="button"
                  className="button"
                  disabled={locked}
                  aria-label={t(status === 'ready' ? 'Switch to {email}' : 'Sign in again for {email}', { email })}
                  onClick={() =>
                    perform((app) => (status === 'ready' ? app.switchAccount(id) : app.beginBrowserLogin(id)))
                  }
                >
                  {t(status === 'ready' ? 'Switch account' : 'Sign in again')}
                </button>
              )}
              <button
                type="button"
                className="button is-quiet"
                disabled={locked}
                aria-label={t('Remove account {email}', { email })}
                onClick={() => onRemove({ id, email })}
              >
                {t('Remove')}
              </button>
            </div>
          </div>
        );
      })}
      {savedAccounts.some(({ status }) => status === 'ready') && (
        <div className="settings-row">
          <button type="button" className="button is-quiet" disabled={locked} onClick={onSignOutAll}>
            {t('Sign out all accounts on this device')}
          </button>
        </div>
      )}
    </SettingsGroup>
  );
}
