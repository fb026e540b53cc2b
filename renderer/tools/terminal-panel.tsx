import type { WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { CloseIcon, MaximizeIcon, MinimizeIcon } from '../ui/icons.tsx';

export interface TerminalPanelProps {
  workspace: WorkspaceRecord;
  /** The thread that the terminals belong to. */
  sessionId: string;
  height: number;
  isTakeover: boolean;
  onHeightChange: (height: number) => void;
  onToggleTakeover: () => void;
  onHide: () => void;
}

export function TerminalPanel({ height, isTakeover, onToggleTakeover, onHide }: TerminalPanelProps) {
  const { t, language } = useI18n();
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
          onClick={onToggleTakeover}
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
      <p className="empty">
        {language === 'zh-CN' ? '案件文件夹的终端将显示在这里。' : 'A terminal in the case folder will open here.'}
      </p>
    </section>
  );
}
