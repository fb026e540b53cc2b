import { useEffect } from 'react';
import type { DesktopCommand } from '../../common/desktop-requests.ts';
import { getDesktopCommandFromShortcut } from '../../common/shortcuts.ts';
import { useRequests } from '../ui/app-state.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';

interface DesktopCommandActions {
  openSettings: () => void;
  openNewThread: () => void;
  toggleTerminal: () => void;
  /** Tells whether there was a sidebar to toggle. */
  toggleSidebar: () => boolean;
  toggleFind: () => void;
  toggleChanges: () => void;
}

/**
 * The window's shortcuts. Most arrive as commands of the main process, which sees every key first. The page takes those
 * that it leaves: find and changes, the other modifier key, and all keys while the terminal has the focus.
 */
export function useDesktopCommands(actions: DesktopCommandActions): void {
  const { app } = useRequests();
  const run = useStableCallback((command: DesktopCommand): boolean => {
    switch (command) {
      case 'open-settings':
        actions.openSettings();
        return true;
      case 'open-new-thread':
        actions.openNewThread();
        return true;
      case 'toggle-terminal':
        actions.toggleTerminal();
        return true;
      case 'toggle-sidebar':
        return actions.toggleSidebar();
    }
  });

  const handleKey = useStableCallback((event: KeyboardEvent) => {
    const modifier = event.metaKey || event.ctrlKey;
    const { shiftKey: shift, key, code } = event;
    const command = getDesktopCommandFromShortcut({ modifier, shift, key, code });
    if (isEventInsideTerminal(event)) {
      if (command !== 'toggle-terminal') return;
      event.preventDefault();
      run(command);
      return;
    }
    const ofPage = modifier && !shift ? pageShortcuts[key.toLowerCase()] : undefined;
    if (ofPage) {
      event.preventDefault();
      actions[ofPage]();
    } else if (command && run(command)) {
      event.preventDefault();
    }
  });

  useEffect(() => app.onCommand(run), [app, run]);

  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, [handleKey]);
}

const pageShortcuts: Readonly<Record<string, 'toggleFind' | 'toggleChanges' | undefined>> = {
  f: 'toggleFind',
  d: 'toggleChanges',
};

function isEventInsideTerminal({ target }: Pick<Event, 'target'>): boolean {
  return target instanceof Element && target.closest('[data-corvelane-terminal]') !== null;
}
