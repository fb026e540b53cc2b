import { useEffect, useRef, useState } from 'react';
import type { AccountSnapshot } from '../../common/case.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

export interface FirmAccount {
  /** Nothing before the first answer. */
  account: AccountSnapshot | undefined;
  busy: boolean;
  /** Stays until the next action, whatever is loaded meanwhile. */
  error: string;
  /** Runs one action at a time and shows how the account stands after it. */
  perform: (act: (app: LegalApp) => Promise<unknown>) => Promise<void>;
}

/** The account as the main process has it. A sign-in goes on there by itself, and tells of every step. */
export function useFirmAccount(): FirmAccount {
  const { legal } = useRequests();
  const [account, setAccount] = useState<AccountSnapshot>();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isRunning = useRef(false);
  /** Only the newest answer counts, and none once the panel is gone. */
  const newest = useRef(0);

  const load = useStableCallback(async () => {
    const own = ++newest.current;
    try {
      const loaded = await legal.bootstrap();
      if (own === newest.current) setAccount(loaded.account);
    } catch (failure) {
      if (own === newest.current) setError(failureMessage(failure));
    }
  });
  const perform = useStableCallback(async (act: (app: LegalApp) => Promise<unknown>) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    // A load that is under way would show how all stood before.
    newest.current++;
    try {
      await act(legal);
    } catch (failure) {
      setError(failureMessage(failure));
    }
    await load();
    isRunning.current = false;
    setBusy(false);
  });

  useEffect(() => {
    const answers = newest;
    const reload = () => {
      load().catch(console.error);
    };
    reload();
    const stop = legal.onAccountChanged(reload);
    return () => {
      answers.current++;
      stop();
    };
  }, [legal, load]);

  return { account, busy, error, perform };
}
