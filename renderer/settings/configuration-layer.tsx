/*
 * Provides the parts of the settings that deal with configuration files: a disclosure for choosing
 * a layer, opening or reloading files and setting trust, banners for problems, and a project
 * select. They hold no React state; configuration, scope and project id come in as props, and each
 * action leaves through a callback. As long as there is no configuration, the path, the trust
 * controls and the banners are left out.
 */
import type { ReactNode } from 'react';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { TrustMeaning } from '../ui/trust-meaning.tsx';
import type { ReadConfiguration } from './use-configuration.ts';

/**
 * Takes what was read but not refresh; a reload is asked for through onReload.
 */
interface ConfigurationLayerProps extends Omit<ReadConfiguration, 'refresh'> {
  scope: ConfigurationScope;
  hasWorkspace: boolean;
  isSaving: boolean;
  onSelectScope: (scope: ConfigurationScope) => void;
  onOpen: () => void;
  onReload: () => void;
  onSetTrust: (trusted: boolean) => void;
  /** Whose project it is about, where the section doesn't say it. */
  workspaceSelect: ReactNode;
}

/** The files behind the settings, for those who edit them by hand. */
export function ConfigurationLayer(props: ConfigurationLayerProps) {
  const { configuration, isOfWorkspace, scope, hasWorkspace, isSaving } = props;
  const { t } = useI18n();
  // The fallback is not seen by the user, since the trust controls need a configuration to appear.
  const trusted = configuration?.projectTrusted ?? false;
  // The cast of the select's value holds because its options are just "user" and "project". The
  // trust button sends the opposite of the state shown, so it is disabled unless isOfWorkspace is
  // set; otherwise it could turn round a value that was not read for this project.
  return (
    <details className="disclosure settings-scope">
      <summary>{t('Configuration files and trust')}</summary>
      {props.workspaceSelect}
      <div>
        <select
          className="field is-quiet"
          aria-label={t('Configuration layer')}
          value={scope}
          onChange={(event) => props.onSelectScope(event.target.value as ConfigurationScope)}
        >
          <option value="user">{t('User configuration')}</option>
          <option value="project" disabled={!hasWorkspace}>
            {t('Project configuration')}
          </option>
        </select>
        <button type="button" className="button is-quiet is-small" onClick={props.onOpen}>
          {t('Open configuration file')}
        </button>
        <button type="button" className="button is-quiet is-small" disabled={isSaving} onClick={props.onReload}>
          {t('Reload configuration')}
        </button>
        {configuration && <code>{scope === 'project' ? configuration.projectPath : configuration.userPath}</code>}
      </div>
      <p className="hint">
        {t(
          'For editing settings by hand. Your own file applies to all projects, a project’s file to that project only.',
        )}
      </p>
      {configuration && hasWorkspace && (
        <div>
          <span className="hint">
            {t(trusted ? 'This project is trusted.' : 'This project is not trusted.')} <TrustMeaning />
          </span>
          <button
            type="button"
            className="button is-small"
            disabled={isSaving || !isOfWorkspace}
            onClick={() => props.onSetTrust(!trusted)}
          >
            {t(trusted ? 'Revoke project trust' : 'Trust project configuration')}
          </button>
        </div>
      )}
      {configuration?.restartRequired && (
        <p className="banner" role="status">
          {t('Restart Corvelane to apply the changed startup settings.')}
        </p>
      )}
    </details>
  );
}

interface ConfigurationProblemsProps extends Pick<ReadConfiguration, 'configuration'> {
  /**
   * Names the scope, unlike onOpen of the layer above, because a problem may concern another file
   * than the one selected there.
   */
  onOpen: (scope: ConfigurationScope) => void;
}

/** What can't be read of the settings, above all of them: what is below may not be what the user has chosen. */
export function ConfigurationProblems({ configuration, onOpen }: ConfigurationProblemsProps) {
  const { t } = useI18n();
  // A problem is matched to its file by the path its text begins with: with a projectPath of
  // "/work/a/conf", the text "/work/a/conf: bad value" gives "project". The project path has to be
  // non-empty first, as any text starts with an empty string. A problem that matches neither path
  // is shown without a button.
  const scopeOf = (problem: string): ConfigurationScope | undefined => {
    if (configuration?.projectPath && problem.startsWith(configuration.projectPath)) return 'project';
    return configuration && problem.startsWith(configuration.userPath) ? 'user' : undefined;
  };
  // Without a configuration this is undefined, which React draws as nothing. The index serves as
  // key because two problems may have the same text.
  return configuration?.diagnostics.map((problem, index) => {
    const scope = scopeOf(problem);
    return (
      <div key={index} className="banner" role="alert">
        <p>{t(problem)}</p>
        {scope && (
          <button type="button" className="button is-small" onClick={() => onOpen(scope)}>
            {t('Open configuration file')}
          </button>
        )}
      </div>
    );
  });
}

interface WorkspaceSelectProps {
  workspaces: readonly WorkspaceRecord[];
  workspaceId: string;
  onSelect: (workspaceId: string) => void;
}

/**
 * Projects are told apart by id, so two with the same name can both be chosen. Without projects
 * the select is disabled and its only option has an empty value.
 */
export function WorkspaceSelect({ workspaces, workspaceId, onSelect }: WorkspaceSelectProps) {
  const { t } = useI18n();
  return (
    <label className="settings-workspace">
      {t('Project')}
      <select
        className="field"
        aria-label={t('Project')}
        value={workspaceId}
        disabled={workspaces.length === 0}
        onChange={(event) => onSelect(event.target.value)}
      >
        {workspaces.length === 0 && <option value="">{t('No projects yet')}</option>}
        {workspaces.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}
