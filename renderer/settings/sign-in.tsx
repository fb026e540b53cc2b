/*
 * Draws browser sign-in in separate pieces that share one account snapshot: a button that starts
 * it, a status line that can cancel it, and an error paragraph. The authorization status decides
 * what shows: while it is waiting or exchanging, the button renders nothing and the cancel button
 * takes its place. No piece keeps state of its own; clicks go through `perform`, and a new
 * snapshot from the parent changes the picture.
 */
import type { AccountSnapshot } from '../../common/case.ts';
import { useI18n } from '../ui/i18n.tsx';
import type { FirmAccount } from './use-firm-account.ts';

/**
 * A status without an entry, such as `error`, puts no text in the status line; SignInError words
 * that case.
 */
const progress: Partial<Record<AccountSnapshot['authorization']['status'], string>> = {
  waiting: 'Waiting for browser authorization…',
  exchanging: 'Completing sign-in…',
  success: 'Signed in successfully.',
  cancelled: 'Login cancelled. You can try again.',
  timeout: 'Login timed out. Please try again.',
};

/** The browser is open, and the answer isn't there yet. */
export function isWaiting(account: AccountSnapshot | undefined): boolean {
  const status = account?.authorization.status;
  return status === 'waiting' || status === 'exchanging';
}

interface SignInProps extends FirmAccount {
  isSmall?: boolean;
}

export function SignInButton({ account, busy, perform, isSmall = false }: SignInProps) {
  const { t } = useI18n();
  if (isWaiting(account)) return null;
  return (
    <button
      type="button"
      className={isSmall ? 'button is-small' : account?.user ? 'button' : 'button is-primary'}
      disabled={busy || !account}
      onClick={() => perform((app) => app.beginBrowserLogin())}
    >
      {t('Sign in with browser')}
    </button>
  );
}

/** How far the sign-in has come, and the way out of it. */
export function SignInProgress({ account, busy, perform, isSmall = false }: SignInProps) {
  const { t } = useI18n();
  const message = account && progress[account.authorization.status];
  return (
    <>
      <span role="status" className="sign-in-progress">
        {isWaiting(account) && <span className="dot tone-active is-pulsing" aria-hidden="true" />}
        {message && t(message)}
      </span>
      {isWaiting(account) && (
        <button
          type="button"
          className={isSmall ? 'button is-small' : 'button'}
          disabled={busy}
          onClick={() => perform((app) => app.cancelBrowserLogin())}
        >
          {t('Cancel login')}
        </button>
      )}
    </>
  );
}

/** `told` stands above it already. */
export function SignInError({ account, error, told = '' }: FirmAccount & { told?: string }) {
  const { t } = useI18n();
  const { status, message } = account?.authorization ?? {};
  // `error` wins over the account's own failure. A status of `error` without a message falls back
  // to the general sentence.
  const failure = error || (status === 'error' ? message || 'Login failed. Please try again.' : '');
  // Compared after translation, so two keys with the same wording count as one message.
  if (!failure || t(failure) === t(told)) return null;
  return (
    <p className="error-text" role="alert">
      {t(failure)}
    </p>
  );
}
