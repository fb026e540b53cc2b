import { useRef, useState } from 'react';
import type { ProjectEntryMutation } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useLabels } from '../../ui/i18n.tsx';

/**
 * Changes of the folder go through the case, which keeps versions and citations with the files. One runs at a time.
 * `settled` runs after each, also after a failure: the folder may have changed all the same.
 */
export function useEntryChanges(workspaceId: string, settled: () => void) {
  const { legal } = useRequests();
  const { l } = useLabels();
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  const change = async (mutation: ProjectEntryMutation): Promise<void> => {
    // Read at once: a second quick action comes before the first has disabled its button.
    if (isRunning.current) throw new Error(l('另一项文件操作正在进行中。', 'Another file operation is in progress.'));
    isRunning.current = true;
    setBusy(true);
    setError('');
    try {
      await legal.mutateProjectEntry(workspaceId, mutation);
    } finally {
      isRunning.current = false;
      setBusy(false);
      settled();
    }
  };

  return { change, isBusy, error, setError };
}
