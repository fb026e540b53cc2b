import { useMemo, useState } from 'react';
import type { DesktopAppState } from '../../common/state.ts';
import { buildExtensionDockModel, hasExtensionDockContent } from '../conversation/composer/extension-dock.tsx';
import { useChange } from '../ui/use-change.ts';

/** What extensions show above the composer, and whether it is unfolded. Each thread keeps its own, for this page. */
export function useExtensionDock(states: DesktopAppState['sessionExtensionUiBySession'], sessionKey: string) {
  const [expanded, setExpanded] = useState<Readonly<Record<string, boolean>>>({});
  const state = states[sessionKey];
  const model = useMemo(() => buildExtensionDockModel(state), [state]);

  // What an extension shows anew begins folded; what the user has folded stays so while the extension is there.
  useChange(states, () =>
    setExpanded((flags) =>
      Object.fromEntries(
        Object.entries(flags).filter(([key, isExpanded]) =>
          isExpanded ? hasExtensionDockContent(states[key]) : states[key] !== undefined,
        ),
      ),
    ),
  );

  if (!model) return undefined;
  const isExpanded = expanded[sessionKey] ?? false;
  return {
    model,
    expanded: isExpanded,
    onToggle: () => setExpanded((flags) => ({ ...flags, [sessionKey]: !isExpanded })),
  };
}
