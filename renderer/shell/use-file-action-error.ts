import { useEffect, useState } from 'react';

const SHOWN_FOR = 4500;

/** The message about a file that could not be opened, for as long as it is read. */
export function useFileActionError() {
  const [message, setMessage] = useState('');

  useEffect(() => {
    if (!message) return;
    const timer = setTimeout(() => setMessage(''), SHOWN_FOR);
    return () => clearTimeout(timer);
  }, [message]);

  return [message, setMessage] as const;
}
