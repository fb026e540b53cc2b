import { useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { FirmAccountPanel } from './firm-account-panel.tsx';
import { SignInButton, SignInError, SignInProgress } from './sign-in.tsx';
import { useFirmAccount } from './use-firm-account.ts';

/** The account of the firm's service; nothing where the users connect their models themselves. */
export function ManagedAccountSettings({ compact = false, told }: { compact?: boolean; told?: string }) {
  const { app } = useRequests();
  if (!app.managedModels) return null;
  return compact ? <AccountSignIn {...(told !== undefined && { told })} /> : <FirmAccountPanel />;
}

/**
 * Says above a case why the account's own work isn't there: a sign-in may have ended by itself, and what is done until
 * the next one belongs to nobody's account.
 */
export function SignedOutBanner() {
  const { app } = useRequests();
  return (
    app.managedModels && (
      <AccountSignIn reason="You are not signed in. Each account has its own cases: sign in to see yours." />
    )
  );
}

/** The sign-in, where work has stopped for want of it. Nothing once somebody is signed in. */
function AccountSignIn({ reason, told }: { reason?: string; told?: string }) {
  const { t } = useI18n();
  const firm = useFirmAccount();
  if (!firm.account || firm.account.user) return null;
  const signIn = (
    <div className="account-sign-in">
      <SignInButton {...firm} isSmall />
      <SignInProgress {...firm} isSmall />
      <SignInError {...firm} {...(told !== undefined && { told })} />
    </div>
  );
  if (reason === undefined) return signIn;
  return (
    <div className="banner">
      <p>{t(reason)}</p>
      {signIn}
    </div>
  );
}
