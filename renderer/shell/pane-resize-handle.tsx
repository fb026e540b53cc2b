import { PanelResizeHandle, type PanelWidth } from '../ui/panel-resize.tsx';
import type { PaneBounds } from './page-layout.ts';

interface PaneResizeHandleProps {
  label: string;
  edge: 'left' | 'right';
  pane: PanelWidth;
  bounds: PaneBounds;
  /** What the layout gives the pane, and the most it could give. */
  width: number;
  max: number;
}

/** The handle on the edge of a pane whose width the page's layout limits. */
export function PaneResizeHandle({ label, edge, pane, bounds, width, max }: PaneResizeHandleProps) {
  return (
    <PanelResizeHandle
      label={label}
      edge={edge}
      width={width}
      preferredWidth={pane.preferred}
      min={bounds.min}
      max={max}
      defaultWidth={bounds.initial}
      onResize={pane.resize}
      onCommit={pane.commit}
    />
  );
}
