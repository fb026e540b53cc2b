/*
 * Words an extension's origin for display and decides from its scope whether it can be managed.
 */
import type { RuntimeExtension } from '../../common/runtime.ts';

export function extensionScopeLabel({ sourceInfo }: Pick<RuntimeExtension, 'sourceInfo'>): string {
  // Both must hold: a builtin source with another origin is named by its scope.
  if (sourceInfo.source === 'builtin' && sourceInfo.origin === 'top-level') return 'Built-in';
  return { project: 'Project', user: 'Your own', temporary: 'Temporary' }[sourceInfo.scope];
}

export function extensionSourceSummary(extension: Pick<RuntimeExtension, 'sourceInfo'>): string {
  // For a user's extension that isn't built in, this gives for example "Your own · top-level".
  return `${extensionScopeLabel(extension)} · ${extension.sourceInfo.origin}`;
}

/** Only these can be opened, enabled and disabled. */
export function isManageableExtension({ sourceInfo }: Pick<RuntimeExtension, 'sourceInfo'>): boolean {
  // Leaves out `temporary`, and looks at neither source nor origin.
  return sourceInfo.scope === 'project' || sourceInfo.scope === 'user';
}
