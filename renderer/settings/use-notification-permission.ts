import { useEffect, useState } from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { NotificationPermissionStatus } from '../../common/services.ts';
import { failureMessage } from '../ui/failure-message.ts';

/** Whether the system lets notifications through, as far as it is known. */
export function useNotificationPermission(
  api: CorvelaneApp,
  isShown: boolean,
  onFailure: (message: string | undefined) => void,
) {
  const [status, setStatus] = useState<NotificationPermissionStatus>('unknown');
  const [pending, setPending] = useState(false);

  useEffect(() => api.onNotificationPermissionStatusChanged(setStatus), [api]);
  useEffect(() => {
    if (!isShown) return;
    api
      .getNotificationPermissionStatus()
      // Asked in vain: "checking" would stand there for good.
      .then((answer) => setStatus(answer === 'unknown' ? 'unsupported' : answer))
      .catch((error: unknown) => console.error('corvelane: the notification permission could not be read', error));
  }, [api, isShown]);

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
    request: () => act(async () => setStatus(await api.requestNotificationPermission())),
    // What the user decides there is pushed later.
    openSystemSettings: () => act(() => api.openSystemNotificationSettings()),
  };
}
