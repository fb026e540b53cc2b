import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { SessionStatus } from '../../common/state.ts';
import type { FileWorkbenchContext } from '../ui/changed-files.ts';
import { useI18n } from '../ui/i18n.tsx';
import { DiffIcon } from '../ui/icons.tsx';

/** A file whose changes a tool row asks to show; a new nonce asks again. */
export interface DiffFileRequest {
  path: string;
  nonce: number;
}

export interface DiffPanelProps {
  panelMode: 'changes';
  workspaceId: string;
  sessionId: string;
  api: CorvelaneApp;
  sessionStatus: SessionStatus;
  fileRequest: DiffFileRequest | undefined;
  contexts: readonly FileWorkbenchContext[];
}

export function DiffPanel(_props: DiffPanelProps) {
  const { language } = useI18n();
  return (
    <section className="case-panel">
      <div className="empty is-centred">
        <DiffIcon />
        <p>
          {language === 'zh-CN'
            ? '本对话改动过的文件将显示在这里。'
            : 'The files changed in this thread will be shown here.'}
        </p>
      </div>
    </section>
  );
}
