/*
 * Chooses and fills the full-page view for settings, skills, extensions or connections. It owns
 * what the parts share: the search, the last error, the chosen scope, the configuration being read
 * and the queue of setting writes. Writes go through `saveSetting`, whose outcome lands in the one
 * error shown by the feedback line, and the configuration is read again through the same hook. The
 * workspace ids come from the parent, one for each kind of view, so choosing a project in the
 * settings leaves the skills view on its own.
 */
import { useState } from 'react';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { AppView, WorkspaceRecord } from '../../common/state.ts';
import { getEffectiveModelRuntime } from './models/model-options.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { ConfigurationLayer, ConfigurationProblems, WorkspaceSelect } from './configuration-layer.tsx';
import { ConnectionsView } from './connections-view.tsx';
import { SecondarySurface } from './secondary-surface.tsx';
import { sectionTitle, settingsSections, type SettingsSectionId } from './sections.ts';
import { saveSkillCommands, useSettingHandlers } from './setting-handlers.ts';
import { SettingsFeedback } from './settings-feedback.tsx';
import type { SettingsSearchEntry } from './settings-search-index.ts';
import { SettingsSearch } from './settings-search.tsx';
import { SettingsView } from './settings-view.tsx';
import { skillCommandsSetting } from './skill-commands.ts';
import { useConfiguration } from './use-configuration.ts';
import { useNotificationPermission } from './use-notification-permission.ts';
import { useSettingWrites } from './use-setting-writes.ts';
import { tellFailure, WorkspaceExtensions, WorkspaceSkills } from './workspace-resources.tsx';

/**
 * A new `AppView` lands in here unless it is excluded, and then needs a title in `titles` and a
 * case in the switch below.
 */
type SecondaryView = Exclude<AppView, 'threads' | 'new-thread'>;

interface SecondarySurfacesProps {
  activeView: SecondaryView;
  rootWorkspaceOptions: readonly WorkspaceRecord[];
  settingsSection: SettingsSectionId;
  onSelectSettingsSection: (section: SettingsSectionId) => void;
  settingsWorkspaceId: string;
  onSelectSettingsWorkspace: (workspaceId: string) => void;
  skillsWorkspaceId: string;
  onSelectSkillsWorkspace: (workspaceId: string) => void;
  extensionsWorkspaceId: string;
  onSelectExtensionsWorkspace: (workspaceId: string) => void;
  onBack: () => void;
  onOpenSettings: (workspaceId?: string, section?: string) => void;
  /** Puts the text into the composer of the thread. */
  onTrySkill: (text: string, workspaceId: string) => void;
}

const titles: Readonly<Record<SecondaryView, string>> = {
  settings: 'Settings',
  skills: 'Skills',
  extensions: 'Extensions',
  connections: 'Connections',
};

