import { useEffect } from 'react';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useRequests } from '../ui/app-state.tsx';
import { useLabels } from '../ui/i18n.tsx';
import { FileIcon } from '../ui/icons.tsx';
import { useCaseDesk } from './case-desk.ts';

export interface ProjectCasePanelProps {
  /** The panel is made anew for each. */
  workspace: WorkspaceRecord;
  /** It is seen and not covered; it keeps what it shows meanwhile. */
  active: boolean;
}

/** So far this panel only finds the project's case, which the composer's controls need. */
export function ProjectCasePanel({ workspace }: ProjectCasePanelProps) {
  const { l } = useLabels();
  const { legal } = useRequests();
  const { reportMatter } = useCaseDesk();

  useEffect(() => {
    let isShown = true;
    let caseId: string | undefined;
    // The agent changes the case too: it may ask for the release of a stage.
    const unsubscribe = legal.onChanged((matter) => {
      if (matter.id === caseId) reportMatter(workspace.id, matter);
    });
    legal.project(workspace.id).then(
      (matter) => {
        caseId = matter.id;
        if (isShown) reportMatter(workspace.id, matter);
      },
      (error: unknown) => console.error('corvelane: the case could not be read', error),
    );
    return () => {
      isShown = false;
      unsubscribe();
      reportMatter(workspace.id, undefined);
    };
  }, [workspace.id, legal, reportMatter]);

  return (
    <section className="case-panel">
      <div className="empty is-centred">
        <FileIcon />
        <p>
          {l(
            '案件的材料、成果和文件将显示在这里。',
            'The materials, results and files of the case will be shown here.',
          )}
        </p>
      </div>
    </section>
  );
}
