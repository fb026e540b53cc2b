import { useState } from 'react';
import type { SessionRecord } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { useChange } from '../ui/use-change.ts';

interface RunStatusProps extends Pick<SessionRecord, 'status'> {
  transcript: readonly TranscriptItem[];
}

/**
 * Tells who can't see an answer grow when the agent begins and ends, and what it waits for meanwhile. A thread that is
 * only opened says nothing.
 */
export function RunStatus({ status, transcript }: RunStatusProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const [isNew, setNew] = useState(false);
  const notice = status === 'running' ? noticeAt(transcript.at(-1)) : undefined;
  useChange(status, () => setNew(true));
  useChange(notice, () => setNew(true));
  // A refused question ends as quietly as an answered one, and only its row says that it was refused.
  const last = transcript.findLast(
    (row) => row.kind === 'message' || (row.kind === 'activity' && row.tone === 'error'),
  );
  const news = () => {
    if (status === 'running') return notice === undefined ? l('Agent 正在处理', 'The agent is working') : t(notice);
    if (status === 'failed' || last?.kind === 'activity') return l('Agent 未能完成', 'The agent could not finish');
    // The next question stands in the thread before its run begins.
    if (last?.kind === 'message' && last.role === 'user') return '';
    return l('Agent 已完成回复', 'The agent has answered');
  };
  return (
    <p className="visually-hidden" role="status">
      {isNew && news()}
    </p>
  );
}

function noticeAt(row: TranscriptItem | undefined): string | undefined {
  return row?.kind === 'activity' && row.label !== 'Working…' ? row.label : undefined;
}
