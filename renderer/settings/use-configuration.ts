import { useEffect, useRef, useState } from 'react';
import type { ConfigurationSnapshot } from '../../common/configuration.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

interface UseConfigurationOptions {
  api: CorvelaneApp;
  /** Follows the configuration while the settings are shown. */
  isShown: boolean;
  /** Empty: the user's configuration alone. */
  workspaceId: string;
  /** Another one means that the configuration has changed. */
  revision: string | undefined;
  onFailure: (message: string) => void;
}

export interface ReadConfiguration {
  configuration: ConfigurationSnapshot | undefined;
  /** The project it was read for is the chosen one, so that its trust may be decided on. */
  isOfWorkspace: boolean;
  /** Resolves when the reading has ended, well or not. */
  refresh: () => Promise<void>;
}

/** The configuration as it was last read. What is overtaken by a newer reading is dropped. */
export function useConfiguration(options: UseConfigurationOptions): ReadConfiguration {
  const { api, isShown, workspaceId, revision } = options;
  const [read, setRead] = useState<{ configuration: ConfigurationSnapshot; workspaceId: string }>();
  const newest = useRef(0);

  const refresh = useStableCallback(async () => {
    const own = ++newest.current;
    try {
      const configuration = await api.getConfiguration(workspaceId || undefined);
      if (own === newest.current) setRead({ configuration, workspaceId });
    } catch (failure) {
      if (own === newest.current) options.onFailure(failureMessage(failure));
    }
  });

  useEffect(() => {
    if (!isShown) return undefined;
    const start = () => {
      refresh().catch(console.error);
    };
    const dropUnanswered = () => {
      newest.current++;
    };
    start();
    // The file may have been edited meanwhile.
    window.addEventListener('focus', start);
    return () => {
      dropUnanswered();
      window.removeEventListener('focus', start);
    };
  }, [api, isShown, workspaceId, revision, refresh]);

  return { configuration: read?.configuration, isOfWorkspace: read?.workspaceId === workspaceId, refresh };
}
