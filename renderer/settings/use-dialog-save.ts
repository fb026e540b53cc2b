import { useRef, useState } from 'react';

/** Saves what a dialog holds, one request at a time. The dialog closes when that has worked, and else says why not. */
export function useDialogSave(onClose: () => void) {
  const [error, setError] = useState<string>();
  const [pending, setPending] = useState(false);
  /** Holds before the page is drawn again: a second Enter must not send a second request. */
  const isBusy = useRef(false);

  return {
    error,
    setError,
    pending,
    /** The request resolves to what went wrong, if anything did. */
    save: async (request: () => Promise<string | undefined>) => {
      if (isBusy.current) return;
      isBusy.current = true;
      setPending(true);
      setError(undefined);
      const refusal = await request();
      isBusy.current = false;
      setPending(false);
      if (refusal === undefined) onClose();
      else setError(refusal);
    },
    close: () => {
      if (!isBusy.current) onClose();
    },
  };
}
