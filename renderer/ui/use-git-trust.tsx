import type { WorkspaceRecord } from '../../common/state.ts';
import { useRequests } from './app-state.tsx';
import { useI18n } from './i18n.tsx';
import { TrustMeaning } from './trust-meaning.tsx';
import type { Confirm } from './use-confirmation.tsx';
import { useStableCallback } from './use-stable-callback.ts';

/** Resolves to whether git may work in the project, once the user has been asked where he hadn't trusted it. */
export type AskForGitTrust = (project: WorkspaceRecord | undefined) => Promise<boolean>;

/** Separate copies are made and removed by git, which works only in folders that the user trusts. */
export function useGitTrust(confirm: Confirm): AskForGitTrust {
  const { app, change } = useRequests();
  const { t } = useI18n();
  return useStableCallback(async (project) => {
    if (!project?.gitNeedsTrust) return true;
    const reason = t(
      'The Git records of a folder can start programs on this computer. Trust the folder if they are your own.',
    );
    const isTrusted = await confirm({
      question: `${t('Trust this folder?')} ${reason}`,
      explanation: <TrustMeaning />,
      action: t('Trust this folder'),
    });
    if (isTrusted) await change(() => app.setProjectTrust(project.id, true));
    return isTrusted;
  });
}
