/*
 * Draws the skills page: a browsable list built from the runtime's skills, with a detail pane for
 * the one that is picked. Without a workspace it shows only the project chooser and a notice.
 * Cards and details share the helpers for title and source, so both name a skill alike. Nothing is
 * stored here: refreshing, opening, switching and trying all go out through callbacks, and changes
 * come back in a new runtime snapshot.
 */
import type { ReactNode } from 'react';
import type { RuntimeSkill, RuntimeSnapshot } from '../../common/runtime.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useI18n, useLabels, type Labels, type Translate } from '../ui/i18n.tsx';
import { titleCase } from '../ui/title-case.ts';
import { DetailItem, NoWorkspace, ResourceBrowser, ResourceHeading } from './resource-browser.tsx';

interface SkillsViewProps {
  workspace: WorkspaceRecord | undefined;
  /** Where another one is chosen. */
  project: ReactNode;
  runtime: RuntimeSnapshot | undefined;
  onRefresh: () => void;
  onOpenSkillFolder: (filePath: string) => void;
  /**
   * Takes the state that is wanted, not the present one: the detail pane passes `!enabled`.
   */
  onToggleSkill: (filePath: string, enabled: boolean) => void;
  /** A skill without a file is one that is still to be written. */
  onTrySkill: (skill: RuntimeSkill) => void;
}

/**
 * Only a missing display name falls back to the name in title case. Callers translate the result
 * themselves.
 */
const titleOf = (skill: RuntimeSkill) => skill.displayName ?? titleCase(skill.name);

/** Whose skill it is. */
function sourceName({ sourceKind }: RuntimeSkill, l: Labels['l']): string {
  if (sourceKind === 'builtin') return l('内置', 'Built in');
  // Whatever is neither built in nor from the project counts as the user's own.
  return sourceKind === 'project' ? l('案件', 'Project') : l('用户', 'Your own');
}

export function SkillsView(props: SkillsViewProps) {
  const { workspace, runtime, onTrySkill } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  // Comes before the runtime is looked at, so no skills are listed without a workspace even if a
  // snapshot is there. It also guarantees the workspace that `newSkill` needs below.
  if (!workspace) {
    const text = t('From the chosen project and your own skills folder.');
    return (
      <>
        {props.project}
        <NoWorkspace caption={t('Skills')} text={text} />
      </>
    );
  }

  return (
    <ResourceBrowser
      title={t('Skills')}
      introduction={t('Ways of working that Corvelane knows: how to review a contract, how to list evidence.')}
      searchLabel={t('Search skills')}
      project={props.project}
      onRefresh={props.onRefresh}
      action={
        <button type="button" className="button" onClick={() => onTrySkill(newSkill(workspace))}>
          {t('New skill')}
        </button>
      }
      resources={runtime?.skills ?? []}
      idOf={({ filePath }) => filePath}
      textsOf={(skill) => {
        // Display name and description go in both as written and translated, so that either
        // wording can be matched. The empty default keeps `t` from getting undefined when a skill
        // has no display name.
        const { name, displayName = '', description, source, slashCommand } = skill;
        return [name, displayName, t(displayName), description, t(description), source, slashCommand];
      }}
      cardOf={(skill) => ({
        title: t(titleOf(skill)),
        enabled: skill.enabled,
        description: t(skill.description),
        facts: [sourceName(skill, l), skill.slashCommand, skill.disableModelInvocation && t('slash only')],
      })}
      emptyList={<SkillsEmptyState message={t('Refresh the list, or have a new skill written for this project.')} />}
      emptyDetail={<SkillsEmptyState message={t('Refresh to find them.')} />}
    >
      {(skill) => <SkillDetail skill={skill} {...props} />}
    </ResourceBrowser>
  );
}

function SkillsEmptyState({ message }: { message: string }) {
  const { t } = useI18n();
  return (
    <div className="empty">
      <h3>{t('No skills found')}</h3>
      <p>{message}</p>
    </div>
  );
}

/**
 * Picked from the page's props so that the callback signatures can't drift apart. SkillsView
 * spreads all its props into the detail, and those not picked here go unused.
 */
