import { useMemo, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { PanelResizeHandle, type PanelWidth } from '../ui/panel-resize.tsx';
import { promptRailBounds } from './page-layout.ts';

/** The handle that the timeline puts on its prompt rail; the same node until something about it changes. */
export function usePromptRailHandle({ preferred, resize, commit }: PanelWidth, width: number, max: number): ReactNode {
  const { t } = useI18n();
  return useMemo(
    () => (
      <PanelResizeHandle
        className="is-left"
        edge="left"
        label={t('Resize prompt navigation')}
        width={width}
        preferredWidth={preferred}
        min={promptRailBounds.min}
        max={max}
        defaultWidth={promptRailBounds.initial}
        onResize={resize}
        onCommit={commit}
      />
    ),
    [t, width, max, preferred, resize, commit],
  );
}
