import { useEffect, useState } from 'react';
import type { Matter } from '../../../common/case.ts';
import { unreadPapers } from '../../../common/unread-papers.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useLabels } from '../../ui/i18n.tsx';

const mostNames = 3;

/** Below the materials: what lies in the folder beside them. Nobody should think that the agent has seen it. */
export function UnreadPapers({ workspaceId, matter }: { workspaceId: string; matter: Matter }) {
  const { app } = useRequests();
  const { l } = useLabels();
  const [papers, setPapers] = useState<readonly string[]>([]);
  useEffect(() => {
    let isCurrent = true;
    const look = () => {
      app.listWorkspaceFiles(workspaceId).then(
        (paths) => isCurrent && setPapers(unreadPapers(paths, matter)),
        (reason: unknown) => console.error('corvelane: the folder could not be listed', reason),
      );
    };
    // Each look through the folder brings the case anew, and an import brings it many times in a row.
    const timer = setTimeout(look, 300);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [app, workspaceId, matter]);
  if (papers.length === 0) return null;

  const names = papers.slice(0, mostNames).map((path) => path.slice(path.lastIndexOf('/') + 1));
  const isMore = papers.length > mostNames;
  const count = papers.length;
  return (
    <p className="hint unread-papers" title={papers.slice(0, 50).join('\n')}>
      {l(
        `文件夹中另有 ${count} 个文件不能检索和引用：${names.join('、')}${isMore ? ' 等' : ''}`,
        `${count} other ${count === 1 ? 'file' : 'files'} in the folder can't be searched or cited: ${names.join(', ')}${isMore ? ' …' : ''}`,
      )}
    </p>
  );
}
