import { useRequests } from '../ui/app-state.tsx';
import { FirmAccountPanel } from './firm-account-panel.tsx';
import { SignInButton, SignInError, SignInProgress } from './sign-in.tsx';
import { useFirmAccount } from './use-firm-account.ts';

/** The account of the firm's service; nothing where the users connect their models themselves. */
export function ManagedAccountSettings({ compact = false }: { compact?: boolean }) {
  const { app } = useRequests();
  if (!app.managedModels) return null;
  return compact ? <AccountSignIn /> : <FirmAccountPanel />;
}

/** The sign-in, where work has stopped for want of it. Nothing once somebody is signed in. */
function AccountSignIn() {
  const firm = useFirmAccount();
  if (!firm.account || firm.account.user) return null;
  return (
    <div className="account-sign-in">
      <SignInButton {...firm} isSmall />
      <SignInProgress {...firm} isSmall />
      <SignInError {...firm} />
    </div>
  );
}
