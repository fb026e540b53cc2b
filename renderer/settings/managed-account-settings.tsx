import { useEffect, useRef, useState } from 'react';
import type { AccountSnapshot } from '../../common/case.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n } from '../ui/i18n.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

const progress: Partial<Record<AccountSnapshot['authorization']['status'], string>> = {
  waiting: 'Waiting for browser authorization…',
  exchanging: 'Completing sign-in…',
  success: 'Signed in successfully.',
  cancelled: 'Login cancelled. You can try again.',
  timeout: 'Login timed out. Please try again.',
};

/** The account of the firm's service; nothing where the users connect their models themselves. */
export function ManagedAccountSettings({ compact = false }: { compact?: boolean }) {
  if (!window.corvelaneApp?.managedModels) return null;
  return compact ? <AccountSignIn /> : <FirmAccount />;
}

/** Who is signed in, in the settings. This version can't manage accounts yet. */
function FirmAccount() {
  const { t } = useI18n();
  return (
    <SettingsGroup title={t('Firm account')} description={t('Manage your identity and access on this device.')}>
      <SettingsRow title={t('Accounts cannot be managed in this version yet.')} />
    </SettingsGroup>
  );
}

/** The sign-in, where work has stopped for want of it. Nothing once somebody is signed in. */
function AccountSignIn() {
  const { t } = useI18n();
  const [account, setAccount] = useState<AccountSnapshot>();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  /** Only the newest answer counts, and none once the panel is gone. */
  const newest = useRef(0);

  const load = useStableCallback(async (act?: (app: LegalApp) => Promise<unknown>) => {
    const app = window.legalApp;
    if (!app) return;
    const own = ++newest.current;
    const whileNewest = (apply: () => void) => {
      if (own === newest.current) apply();
    };
    try {
      await act?.(app);
      const { account: loaded } = await app.bootstrap();
      whileNewest(() => setAccount(loaded));
    } catch (failure) {
      whileNewest(() => setError(failureMessage(failure)));
    }
  });
  const perform = async (act: (app: LegalApp) => Promise<unknown>) => {
    setBusy(true);
    setError('');
    await load(act);
    setBusy(false);
  };

  useEffect(() => {
    const answers = newest;
    const reload = () => {
      load().catch(console.error);
    };
    reload();
    const stop = window.legalApp?.onAccountChanged(reload);
    return () => {
      answers.current++;
      stop?.();
    };
  }, [load]);

  if (!account || account.user) return null;
  const { status, message } = account.authorization;
  const isWaiting = status === 'waiting' || status === 'exchanging';
  const failure = error || (status === 'error' ? message || 'Login failed. Please try again.' : '');
  return (
    <div className="account-sign-in">
      {!isWaiting && (
        <button
          type="button"
          className="button is-small"
          disabled={busy}
          onClick={() => perform((app) => app.beginBrowserLogin())}
        >
          {t('Sign in with browser')}
        </button>
      )}
      {progress[status] && <span role="status">{t(progress[status])}</span>}
      {isWaiting && (
        <button
          type="button"
          className="button is-small"
          disabled={busy}
          onClick={() => perform((app) => app.cancelBrowserLogin())}
        >
          {t('Cancel login')}
        </button>
      )}
      {failure && (
        <span className="error-text" role="alert">
          {t(failure)}
        </span>
      )}
    </div>
  );
}