/** The settings and the views that look like them, in place of the whole shell, with all that their sections share. */
export function SecondarySurfaces(props: SecondarySurfacesProps) {
  const { activeView, rootWorkspaceOptions, settingsSection } = props;
  const { app } = useRequests();
  // Selects the whole state, so this component renders again on every state change. Runtime and
  // model settings are both derived from it below.
  const state = useAppState((held) => held);
  const { t } = useI18n();
  const inSettings = activeView === 'settings';
  const [query, setQuery] = useState('');
  // The search result to bring into view. It outlives the choice of its section and is cleared by
  // picking a section from the navigation or by typing a new search.
  const [searchTarget, setSearchTarget] = useState<SettingsSearchEntry>();
  const [error, setError] = useState<string>();
  // What the user picked, which is not always what applies: `scope` below is the value to use.
  const [chosenScope, setChosenScope] = useState<ConfigurationScope>('user');

  const workspace = rootWorkspaceOptions.find(({ id }) => id === props.settingsWorkspaceId);
  // Taken from the record that was found and not from the prop, so an id that matches none of the
  // options is not passed on to the reads and writes.
  const workspaceId = workspace?.id ?? '';
  // Project scope needs a workspace. The choice itself is kept, so after picking `project`, losing
  // the workspace falls back to `user`, and finding one again restores `project`.
  const scope = workspace ? chosenScope : 'user';

  // The hook is told whether the settings are showing, as the component also serves views that
  // display no configuration.
  const read = useConfiguration({ isShown: inSettings, workspaceId, onFailure: setError });
  const { configuration } = read;
  const { saveSetting, isSaving, allWritten } = useSettingWrites({
    onOutcome: setError,
    readConfigurationAgain: read.refresh,
  });
  // Both conditions are needed: `settingsSection` keeps its value while another view such as
  // skills is active.
  const showsNotifications = inSettings && settingsSection === 'notifications';
  const permission = useNotificationPermission(showsNotifications, setError);
  const handlers = useSettingHandlers(saveSetting, workspaceId);

  // The runtime of the chosen project, or the user's own without one. A project that has no
  // runtime yet gives undefined, not the user's runtime.
  const runtime = workspace ? state.runtimeByWorkspace[workspaceId] : state.userRuntime;
  // Resolved separately for the models section, which is given this one in place of `runtime`.
  const modelRuntime = getEffectiveModelRuntime(state, workspace);

  const skillCommands = skillCommandsSetting(configuration, scope === 'project', runtime);
  const setSkillCommands = useStableCallback(async (enabled: boolean | undefined) => {
    // The user's own last change makes the revision another one, and this one would be refused for it.
    await allWritten();
    // The revision is asked for after the wait. `configuration` in this closure belongs to an
    // earlier render and could still carry the revision from before the last write.
    return saveSkillCommands(saveSetting, { scope, workspaceId, revision: read.newestRevision() }, enabled);
  });
  // Passing undefined instead of true or false is how the setting is reset. The reset is handed on
  // only while `skillCommands.isSet` holds.
  const resetSkillCommands = useStableCallback(() => setSkillCommands(undefined));
  const refreshRuntime = useStableCallback(() => saveSetting((bridge) => bridge.refreshRuntime(workspaceId)));
  const requestPermission = useStableCallback(permission.request);
  const openSystemSettings = useStableCallback(permission.openSystemSettings);

  // Used in two places, the feedback line and the configuration layer, and in both it applies to
  // the workspace of the settings.
  const setTrust = (trusted: boolean) => saveSetting((bridge) => bridge.setProjectTrust(workspaceId, trusted));
  // Built once and placed at the top of settings, skills and extensions; the connections view does
  // not show it.
  const feedback = (
    <SettingsFeedback isSaving={isSaving} error={error} onTrust={workspaceId ? () => setTrust(true) : undefined} />
  );

  // Common to both uses of the skills and extensions lists, inside the settings and as views of
  // their own. The two uses differ in the workspace id and the callback that changes it.
  const resources = { saveSetting, onFailure: setError, workspaces: rootWorkspaceOptions };
  const settingsWorkspace = { workspaceId, onSelectWorkspace: props.onSelectSettingsWorkspace };

  // Shown in one of two places: above the models section when model settings are kept per
  // repository, or within the configuration layer for providers.
  const workspaceSelect = (
    <WorkspaceSelect
      workspaces={rootWorkspaceOptions}
      workspaceId={workspaceId}
      onSelect={props.onSelectSettingsWorkspace}
    />
  );
  const openConfiguration = (which: ConfigurationScope) =>
    tellFailure(app.openConfiguration(which, workspaceId || undefined), setError);
  // A function, so that this content is built only in the settings case. Skills and extensions
  // bring their own lists; each other section goes through `SettingsView`. The configuration
  // problems come before the section and the configuration layer after it, whichever section is
  // chosen.
  const settings = () => (
    <>
      <ConfigurationProblems configuration={configuration} onOpen={openConfiguration} />
      {settingsSection === 'models' && state.modelSettingsScopeMode === 'per-repo' && workspaceSelect}
      {settingsSection === 'skills' && (
        <WorkspaceSkills {...resources} {...settingsWorkspace} onTrySkill={props.onTrySkill} />
      )}
      {settingsSection === 'extensions' && <WorkspaceExtensions {...resources} {...settingsWorkspace} />}
      {settingsSection !== 'skills' && settingsSection !== 'extensions' && (
        <SettingsView
          {...handlers}
          workspace={workspace}
          runtime={settingsSection === 'models' ? modelRuntime : runtime}
          configurationRevision={configuration?.revision}
          section={settingsSection}
          searchTarget={searchTarget}
          notificationPermissionStatus={permission.status}
          notificationPermissionPending={permission.pending}
          onRequestNotificationPermission={requestPermission}
          onOpenSystemNotificationSettings={openSystemSettings}
          skillCommandsValue={skillCommands.value}
          skillCommandsDescription={skillCommands.description}
          skillCommandsDisabled={skillCommands.disabled}
          onToggleSkillCommands={setSkillCommands}
          onResetSkillCommands={skillCommands.isSet ? resetSkillCommands : undefined}
          onRefreshRuntime={refreshRuntime}
          onBack={props.onBack}
        />
      )}
      <ConfigurationLayer
        {...read}
        scope={scope}
        hasWorkspace={workspace !== undefined}
        isSaving={isSaving}
        onSelectScope={setChosenScope}
        onOpen={() => openConfiguration(scope)}
        onReload={refreshRuntime}
        onSetTrust={setTrust}
        workspaceSelect={settingsSection === 'providers' && workspaceSelect}
      />
    </>
  );

  // With managed models the user has no providers or models to set up, so both sections are left
  // out of the navigation. The search is told the same through its `managed` prop.
  const offered = settingsSections.filter((id) => !app.managedModels || (id !== 'providers' && id !== 'models'));
  const frame = { title: t(titles[activeView]), onBack: props.onBack };
  switch (activeView) {
    case 'settings':
      return (
        <SecondarySurface
          {...frame}
          // While something is searched for, the results stand in place of the sections.
          navItems={query.trim() ? [] : offered.map((id) => ({ id, label: sectionTitle(id, t) }))}
          activeNavId={settingsSection}
          onSelectNav={(id) => {
            // Otherwise the section opened by hand would still receive the target of an earlier
            // search.
            setSearchTarget(undefined);
            props.onSelectSettingsSection(id);
          }}
          sidebarHeader={
            <SettingsSearch
              query={query}
              managed={app.managedModels}
              onQueryChange={(next) => {
                setQuery(next);
                // Typing "mo" drops the old target, while emptying the field leaves it. Clearing
                // the search after choosing a result therefore does not undo that choice.
                if (next.trim()) setSearchTarget(undefined);
              }}
              onSelect={(entry) => {
                // A copy, so that the same result is shown again when it is chosen again.
                setSearchTarget({ ...entry });
                // The target and its section are set together, so that the section that opens is
                // the one holding the entry.
                props.onSelectSettingsSection(entry.section);
              }}
            />
          }
        >
          {feedback}
          {settings()}
        </SecondarySurface>
      );
    // Uses its own workspace id, so the project chosen here is independent of the one in the
    // settings, even though the same component is shown there.
    case 'skills':
      return (
        <SecondarySurface {...frame}>
          {feedback}
          <WorkspaceSkills
            {...resources}
            workspaceId={props.skillsWorkspaceId}
            onSelectWorkspace={props.onSelectSkillsWorkspace}
            onTrySkill={props.onTrySkill}
          />
        </SecondarySurface>
      );
    case 'extensions':
      return (
        <SecondarySurface {...frame}>
          {feedback}
          <WorkspaceExtensions
            {...resources}
            workspaceId={props.extensionsWorkspaceId}
            onSelectWorkspace={props.onSelectExtensionsWorkspace}
          />
        </SecondarySurface>
      );
    // Has no workspace of its own. Connecting a model leads to the providers section of the
    // settings, with no particular workspace asked for.
    case 'connections':
      return (
        <SecondarySurface {...frame}>
          <ConnectionsView onConnectModel={() => props.onOpenSettings(undefined, 'providers')} />
        </SecondarySurface>
      );
  }
}
