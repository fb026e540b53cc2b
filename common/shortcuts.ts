import type { DesktopCommand } from './desktop-requests.ts';

export const desktopCommands = {
  openSettings: 'open-settings',
  openNewThread: 'open-new-thread',
  toggleTerminal: 'toggle-terminal',
  toggleSidebar: 'toggle-sidebar',
} as const satisfies Record<string, DesktopCommand>;

export interface ShortcutInput {
  /** Command on macOS, Control elsewhere. */
  modifier: boolean;
  shift: boolean;
  key: string;
  /** The key's place on the keyboard, which stays when the layout changes. */
  code: string;
}

export interface CommandShortcut {
  command: DesktopCommand;
  key: string;
  code: string;
  shift: boolean;
}

/** Keys that become commands of the page, all with the platform's modifier. The first match wins. */
export const commandShortcuts: readonly CommandShortcut[] = [
  { command: desktopCommands.openSettings, key: ',', code: 'Comma', shift: false },
  { command: desktopCommands.toggleTerminal, key: 'j', code: 'KeyJ', shift: false },
  { command: desktopCommands.toggleSidebar, key: 'b', code: 'KeyB', shift: false },
  { command: desktopCommands.openNewThread, key: 'o', code: 'KeyO', shift: true },
];

export function getDesktopCommandFromShortcut(input: ShortcutInput): DesktopCommand | undefined {
  if (!input.modifier) return undefined;
  const key = input.key.toLowerCase();
  return commandShortcuts.find((one) => one.shift === input.shift && (one.key === key || one.code === input.code))
    ?.command;
}
