import { useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../ui/failure-message.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';

/** One action of a reader at a time. What it answers after the reader is gone is dropped. */
export function useReaderActions(isReadOnly: boolean) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // Set at once, since a second press may come before the controls are drawn disabled.
  const isRunning = useRef(false);
  const isMounted = useRef(false);

  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);

  const run = useStableCallback(
    async <Answer>(request: () => Promise<Answer>, done?: (answer: Answer) => void): Promise<void> => {
      if (isReadOnly || isRunning.current) return;
      isRunning.current = true;
      setBusy(true);
      setError('');
      try {
        const answer = await request();
        if (isMounted.current) done?.(answer);
      } catch (failure) {
        if (isMounted.current) setError(failureMessage(failure));
      } finally {
        isRunning.current = false;
        if (isMounted.current) setBusy(false);
      }
    },
  );
  return { busy, isRunning, error, setError, run };
}
