/*
 * Shows the signed-in account with its credits and access date, or a request to sign in when there
 * is no user, and also provides the avatar with its initials. Sign-out and the user center go
 * through the perform function that is handed in, so this code holds no state about running
 * requests. What is shown of the credits is worked out from the profile on each render, with
 * fallbacks for missing numbers and unreadable dates.
 */
import type { AccountProfile } from '../../common/case.ts';
import { useI18n } from '../ui/i18n.tsx';
import type { FirmAccount } from './use-firm-account.ts';

interface AccountCardProps extends Pick<FirmAccount, 'perform' | 'busy'> {
  user: AccountProfile | null;
  /** Also while a sign-in waits for the browser. */
  locked: boolean;
}

/** Who is signed in, and what the firm lets them use. */
export function AccountCard({ user, busy, locked, perform }: AccountCardProps) {
  const { t } = useI18n();
  return (
    <>
      <div className="settings-row account-row">
        <Avatar text={user ? user.name || user.email : 'C'} />
        {user ? (
          <div className="settings-row-text">
            <strong>
              {user.name || user.email} <span className="badge">{t('Current account')}</span>
            </strong>
            <small>{user.email}</small>
            <small>{user.firmName}</small>
          </div>
        ) : (
          <div className="settings-row-text">
            <strong>{t('Your work, connected to your account')}</strong>
            <small>
              {t(
                'Sign in and authorize Corvelane in your browser. Activate invitations and reset passwords on the website.',
              )}
            </small>
          </div>
        )}
        {user && (
          <div className="settings-row-control">
            <button
              type="button"
              className="button"
              disabled={busy}
              onClick={() => perform((app) => app.openUserCenter())}
            >
              {t('Open user center')}
            </button>
            <button type="button" className="button" disabled={locked} onClick={() => perform((app) => app.logout())}>
              {t('Sign out')}
            </button>
          </div>
        )}
      </div>
      {user && <Credits user={user} />}
      <p className="settings-row hint">{t('Model settings are managed in the administration console.')}</p>
    </>
  );
}

function Credits({ user }: { user: AccountProfile }) {
  const { t, language } = useI18n();
  // A missing count or NaN becomes 0 through the ||, and a negative one is raised to 0.
  const used = Math.max(0, user.used || 0);
  const quota = Math.max(0, user.quota || 0);
  // A progress element needs a max above zero, so a quota of 0 gives 1. The bar is capped while
  // the digits are not: 120 used of 100 reads as 120 / 100 with a full bar and 0 remaining.
  const most = Math.max(1, quota);
  const inDigits = (count: number) => new Intl.NumberFormat(language).format(count);
  const access = accessOf(user, language);
  return (
    <div className="settings-row account-credits">
      <span>{t('Task credits')}</span>
      <span>
        <b>{inDigits(used)}</b> / {inDigits(quota)}
      </span>
      <progress aria-label={t('Task credits used')} max={most} value={Math.min(used, most)} />
      <small>{t('{count} remaining', { count: inDigits(Math.max(0, quota - used)) })}</small>
      {access && (
        <small className={access.isExpired ? 'error-text' : undefined}>
          {t(access.isExpired ? 'Access expired on {date}' : 'Access until {date}', { date: access.date })}
        </small>
      )}
    </div>
  );
}

/** Nothing when the service gives no date. */
function accessOf({ expiresAt }: AccountProfile, language: string): { date: string; isExpired: boolean } | undefined {
  // Text that is no date gives an Invalid Date whose time is NaN. It has to be caught before
  // formatting, which would print the words "Invalid Date".
  const end = new Date(expiresAt);
  if (Number.isNaN(end.getTime())) return undefined;
  const date = end.toLocaleDateString(language, { year: 'numeric', month: 'short', day: 'numeric' });
  // The very moment of the end counts as expired. The clock is read during the render, so a card
  // that stays open changes only with its next render.
  return { date, isExpired: end.getTime() <= Date.now() };
}

export function Avatar({ text, isSmall = false }: { text: string; isSmall?: boolean }) {
  return (
    <span className={isSmall ? 'avatar is-small' : 'avatar'} aria-hidden="true">
      {initials(text)}
    </span>
  );
}

/** The first letters of the first two words; whole characters, so that no name is cut in half. */
export function initials(text: string): string {
  // Runs of white space count as one gap: " ada  lovelace byron" gives "ada" and "lovelace", and
  // so "AL". Blank text leaves one empty word, which adds nothing, and the result is empty.
  const words = text.trim().split(/\s+/).slice(0, 2);
  // The u flag makes the dot take a whole code point instead of half a surrogate pair. Upper case
  // comes last and may lengthen the result, as "ß" becomes "SS".
  return words
    .map((word) => /^./su.exec(word)?.[0] ?? '')
    .join('')
    .toUpperCase();
}
