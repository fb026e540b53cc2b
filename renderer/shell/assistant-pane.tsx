/*
 * Draws the conversation's pane with its header, the history dialog and the resize handle around
 * whatever children it is given. Visibility, side and widths live in panes, and whether the
 * history is open is the parent's to keep; only the drag is local state. Dragging the header
 * brings up two drop targets, and letting go on one sets the dock side through panes, just as the
 * swap button does.
 */
import { CloseIcon, SwapIcon } from '../ui/icons.tsx';
import { useRef, useState, type DragEvent, type ReactNode } from 'react';
import type { SessionRef, WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { AgentSessionHistory } from './agent-session-history.tsx';
import { assistantBounds } from './page-layout.ts';
import { PaneResizeHandle } from './pane-resize-handle.tsx';
import type { Panes } from './use-panes.ts';
import type { DockSide } from './use-workbench-panels.ts';

/**
 * A type of its own rather than plain text, so a text field under the pointer has no text to
 * insert. The drop targets do not read it back.
 */
const DRAG_TYPE = 'application/x-corvelane-agent';

interface AssistantPaneProps {
  panes: Panes;
  historyOpen: boolean;
  onHistory: (open: boolean) => void;
  workspaces: readonly WorkspaceRecord[];
  /** The project that is shown; its threads come first in the history. */
  workspaceId: string;
  onNewSession: () => void;
  onSelectSession: (ref: SessionRef) => void;
  children: ReactNode;
}

/** The pane of the conversation: alone, or docked to either side of the workbench. */
export function AssistantPane(props: AssistantPaneProps) {
  const { panes, historyOpen, onHistory } = props;
  // The side matters only beside an open workbench. Without one the header cannot be dragged, the
  // swap and close buttons are absent, and the left class is not set even if dock is "left".
  const { layout, workbenchOpen, assistantDock: dock } = panes;
  const { t } = useI18n();
  // True from the start of a drag until it ends or a target takes the drop; the targets exist only
  // in that time.
  const [dragging, setDragging] = useState(false);
  // Kept so that the focus can return here when the history closes.
  const historyButton = useRef<HTMLButtonElement>(null);

  const startDrag = (event: DragEvent) => {
    event.dataTransfer.setData(DRAG_TYPE, 'assistant');
    event.dataTransfer.effectAllowed = 'move';
    setDragging(true);
  };
  // The focused close button disappears with the pane, so the focus moves to the toggle outside
  // it. If that toggle is not in the document, nothing is focused.
  const close = () => {
    panes.setAssistantVisibility(false);
    document.getElementById('workbench-assistant-toggle')?.focus();
  };

  // The resize handle sits on the edge that faces the workbench: docked left, the pane is resized
  // at its right edge. A floating pane gets no handle. The history is drawn inside the section, so
  // it is hidden or inert together with the pane.
  return (
    <>
      <section
        className={['assistant', layout.assistantFloats && 'is-floating', workbenchOpen && dock === 'left' && 'is-left']
          .filter(Boolean)
          .join(' ')}
        aria-label={t('Agent assistant')}
        hidden={!layout.assistantShown}
        // It stays in its place, unseen, while a terminal fills the page.
        inert={panes.terminalCovers && !workbenchOpen}
      >
        <div
          className="pane-header"
          draggable={workbenchOpen}
          onDragStart={startDrag}
          onDragEnd={() => setDragging(false)}
        >
          <span className="pane-title one-line">{t('Agent assistant')}</span>
          <button type="button" className="button is-quiet is-small" onClick={props.onNewSession}>
            {t('New')}
          </button>
          <button
            ref={historyButton}
            type="button"
            id="agent-history-toggle"
            className="button is-quiet is-small"
            aria-expanded={historyOpen}
            onClick={() => onHistory(!historyOpen)}
          >
            {t('Earlier conversations')}
          </button>
          {workbenchOpen && (
            <>
              <button
                type="button"
                className="button is-quiet is-icon is-small"
                aria-label={t('Move assistant to other side')}
                onClick={() => panes.setAssistantDock(dock === 'left' ? 'right' : 'left')}
              >
                <SwapIcon />
              </button>
              <button
                type="button"
                className="button is-quiet is-icon is-small"
                aria-label={t('Close assistant')}
                onClick={close}
              >
                <CloseIcon />
              </button>
            </>
          )}
        </div>
        {historyOpen && (
          <AgentSessionHistory
            workspaces={props.workspaces}
            workspaceId={props.workspaceId}
            onSelect={props.onSelectSession}
            onClose={() => {
              // Runs after a choice as well as after Escape or the close button, since the history
              // calls onClose in each case. The dialog held the focus, which would be lost with
              // it.
              onHistory(false);
              historyButton.current?.focus();
            }}
          />
        )}
        {workbenchOpen && !layout.assistantFloats && (
          <PaneResizeHandle
            label={t('Resize assistant')}
            edge={dock === 'left' ? 'right' : 'left'}
            pane={panes.widths.assistant}
            bounds={assistantBounds}
            width={layout.assistantWidth}
            max={layout.assistantMax}
          />
        )}
        {props.children}
      </section>
      {dragging && (
        <DockTargets
          onDock={(side) => {
            // Takes the targets away at the drop itself; the header's onDragEnd does the same for
            // a drag that ends anywhere else.
            panes.setAssistantDock(side);
            setDragging(false);
          }}
        />
      )}
    </>
  );
}

/** Where the dragged pane can be let go. */
function DockTargets({ onDock }: { onDock: (side: DockSide) => void }) {
  const { t } = useI18n();
  // Both sides are offered, the present one too; dropping there sets the same side again.
  // Cancelling the default of dragover is what lets the browser accept a drop, so without it
  // onDrop would not fire.
  return (['left', 'right'] as const).map((side) => (
    <div
      key={side}
      className={`dock-target is-${side}`}
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Keeps the browser from handling the dropped data in its own way.
        event.preventDefault();
        onDock(side);
      }}
    >
      {t(side === 'left' ? 'Dock left' : 'Dock right')}
    </div>
  ));
}
