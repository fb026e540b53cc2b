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

  const run = useStableCallback(<Answer>(request: () => Promise<Answer>, done?: (answer: Answer) => void): void => {
    if (isReadOnly || isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    const end = (tell: () => void) => {
      isRunning.current = false;
      if (!isMounted.current) return;
      setBusy(false);
      tell();
    };
    request().then(
      (answer) => end(() => done?.(answer)),
      (failure: unknown) => end(() => setError(failureMessage(failure))),
    );
  });
  return { busy, isRunning, error, setError, run };
}
