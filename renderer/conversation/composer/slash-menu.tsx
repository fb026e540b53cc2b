/*
 * Draws the two stages of the slash menu: the grouped commands, then the options of a command that
 * needs a choice. Neither keeps state; the caller passes in the selected item and hears of a click
 * through `onSelect`. Titles, labels and descriptions arrive untranslated and are translated while
 * drawing.
 */
import { useI18n, useLabels, type Labels } from '../../ui/i18n.tsx';
import { ModelIcon, ReasoningIcon, SettingsIcon, SkillIcon, SparkIcon, StatusIcon } from '../../ui/icons.tsx';
import { menuOptionId, optionProps } from './composer-menu.tsx';
import type { SlashCommandEntry, SlashEmptyState, SlashOption, SlashSection } from './slash-commands.ts';

/**
 * The source is tested first, because a skill has the kind `runtime` and would otherwise end at
 * the general icon.
 */
export function SlashCommandIcon({ command }: { command: SlashCommandEntry }) {
  if (command.runtimeCommand?.source === 'skill') return <SkillIcon />;
  if (command.kind === 'model') return <ModelIcon />;
  if (command.kind === 'thinking') return <ReasoningIcon />;
  return command.kind === 'status' ? <StatusIcon /> : <SparkIcon />;
}

interface SlashCommandMenuProps {
  sections: readonly SlashSection[];
  /**
   * Undefined marks no row.
   */
  selected: SlashCommandEntry | undefined;
  onSelect: (entry: SlashCommandEntry) => void;
}

export function SlashCommandMenu({ sections, selected, onSelect }: SlashCommandMenuProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  // The group bears the title as its label, so the visible heading is hidden from screen readers,
  // which would otherwise read it twice. Rows are compared by id, because runtime entries are new
  // objects whenever the sections are built.
  return sections.map(({ id, title, items }) => (
    <section key={id} role="group" aria-label={t(title)}>
      <p className="menu-heading" aria-hidden="true">
        {id === 'runtime' ? <SparkIcon /> : <SettingsIcon />}
        {t(title)}
      </p>
      {items.map((entry) => (
        <button
          key={entry.id}
          type="button"
          {...optionProps(entry.id, entry.id === selected?.id)}
          onClick={() => onSelect(entry)}
        >
          <SlashCommandIcon command={entry} />
          <span className="menu-text">
            <span>
              {t(entry.title)}
              {entry.sourceLabel && (
                <span className={entry.sourceLabel === 'Skill' ? 'hint' : 'badge'}>
                  {sourceName(entry.sourceLabel, l)}
                </span>
              )}
              {entry.compatibility?.status === 'terminal-only' && (
                <span className="badge tone-pending">{t('Only in a terminal')}</span>
              )}
            </span>
            <small className="one-line">{t(entry.description)}</small>
          </span>
          <span className="menu-end">{entry.command}</span>
        </button>
      ))}
    </section>
  ));
}

/**
 * Translates the labels that `formatRuntimeSourceLabel` makes. The strings compared here must stay
 * equal to the ones made there, or the label is shown untranslated. An extension's own name passes
 * through as it is.
 */
export function sourceName(source: string, l: Labels['l']): string {
  if (source === 'Project skill') return l('案件文件夹中的技能', 'Skill from this folder');
  if (source === 'Skill') return l('技能', 'Skill');
  return source === 'Prompt' ? l('提示词', 'Prompt') : source;
}

interface SlashOptionMenuProps {
  command: SlashCommandEntry;
  options: readonly SlashOption[];
  selected: SlashOption | undefined;
  /**
   * Drawn only while `options` is empty; without it an empty list shows just the heading.
   */
  emptyState: SlashEmptyState | undefined;
  onSelect: (option: SlashOption) => void;
}

/** None stands for the sentence that says why nothing can be chosen. */
export const slashOptionKey = (option: SlashOption | undefined): string =>
  option ? `${option.providerId} ${option.value}` : '';

/** What can be chosen for a command that needs a choice. */
export function SlashOptionMenu({ command, options, selected, emptyState, onSelect }: SlashOptionMenuProps) {
  const { t } = useI18n();
  // Options are compared by reference, unlike commands: `selected` must be an element of this very
  // `options` array, as an equal copy marks no row. The key joins provider and value, so two
  // providers may offer the same value.
  return (
    <>
      <p className="menu-heading" aria-hidden="true">
        <SlashCommandIcon command={command} />
        {t(command.title)}
      </p>
      {options.map((option) => (
        <button
          key={slashOptionKey(option)}
          type="button"
          {...optionProps(slashOptionKey(option), option === selected)}
          onClick={() => onSelect(option)}
        >
          <span className="menu-text">
            <span>{t(option.label)}</span>
            <small className="one-line">{t(option.description)}</small>
          </span>
        </button>
      ))}
      {options.length === 0 && emptyState && (
        <p className="menu-empty" role="option" aria-selected="false" aria-disabled="true" id={menuOptionId('')}>
          <strong>{t(emptyState.title)}</strong>
          {t(emptyState.description)}
        </p>
      )}
    </>
  );
}
