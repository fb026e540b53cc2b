import { useRef, type DragEvent, type ReactNode } from 'react';
import type { SessionRef, WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { AgentSessionHistory } from './agent-session-history.tsx';
import type { DockSide } from './use-workbench-panels.ts';

const DRAG_TYPE = 'application/x-corvelane-agent';

interface AssistantPaneProps {
  hidden: boolean;
  /** Stays in its place, unseen, while a terminal fills the page. */
  covered: boolean;
  floating: boolean;
  /** The workbench is open beside it: the pane can then change sides and be closed. */
  besideWorkbench: boolean;
  dock: DockSide;
  onDock: (side: DockSide) => void;
  onDragging: (dragging: boolean) => void;
  onNewSession: () => void;
  onClose: () => void;
  historyOpen: boolean;
  onHistory: (open: boolean) => void;
  workspaces: readonly WorkspaceRecord[];
  workspaceId: string;
  onSelectSession: (ref: SessionRef) => void;
  resizeHandle: ReactNode;
  children: ReactNode;
}

/** The pane of the conversation: alone, or docked to either side of the workbench. */
export function AssistantPane(props: AssistantPaneProps) {
  const { besideWorkbench, dock, onDock, onDragging, historyOpen, onHistory } = props;
  const { t, language } = useI18n();
  const inLanguage = (chinese: string, english: string) => (language === 'zh-CN' ? chinese : english);
  const historyButton = useRef<HTMLButtonElement>(null);

  const startDrag = (event: DragEvent) => {
    event.dataTransfer.setData(DRAG_TYPE, 'assistant');
    event.dataTransfer.effectAllowed = 'move';
    onDragging(true);
  };

  return (
    <section
      className={['assistant', props.floating && 'is-floating', besideWorkbench && dock === 'left' && 'is-left']
        .filter(Boolean)
        .join(' ')}
      aria-label={t('Agent assistant')}
      hidden={props.hidden}
      inert={props.covered}
    >
      <div
        className="pane-header"
        draggable={besideWorkbench}
        onDragStart={startDrag}
        onDragEnd={() => onDragging(false)}
      >
        <span className="pane-title one-line">{t('Agent assistant')}</span>
        <button type="button" className="button is-quiet is-small" onClick={props.onNewSession}>
          {inLanguage('新会话', 'New session')}
        </button>
        <button
          ref={historyButton}
          type="button"
          id="agent-history-toggle"
          className="button is-quiet is-small"
          aria-expanded={historyOpen}
          onClick={() => onHistory(!historyOpen)}
        >
          {inLanguage('历史会话', 'Session history')}
        </button>
        {besideWorkbench && (
          <>
            <button
              type="button"
              className="button is-quiet is-icon is-small"
              aria-label={inLanguage('Agent 换边', 'Move assistant to other side')}
              onClick={() => onDock(dock === 'left' ? 'right' : 'left')}
            >
              <span className="glyph">⇄</span>
            </button>
            <button
              type="button"
              className="button is-quiet is-icon is-small"
              aria-label={t('Close assistant')}
              onClick={props.onClose}
            >
              <span className="glyph">×</span>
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
            onHistory(false);
            historyButton.current?.focus();
          }}
        />
      )}
      {props.resizeHandle}
      {props.children}
    </section>
  );
}

/** Where the dragged pane can be let go. */
export function DockTargets({ onDock }: { onDock: (side: DockSide) => void }) {
  const { language } = useI18n();
  return (['left', 'right'] as const).map((side) => (
    <div
      key={side}
      className={`dock-target is-${side}`}
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        event.preventDefault();
        onDock(side);
      }}
    >
      {language === 'zh-CN' ? { left: '停靠左侧', right: '停靠右侧' }[side] : `Dock ${side}`}
    </div>
  ));
}
