import { useEffect, useRef, useState } from 'react';
import type { ConfigurationSnapshot } from '../../common/configuration.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

interface UseConfigurationOptions {
  /** Follows the configuration while the settings are shown. */
  isShown: boolean;
  /** Empty: the user's configuration alone. */
  workspaceId: string;
  onFailure: (message: string) => void;
}

export interface ReadConfiguration {
  configuration: ConfigurationSnapshot | undefined;
  /** The project it was read for is the chosen one, so that its trust may be decided on. */
  isOfWorkspace: boolean;
  /** Resolves when the reading has ended, well or not; one that was overtaken ends with the newer one. */
  refresh: () => Promise<void>;
  /** The revision that was read last, also before the page is drawn with it. */
  newestRevision: () => string | undefined;
}

/** The configuration as it was last read. What is overtaken by a newer reading is dropped. */
export function useConfiguration(options: UseConfigurationOptions): ReadConfiguration {
  const { isShown, workspaceId } = options;
  const { app } = useRequests();
  /** Another one means that the configuration has changed. */
  const revision = useAppState((state) => state.configurationRevision);
  const [read, setRead] = useState<{ configuration: ConfigurationSnapshot; workspaceId: string }>();
  const newest = useRef<Promise<void>>(undefined);
  const revisionRead = useRef<string>(undefined);

  const refresh = useStableCallback(() => {
    const isOvertaken = () => newest.current !== reading;
    const reading: Promise<void> = (async () => {
      try {
        const configuration = await app.getConfiguration(workspaceId || undefined);
        if (!isOvertaken()) {
          revisionRead.current = configuration.revision;
          setRead({ configuration, workspaceId });
        }
      } catch (failure) {
        if (!isOvertaken()) options.onFailure(failureMessage(failure));
      }
      if (isOvertaken()) await newest.current;
    })();
    newest.current = reading;
    return reading;
  });

  useEffect(() => {
    if (!isShown) return undefined;
    const start = () => {
      refresh().catch(console.error);
    };
    const dropUnanswered = () => {
      newest.current = undefined;
    };
    start();
    // The file may have been edited meanwhile.
    window.addEventListener('focus', start);
    return () => {
      dropUnanswered();
      window.removeEventListener('focus', start);
    };
  }, [app, isShown, workspaceId, revision, refresh]);

  return {
    configuration: read?.configuration,
    isOfWorkspace: read?.workspaceId === workspaceId,
    refresh,
    newestRevision: () => revisionRead.current,
  };
}