interface SkillDetailProps extends Pick<SkillsViewProps, 'onOpenSkillFolder' | 'onToggleSkill' | 'onTrySkill'> {
  skill: RuntimeSkill;
}

/**
 * Shows one skill and decides which actions are open. Opening the folder is always possible,
 * switching needs the absence of an issue, and trying also needs the skill to be enabled with its
 * dependencies in place. An enabled skill without an issue whose `dependencyStatus` is `missing`
 * can therefore be disabled, but not tried.
 */
function SkillDetail({ skill, onOpenSkillFolder, onToggleSkill, onTrySkill }: SkillDetailProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { filePath, enabled, version, jurisdiction, dependencies = [] } = skill;
  // Only `missing` counts as incomplete; with any other status, or none, the listed dependencies
  // are shown as complete.
  const isIncomplete = skill.dependencyStatus === 'missing';
  // One value with three uses: the hint above the footer, the tooltip of the switch, and the lock
  // on both the switch and Try, which test it against undefined.
  const issue = issueOf(skill, t);
  return (
    <>
      <ResourceHeading title={t(titleOf(skill))} source={skill.slashCommand} enabled={enabled} />
      <p>{t(skill.description)}</p>
      <dl>
        <DetailItem
          label={t('Source')}
          value={skill.sourceKind === 'builtin' ? l('内置法律技能', 'Comes with Corvelane') : sourceName(skill, l)}
        />
        {version && (
          <DetailItem
            label={l('版本与法域', 'Version and law')}
            value={[version, jurisdiction && t(jurisdiction)].filter(Boolean).join(' · ')}
          />
        )}
        {dependencies.length > 0 && (
          <DetailItem
            label={l('依赖', 'Needs')}
            value={`${isIncomplete ? l('资源缺失', 'missing') : l('资源就绪', 'complete')} · ${dependencies.join(l('、', ', '))}`}
          />
        )}
        <DetailItem label={t('Path')} value={filePath} isPath />
      </dl>
      {dependencies.length > 0 && (
        <p className="hint">
          {l(
            '法律原文检索取决于已配置连接；未取得原文的依据保持未核验。运行结束后应用技能变更。',
            'Statutes can be looked up only where a connection allows it; until then they count as unverified. Changes to skills take effect after the current answer.',
          )}
        </p>
      )}
      {issue && (
        <p className="hint" role="status">
          {issue}
        </p>
      )}
      <footer>
        <button type="button" className="button" onClick={() => onOpenSkillFolder(filePath)}>
          {t('Open folder')}
        </button>
        <button
          type="button"
          className="button"
          disabled={issue !== undefined}
          title={issue}
          onClick={() => onToggleSkill(filePath, !enabled)}
        >
          {t(enabled ? 'Disable' : 'Enable')}
        </button>
        <button
          type="button"
          className="button is-primary"
          disabled={issue !== undefined || !enabled || isIncomplete}
          onClick={() => onTrySkill(skill)}
        >
          {t('Try')}
        </button>
      </footer>
    </>
  );
}

/** Why the skill can't be switched. */
function issueOf({ disabledReason, shadowedBy }: RuntimeSkill, t: Translate): string | undefined {
  // The given reason goes first, so a skill that is also shadowed shows just this one.
  if (disabledReason) return t(disabledReason);
  return shadowedBy && t('A skill with the same name takes precedence: {path}', { path: shadowedBy });
}

/**
 * Builds a record in memory for a skill that is still to be written; no file is created here. It
 * has the full shape of a RuntimeSkill because it goes to `onTrySkill`, the same callback that
 * existing skills use, and `baseDir` ties it to the chosen workspace.
 */
function newSkill({ path }: WorkspaceRecord): RuntimeSkill {
  return {
    name: 'new-skill',
    description: 'Create a new skill for this workspace',
    filePath: '',
    baseDir: path,
    source: 'project',
    sourceKind: 'project',
    enabled: true,
    disableModelInvocation: false,
    slashCommand: '/skill:new-skill',
  };
}
