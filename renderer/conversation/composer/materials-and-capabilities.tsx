/*
 * Lists what can be added to a message: files, a reference to a project file, skills and enabled
 * extensions, all narrowed by one search text. Skills and extensions are sorted by their
 * translated names first and filtered afterwards, so typing does not sort them again. Headings
 * appear only above groups that have entries. Most choices run through `choose`, which closes the
 * menu before the action; going on to the project's files does not.
 */
import { useMemo, type ReactNode } from 'react';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { ExtensionIcon, FileIcon, FolderIcon, SkillIcon } from '../../ui/icons.tsx';
import type { ExtensionMention } from './mention-options.ts';
import type { SlashCommandEntry } from './slash-commands.ts';
import { sourceName } from './slash-menu.tsx';

interface MaterialsAndCapabilitiesProps {
  query: string;
  /**
   * Without a workspace the row for mentioning a project file is still shown, but disabled.
   */
  workspaceId: string | undefined;
  skills: readonly SlashCommandEntry[];
  extensions: readonly ExtensionMention[];
  /** Skills wait for the end of the running reply. */
  isRunning: boolean;
  onPickAttachments: () => void;
  onSelectSkill: (skill: SlashCommandEntry) => void;
  onInsertMention: (option: ExtensionMention) => void;
  /** Closes the menu, then acts. */
  choose: (act: () => void) => void;
  /**
   * Called directly and not through `choose`, so this step does not ask for the menu to be closed.
   */
  onShowFiles: () => void;
}

/** Everything that can be added to a message, as far as it is what is looked for. */
export function MaterialsAndCapabilities(props: MaterialsAndCapabilitiesProps) {
  const { isRunning, choose } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  // Blank input becomes an empty string, which every text includes, so then nothing is filtered
  // out by the search.
  const sought = props.query.trim().toLocaleLowerCase();
  const matches = (...texts: readonly string[]) => texts.some((text) => text.toLocaleLowerCase().includes(sought));
  // `toSorted` returns a new array and leaves the one in the props as it was. `t` is a dependency
  // because another language gives another order.
  const skills = useMemo(
    () => props.skills.toSorted((left, right) => t(left.title).localeCompare(t(right.title))),
    [props.skills, t],
  );
  const extensions = useMemo(
    () => props.extensions.toSorted((left, right) => t(left.displayName).localeCompare(t(right.displayName))),
    [props.extensions, t],
  );

  // The label is searched in English and in translation, so the English words work in any
  // language; the detail is searched as translated.
  const offersFiles = matches('Add files', t('Add files'), t('Images, documents, and more'));
  const offersReference = matches('Mention a project file', t('Mention a project file'), t('Choose from this project'));
  // The command is searched as well, so a skill can be found by what would be typed after a slash.
  const foundSkills = skills.filter(({ title, description, command }) =>
    matches(title, t(title), description, t(description), command),
  );
  // Disabled extensions are left out here whatever the search text is.
  const foundExtensions = extensions.filter(
    ({ enabled, displayName, description }) =>
      enabled && matches(displayName, t(displayName), description, t(description)),
  );
  // The two empty messages exclude each other: this one needs an empty search, the one for
  // `foundNothing` needs a search text.
  const hasNone = !sought && props.skills.length === 0 && props.extensions.length === 0;
  const foundNothing = !offersFiles && !offersReference && foundSkills.length === 0 && foundExtensions.length === 0;

  return (
    <>
      {(offersFiles || offersReference) && <p className="menu-heading">{t('Add materials')}</p>}
      {offersFiles && (
        <AddMenuEntry
          icon={<FileIcon />}
          text={t('Add files')}
          detail={t('Images, documents, and more')}
          onChoose={() => choose(props.onPickAttachments)}
        />
      )}
      {offersReference && (
        <AddMenuEntry
          icon={<FolderIcon />}
          text={t('Mention a project file')}
          detail={t('Choose from this project')}
          disabled={!props.workspaceId}
          onChoose={props.onShowFiles}
        />
      )}
      {foundSkills.length > 0 && <p className="menu-heading">{t('Skills')}</p>}
      {foundSkills.map((skill) => {
        const { sourceLabel } = skill;
        // Only project skills name their origin before the description, which tells them from a
        // skill of the same title.
        const origin = sourceLabel === 'Project skill' ? `${sourceName(sourceLabel, l)} · ` : '';
        // During a reply the notice takes the place of origin and description, and the row is
        // disabled. The search still goes by the description, so a skill can be found by words
        // that its row does not show.
        const detail = isRunning ? t('Available after the current reply') : origin + t(skill.description);
        return (
          <AddMenuEntry
            key={skill.id}
            icon={<SkillIcon />}
            text={t(skill.title)}
            detail={detail}
            title={detail}
            disabled={isRunning}
            onChoose={() => choose(() => props.onSelectSkill(skill))}
          />
        );
      })}
      {foundExtensions.length > 0 && <p className="menu-heading">{t('Extensions')}</p>}
      {foundExtensions.map((extension) => (
        <AddMenuEntry
          key={extension.id}
          icon={<ExtensionIcon />}
          text={t(extension.displayName)}
          detail={t(extension.description)}
          title={t(extension.description)}
          onChoose={() => choose(() => props.onInsertMention(extension))}
        />
      ))}
      {hasNone && <p className="menu-empty">{t('No enabled skills or extensions')}</p>}
      {sought && foundNothing && <p className="menu-empty">{t('No matching capabilities')}</p>}
    </>
  );
}

interface AddMenuEntryProps {
  icon: ReactNode;
  text: string;
  detail: string;
  title?: string;
  disabled?: boolean;
  onChoose: () => void;
}

function AddMenuEntry({ icon, text, detail, title, disabled, onChoose }: AddMenuEntryProps) {
  return (
    <button type="button" className="menu-row" data-entry title={title} disabled={disabled} onClick={onChoose}>
      {icon}
      <span className="menu-text">
        <span className="one-line">{text}</span>
        <small className="one-line">{detail}</small>
      </span>
    </button>
  );
}
