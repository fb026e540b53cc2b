/*
 * Draws the toggle button and, unless the layout hides it, the sidebar with a resize handle at its
 * right edge. Layout, widths and the callbacks that toggle or close come from panes; the other
 * props pass through to Sidebar.
 */
import { useRef, type ComponentProps } from 'react';
import { useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { getDesktopShortcutLabel } from '../ui/shortcut-label.ts';
import { useDrawer } from '../ui/use-drawer.ts';
import { sidebarBounds } from './page-layout.ts';
import { PaneResizeHandle } from './pane-resize-handle.tsx';
import { Sidebar } from './sidebar.tsx';
import { SidebarToggleButton } from './topbar.tsx';
import type { Panes } from './use-panes.ts';

/** The sidebar beside the panes, or over them in a narrow window, and the button that shows it. */
export function SidebarPane({ panes, ...props }: ComponentProps<typeof Sidebar> & { panes: Panes }) {
  const { layout, widths } = panes;
  const { t } = useI18n();
  const { platform } = useRequests().app;
  const sidebar = useRef<HTMLElement>(null);
  // The condition holds only while the sidebar both floats and is shown. The hook itself runs on
  // every render, above the conditional markup, as hooks may not be called conditionally; the ref
  // is null while the sidebar is hidden.
  useDrawer(sidebar, layout.sidebarFloats && !layout.sidebarHidden, panes.closeSidebarDrawer);
  return (
    <>
      <SidebarToggleButton
        collapsed={layout.sidebarHidden}
        shortcutLabel={getDesktopShortcutLabel(platform, 'B')}
        onToggle={panes.toggleSidebar}
      />
      {!layout.sidebarHidden && (
        <aside ref={sidebar} className={layout.sidebarFloats ? 'sidebar is-floating' : 'sidebar'}>
          <Sidebar {...props} />
          <PaneResizeHandle
            label={t('Resize navigation sidebar')}
            edge="right"
            pane={widths.sidebar}
            bounds={sidebarBounds}
            width={layout.sidebarWidth}
            max={layout.sidebarMax}
          />
        </aside>
      )}
    </>
  );
}
