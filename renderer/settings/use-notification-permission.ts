import { useEffect, useState } from 'react';
import type { NotificationPermissionStatus } from '../../common/services.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';

/** Whether the system lets notifications through, as far as it is known. */
export function useNotificationPermission(isShown: boolean, onFailure: (message: string | undefined) => void) {
  const { app } = useRequests();
  const [status, setStatus] = useState<NotificationPermissionStatus>('unknown');
  const [pending, setPending] = useState(false);

  useEffect(() => app.onNotificationPermissionStatusChanged(setStatus), [app]);
  useEffect(() => {
    if (!isShown) return;
    app
      .getNotificationPermissionStatus()
      // Asked in vain: "checking" would stand there for good.
      .then((answer) => setStatus(answer === 'unknown' ? 'unsupported' : answer))
      .catch((error: unknown) => console.error('corvelane: the notification permission could not be read', error));
  }, [app, isShown]);

  const act = async (request: () => Promise<unknown>) => {
    setPending(true);
    try {
      await request();
    } catch (failure) {
      onFailure(failureMessage(failure));
    } finally {
      setPending(false);
    }
  };

  return {
    status,
    pending,
    request: () => act(async () => setStatus(await app.requestNotificationPermission())),
    // What the user decides there is pushed later.
    openSystemSettings: () => act(() => app.openSystemNotificationSettings()),
  };
}
