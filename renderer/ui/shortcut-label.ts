/**
 * Gives ⌘K on darwin and Ctrl+K elsewhere, also without a platform.
 */
export function getDesktopShortcutLabel(platform: string | undefined, key: string): string {
  return `${platform === 'darwin' ? '⌘' : 'Ctrl+'}${key.toUpperCase()}`;
}
