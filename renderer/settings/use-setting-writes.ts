import { useRef, useState } from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** Sends one change of the settings. Resolves to what went wrong, if anything did; never rejects. */
export type SaveSetting = (action: (app: CorvelaneApp) => Promise<DesktopAppState>) => Promise<string | undefined>;

interface UseSettingWritesOptions {
  /** Called when a change starts and when it has ended, with what went wrong. */
  onOutcome: (error: string | undefined) => void;
  readConfigurationAgain: () => Promise<void>;
}

interface SettingWrites {
  saveSetting: SaveSetting;
  isSaving: boolean;
  /** Resolves when the changes that are under way are written, and the configuration has been read again. */
  allWritten: () => Promise<unknown>;
}

/** The one way by which the settings change anything. */
export function useSettingWrites(options: UseSettingWritesOptions): SettingWrites {
  const { onOutcome, readConfigurationAgain } = options;
  const { change } = useRequests();
  const [writes, setWrites] = useState(0);
  const underWay = useRef<Promise<unknown>>(undefined);

  const write: SaveSetting = async (action) => {
    onOutcome(undefined);
    setWrites((count) => count + 1);
    try {
      const { lastError } = await change(action);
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
  };
  const saveSetting: SaveSetting = useStableCallback((action) => {
    const written = write(action);
    underWay.current = Promise.all([underWay.current, written]);
    return written;
  });

  return { saveSetting, isSaving: writes > 0, allWritten: async () => underWay.current };
}
