/*
 * Draws the pinned conversations as a collapsible group of sortable rows. Whether it is collapsed
 * comes from the workspace menu's state, the order for dragging from the sidebar's drag state, and
 * the row actions are built from the same props. It opens no `DndContext` itself, so it has to be
 * drawn inside one.
 */
import { SortableContext, verticalListSortingStrategy } from '@dnd-kit/sortable';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronDownIcon, PinIcon } from '../ui/icons.tsx';
import { SortablePinnedThreadRow } from './draggable-thread-rows.tsx';
import { useRowActions, type ThreadActions } from './thread-actions.ts';
import { isSelected, sessionThreadKey, type Selection, type ThreadEntry } from './thread-groups.ts';
import type { useSidebarDrag } from './use-sidebar-drag.ts';
import { threadMenuFor, type ThreadMenuController } from './use-thread-menu.ts';
import type { WorkspaceMenuState } from './use-workspace-menu.ts';

/**
 * Extends both the actions and the selection so that the whole props object can be passed to
 * `useRowActions` and `isSelected` as it is.
 */
interface PinnedThreadsSectionProps extends ThreadActions, Selection {
  pinnedThreads: readonly ThreadEntry[];
  wsMenu: WorkspaceMenuState;
  threadMenu: ThreadMenuController;
  drag: ReturnType<typeof useSidebarDrag>;
}

/**
 * Each row's id is `pinned:` plus its thread key, and `drag.pinnedIds` must hold the same strings
 * in the order of the rows, or sorting would work with the wrong places. `movingSessionKey` is
 * compared without the prefix. When collapsed, the heading keeps its count but the rows aren't
 * mounted, so none can be dragged.
 */
export function PinnedThreadsSection(props: PinnedThreadsSectionProps) {
  const { pinnedThreads, wsMenu, threadMenu, drag } = props;
  const { t } = useI18n();
  const rowActions = useRowActions(props);
  return (
    <section className="project" aria-label={t('Pinned conversations')}>
      <button
        type="button"
        className="project-row pinned-toggle"
        aria-expanded={!wsMenu.pinnedCollapsed}
        onClick={wsMenu.togglePinnedCollapsed}
      >
        <ChevronDownIcon className="chevron" />
        <PinIcon filled />
        <span className="one-line">{t('Pinned')}</span>
        <span className="row-end">{pinnedThreads.length}</span>
      </button>
      {!wsMenu.pinnedCollapsed && (
        <SortableContext items={drag.pinnedIds} strategy={verticalListSortingStrategy}>
          {pinnedThreads.map((thread) => (
            <SortablePinnedThreadRow
              key={sessionThreadKey(thread)}
              id={`pinned:${sessionThreadKey(thread)}`}
              thread={thread}
              active={isSelected(thread, props)}
              moving={drag.movingSessionKey === sessionThreadKey(thread)}
              threadMenu={threadMenuFor(threadMenu, thread)}
              onAction={rowActions.archive}
              onSelect={rowActions.select}
              onTogglePinned={rowActions.togglePinned}
            />
          ))}
        </SortableContext>
      )}
    </section>
  );
}
