/*
 * Asks the app which papers a workspace's copy would lack and shows their number as a hint, or
 * nothing for an empty list.
 */
import { useEffect, useState } from 'react';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';

/**
 * Limits the tooltip alone: of 25 papers it names 20, while the sentence still says 25.
 */
const SHOWN_NAMES = 20;

/** Stands beside the choice of a separate copy, which begins with what was last committed. */
export function PapersNotInCopy({ workspaceId }: { workspaceId: string }) {
  const { app } = useRequests();
  const { t } = useI18n();
  const [papers, setPapers] = useState<readonly string[]>([]);
  useEffect(() => {
    let isWanted = true;
    app.papersNotInCopy(workspaceId).then((found) => isWanted && setPapers(found), reportRequest);
    // An answer arriving after a change of workspace is dropped, or it could replace the newer
    // list.
    return () => void (isWanted = false);
  }, [app, workspaceId]);
  if (papers.length === 0) return null;
  return (
    <p className="hint" role="status" title={papers.slice(0, SHOWN_NAMES).join('\n')}>
      {t('{count} changed papers are not in the copy.', { count: papers.length })}
    </p>
  );
}
