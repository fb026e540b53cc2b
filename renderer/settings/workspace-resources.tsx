/*
 * Connects the skills view and the extensions view to one project, whose runtime each picks out of
 * the page's state by id. Refreshing and toggling go through saveSetting, which turns a failure
 * into a resolved message. Opening a folder bypasses that path: it calls app directly, and
 * tellFailure hands a rejection to onFailure.
 */
import type { WorkspaceRecord } from '../../common/state.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { WorkspaceSelect } from './configuration-layer.tsx';
import { ExtensionsView } from './extensions-view.tsx';
import { SkillsView } from './skills-view.tsx';
import type { SaveSetting } from './use-setting-writes.ts';

/**
 * The chosen project is owned by the parent: workspaceId comes down, and a choice in the select
 * goes back up through onSelectWorkspace. Nothing here keeps a copy that could disagree.
 */
interface WorkspaceResourcesProps {
  saveSetting: SaveSetting;
  onFailure: (message: string) => void;
  workspaces: readonly WorkspaceRecord[];
  workspaceId: string;
  onSelectWorkspace: (workspaceId: string) => void;
}

interface WorkspaceSkillsProps extends WorkspaceResourcesProps {
  /** Puts the text into the composer of a thread of the project. */
  onTrySkill: (text: string, workspaceId: string) => void;
}

/** The skills of a project that can be chosen here. */
export function WorkspaceSkills(props: WorkspaceSkillsProps) {
  const { saveSetting, workspaces, workspaceId } = props;
  const { app } = useRequests();
  // Undefined as long as the state has no entry under this id; the view is handed that as it is.
  const runtime = useAppState((state) => state.runtimeByWorkspace[workspaceId]);
  // A skill with a file is tried by its command plus a space, so "/draft" becomes "/draft " and
  // further words can follow at once. Without a filePath the text asks for a new skill instead.
  return (
    <SkillsView
      workspace={workspaces.find(({ id }) => id === workspaceId)}
      project={<WorkspaceSelect workspaces={workspaces} workspaceId={workspaceId} onSelect={props.onSelectWorkspace} />}
      runtime={runtime}
      onRefresh={() => saveSetting((bridge) => bridge.refreshRuntime(workspaceId))}
      onOpenSkillFolder={(path) => tellFailure(app.openSkillInFinder(workspaceId, path), props.onFailure)}
      onToggleSkill={(path, enabled) => saveSetting((bridge) => bridge.setSkillEnabled(workspaceId, path, enabled))}
      onTrySkill={({ filePath, slashCommand }) =>
        props.onTrySkill(
          filePath ? `${slashCommand} ` : 'Create a new skill for this workspace and explain which files you will add.',
          workspaceId,
        )
      }
    />
  );
}

/** The extensions of a project that can be chosen here. */
export function WorkspaceExtensions(props: WorkspaceResourcesProps) {
  const { saveSetting, workspaces, workspaceId } = props;
  const { app } = useRequests();
  const runtime = useAppState((state) => state.runtimeByWorkspace[workspaceId]);
  // May be missing for a project; the view then gets an empty list instead of undefined.
  const compatibility = useAppState((state) => state.extensionCommandCompatibilityByWorkspace[workspaceId]);
  return (
    <ExtensionsView
      workspace={workspaces.find(({ id }) => id === workspaceId)}
      project={<WorkspaceSelect workspaces={workspaces} workspaceId={workspaceId} onSelect={props.onSelectWorkspace} />}
      runtime={runtime}
      commandCompatibility={compatibility ?? []}
      onRefresh={() => saveSetting((bridge) => bridge.refreshRuntime(workspaceId))}
      onOpenExtensionFolder={(path) => tellFailure(app.openExtensionInFinder(workspaceId, path), props.onFailure)}
      onToggleExtension={(path, enabled) =>
        saveSetting((bridge) => bridge.setExtensionEnabled(workspaceId, path, enabled))
      }
    />
  );
}

/** For what opens outside the application and changes nothing in it. */
export function tellFailure(opening: Promise<void>, onFailure: (message: string) => void): void {
  // Nobody awaits this promise, so the rejection has to be caught here or it would go unhandled.
  opening.catch((failure: unknown) => onFailure(failureMessage(failure)));
}
