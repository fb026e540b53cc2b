import type { ConfigurationValues } from '../../common/configuration.ts';
import type { RuntimeExtension } from '../../common/runtime.ts';
import { sessionKey, type SessionRecord } from '../../common/state.ts';

export { desktopCommands, getDesktopCommandFromShortcut } from '../../common/shortcuts.ts';

export function getDesktopShortcutLabel(platform: string | undefined, key: string): string {
  return `${platform === 'darwin' ? '⌘' : 'Ctrl+'}${key.toUpperCase()}`;
}

/** The same text as the main process's key of a session. */
export function sessionThreadKey(entry: { workspaceId: string; session: Pick<SessionRecord, 'id'> }): string {
  return sessionKey({ workspaceId: entry.workspaceId, sessionId: entry.session.id });
}

export function clampPanelWidth(width: number, min: number, max: number): number {
  return Math.round(Math.max(min, Math.min(width, max)));
}

/** Undefined when the layer leaves the choice to another one. */
export function configuredSkillCommands(values: ConfigurationValues | undefined): boolean | undefined {
  const runtime = values?.['runtime'];
  if (typeof runtime !== 'object' || runtime === null) return undefined;
  const enabled = (runtime as ConfigurationValues)['enable_skill_commands'];
  return typeof enabled === 'boolean' ? enabled : undefined;
}

export function extensionScopeLabel({ sourceInfo }: Pick<RuntimeExtension, 'sourceInfo'>): string {
  return sourceInfo.source === 'builtin' && sourceInfo.origin === 'top-level' ? 'Built-in' : sourceInfo.scope;
}

export function extensionSourceSummary(extension: Pick<RuntimeExtension, 'sourceInfo'>): string {
  return `${extensionScopeLabel(extension)} · ${extension.sourceInfo.origin}`;
}

/** Only these can be opened, enabled and disabled. */
export function isManageableExtension({ sourceInfo }: Pick<RuntimeExtension, 'sourceInfo'>): boolean {
  return sourceInfo.scope === 'project' || sourceInfo.scope === 'user';
}
