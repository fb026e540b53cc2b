import { useState } from 'react';
import type { SessionRecord } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import { useLabels } from '../ui/i18n.tsx';
import { useChange } from '../ui/use-change.ts';

interface RunStatusProps extends Pick<SessionRecord, 'status'> {
  transcript: readonly TranscriptItem[];
}

/** Tells who can't see an answer grow when the agent begins and ends. A thread that is only opened says nothing. */
export function RunStatus({ status, transcript }: RunStatusProps) {
  const { l } = useLabels();
  const [isNew, setNew] = useState(false);
  useChange(status, () => setNew(true));
  // A refused question ends as quietly as an answered one, and only its row says that it was refused.
  const last = transcript.findLast(
    (row) => row.kind === 'message' || (row.kind === 'activity' && row.tone === 'error'),
  );
  const news = () => {
    if (status === 'running') return l('Agent 正在处理', 'The agent is working');
    if (status === 'failed' || last?.kind === 'activity') return l('Agent 未能完成', 'The agent could not finish');
    return l('Agent 已完成回复', 'The agent has answered');
  };
  return (
    <p className="visually-hidden" role="status">
      {isNew && news()}
    </p>
  );
}
