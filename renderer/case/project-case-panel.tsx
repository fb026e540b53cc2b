import { useEffect } from 'react';
import type { Matter } from '../../common/case.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import type { CaseTab } from '../shell/workbench-modules.ts';
import { useI18n } from '../ui/i18n.tsx';
import { FileIcon } from '../ui/icons.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** A cited source that the conversation asks to show. */
export interface CaseSourceRequest {
  id: string;
  workspaceId: string;
}

/** A file that the conversation or the folder tree asks to open. */
export interface CaseFileRequest {
  /** Relative to the workspace, or a `corvelane-file:` link. */
  path: string;
  workspaceId: string;
  nonce: number;
  pin?: boolean;
}

export interface ProjectCasePanelProps {
  workspace: WorkspaceRecord;
  active: boolean;
  hideNavigation: boolean;
  filesActive: boolean;
  tab: CaseTab;
  /** A change makes the panel leave what it was reading. */
  navigationKey: number;
  onTabChange: (tab: CaseTab) => void;
  onReady: (result: { tab: CaseTab; graphAvailable: boolean }) => void;
  onMatterChange: (matter: Matter | undefined) => void;
  onOpenResource: (path?: string) => void;
  sourceRequest: CaseSourceRequest | undefined;
  onSourceConsumed: (request: CaseSourceRequest) => void;
  fileRequest: CaseFileRequest | undefined;
  onFileConsumed: (request: CaseFileRequest) => void;
  onClose: () => void;
  /** A prompt for the agent, which ends with what it is about. */
  onPrompt: (text: string) => void;
}

/** So far this panel only finds the project's case, which the composer's controls need. */
export function ProjectCasePanel({ workspace, onMatterChange }: ProjectCasePanelProps) {
  const { language } = useI18n();
  const report = useStableCallback(onMatterChange);

  useEffect(() => {
    let isShown = true;
    window.legalApp?.project(workspace.id).then(
      (matter) => isShown && report(matter),
      (error: unknown) => console.error('corvelane: the case could not be read', error),
    );
    return () => {
      isShown = false;
      report(undefined);
    };
  }, [workspace.id, report]);

  return (
    <section className="case-panel">
      <div className="empty is-centred">
        <FileIcon />
        <p>
          {language === 'zh-CN'
            ? '案件的材料、成果和文件将显示在这里。'
            : 'The materials, results and files of the case will be shown here.'}
        </p>
      </div>
    </section>
  );
}
