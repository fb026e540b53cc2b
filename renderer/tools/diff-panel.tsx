import type { SessionRecord } from '../../common/state.ts';
import type { FileWorkbenchContext } from '../ui/changed-files.ts';
import { useLabels } from '../ui/i18n.tsx';
import { DiffIcon } from '../ui/icons.tsx';

/** A file whose changes a tool row asks to show; a new nonce asks again. */
export interface DiffFileRequest {
  path: string;
  nonce: number;
}

export interface DiffPanelProps {
  session: SessionRecord;
  /** The folders whose changes belong together; the thread's own comes first. */
  contexts: readonly FileWorkbenchContext[];
  fileRequest: DiffFileRequest | undefined;
}

export function DiffPanel(_props: DiffPanelProps) {
  const { l } = useLabels();
  return (
    <section className="case-panel">
      <div className="empty is-centred">
        <DiffIcon />
        <p>{l('本对话改动过的文件将显示在这里。', 'The files changed in this thread will be shown here.')}</p>
      </div>
    </section>
  );
}
