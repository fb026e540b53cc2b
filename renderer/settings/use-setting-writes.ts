import { useState } from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { updateSnapshot, type SetSnapshot } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** Sends one change of the settings. Resolves to what went wrong, if anything did; never rejects. */
export type SaveSetting = (action: (api: CorvelaneApp) => Promise<DesktopAppState>) => Promise<string | undefined>;

interface UseSettingWritesOptions {
  api: CorvelaneApp;
  setSnapshot: SetSnapshot;
  /** Called when a change starts and when it has ended, with what went wrong. */
  onOutcome: (error: string | undefined) => void;
  readConfigurationAgain: () => Promise<void>;
}

/** The one way by which the settings change anything. */
export function useSettingWrites(options: UseSettingWritesOptions): { saveSetting: SaveSetting; isSaving: boolean } {
  const { api, setSnapshot, onOutcome, readConfigurationAgain } = options;
  const [writes, setWrites] = useState(0);

  const saveSetting: SaveSetting = useStableCallback(async (action) => {
    onOutcome(undefined);
    setWrites((count) => count + 1);
    try {
      const { lastError } = await updateSnapshot(api, setSnapshot, action);
      onOutcome(lastError);
      // Also after a refusal: the file may have changed under the page.
      await readConfigurationAgain();
      return lastError;
    } catch (failure) {
      const message = failureMessage(failure);
      onOutcome(message);
      return message;
    } finally {
      setWrites((count) => count - 1);
    }
  });

  return { saveSetting, isSaving: writes > 0 };
}
