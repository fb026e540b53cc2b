/*
 * Remembers the session key for which the terminal is open or fills the page, instead of two
 * flags, and compares it with the current key. A key left over from another session thus counts as
 * closed even before close has run.
 */
import { useState } from 'react';
import { DEFAULT_TERMINAL_HEIGHT } from '../ui/terminal-keys.ts';
import { useChange } from '../ui/use-change.ts';

/** Whether the terminal of the shown thread is open, and whether it fills the page. Another thread closes it. */
export function useTerminalPlacement(sessionKey: string) {
  const [openKey, setOpenKey] = useState('');
  const [takeoverKey, setTakeoverKey] = useState('');
  const [height, setHeight] = useState(DEFAULT_TERMINAL_HEIGHT);

  const close = () => {
    setOpenKey('');
    setTakeoverKey('');
  };
  const endTakeover = () => setTakeoverKey('');
  useChange(sessionKey, close);

  return {
    isOpen: sessionKey !== '' && openKey === sessionKey,
    isTakeover: sessionKey !== '' && openKey === sessionKey && takeoverKey === sessionKey,
    height,
    toggle: () => {
      // An empty key stands for closed, so without a session there is nothing to open.
      if (!sessionKey) return;
      if (openKey === sessionKey) close();
      else setOpenKey(sessionKey);
    },
    toggleTakeover: () => setTakeoverKey(takeoverKey === sessionKey ? '' : sessionKey),
    resize: (next: number) => {
      setHeight(next);
      endTakeover();
    },
    endTakeover,
    close,
  };
}
