import { useState } from 'react';
import type { SessionRecord } from '../../common/state.ts';
import { useLabels } from '../ui/i18n.tsx';
import { useChange } from '../ui/use-change.ts';

/** Tells who can't see an answer grow when the agent begins and ends. A thread that is only opened says nothing. */
export function RunStatus({ status }: Pick<SessionRecord, 'status'>) {
  const { l } = useLabels();
  const [news, setNews] = useState('');
  useChange(status, () => {
    if (status === 'running') setNews(l('Agent 正在处理', 'The agent is working'));
    else if (status === 'failed') setNews(l('Agent 未能完成', 'The agent could not finish'));
    else setNews(l('Agent 已完成回复', 'The agent has answered'));
  });
  return (
    <p className="visually-hidden" role="status">
      {news}
    </p>
  );
}
