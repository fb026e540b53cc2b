import type { WorkspaceRecord } from '../../common/state.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { CloseIcon, MaximizeIcon, MinimizeIcon } from '../ui/icons.tsx';

/** Where the terminal stands in the page. */
export interface TerminalPlacement {
  height: number;
  /** It fills the page. */
  isTakeover: boolean;
  toggleTakeover: () => void;
  /** Ends a takeover. */
  resize: (height: number) => void;
}

export interface TerminalPanelProps {
  workspace: WorkspaceRecord;
  /** The thread that the terminals belong to. */
  sessionId: string;
  placement: TerminalPlacement;
  onHide: () => void;
}

export function TerminalPanel({ placement, onHide }: TerminalPanelProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { height, isTakeover, toggleTakeover } = placement;
  return (
    <section
      className={isTakeover ? 'terminal is-takeover' : 'terminal'}
      style={{ height }}
      aria-label={t('Terminal')}
      data-corvelane-terminal=""
    >
      <header className="pane-header">
        <span className="pane-title one-line">{t('Terminal')}</span>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t(isTakeover ? 'Restore terminal' : 'Maximize terminal')}
          onClick={toggleTakeover}
        >
          {isTakeover ? <MinimizeIcon /> : <MaximizeIcon />}
        </button>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Hide terminal')}
          onClick={onHide}
        >
          <CloseIcon />
        </button>
      </header>
      <p className="empty">{l('案件文件夹的终端将显示在这里。', 'A terminal in the case folder will open here.')}</p>
    </section>
  );
}
