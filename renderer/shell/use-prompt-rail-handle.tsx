import { useMemo, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import type { PanelWidth } from '../ui/panel-resize.tsx';
import { promptRailBounds } from './page-layout.ts';
import { PaneResizeHandle } from './pane-resize-handle.tsx';

/** The handle that the timeline puts on its prompt rail; the same node until something about it changes. */
export function usePromptRailHandle({ preferred, resize, commit }: PanelWidth, width: number, max: number): ReactNode {
  const { t } = useI18n();
  return useMemo(
    () => (
      <PaneResizeHandle
        label={t('Resize prompt navigation')}
        edge="left"
        pane={{ preferred, resize, commit }}
        bounds={promptRailBounds}
        width={width}
        max={max}
      />
    ),
    [t, width, max, preferred, resize, commit],
  );
}
