/*
 * Draws the mention options in two groups, extensions and files, while the keyboard selection
 * counts through one undivided list. The selected index is turned into an option id before the
 * split, and each row compares its own id with it. Files and enabled extensions are rows that
 * select on a press; a disabled extension gets a row that calls `onEnableExtension` instead. The
 * two callbacks travel unchanged from the outer component down to the rows.
 */
import { useI18n } from '../../ui/i18n.tsx';
import { ExtensionIcon, FileIcon } from '../../ui/icons.tsx';
import { optionProps } from './composer-menu.tsx';
import type { ExtensionMention, FileMention, MentionOption } from './mention-options.ts';

interface MentionActions {
  onSelect: (option: MentionOption) => void;
  onEnableExtension: (option: ExtensionMention) => void;
}

interface MentionMenuSectionsProps extends MentionActions {
  options: readonly MentionOption[];
  /** In the whole list: the keys run through the extensions and on through the files. */
  selectedIndex: number;
}

export function MentionMenuSections({ options, selectedIndex, ...actions }: MentionMenuSectionsProps) {
  // With two extensions and three files, index 2 is the first file. An index outside the list, as
  // in an empty one, gives `undefined`, and no row is active.
  const activeId = options[selectedIndex]?.id;
  // Filtering keeps the order within each kind. Extensions have to come before files in `options`
  // as well, or the keys would jump between the groups on screen.
  const extensions = options.filter(({ kind }) => kind === 'extension');
  const files = options.filter(({ kind }) => kind === 'file');
  return (
    <>
      <MentionMenuSection title="Extensions" options={extensions} activeId={activeId} {...actions} />
      <MentionMenuSection title="Files" options={files} activeId={activeId} {...actions} />
    </>
  );
}

interface MentionMenuSectionProps extends MentionActions {
  title: string;
  options: readonly MentionOption[];
  activeId: string | undefined;
}

function MentionMenuSection({ title, options, activeId, ...actions }: MentionMenuSectionProps) {
  const { t } = useI18n();
  // An empty group leaves no heading behind. The hook stands above this return because hooks must
  // run in every render.
  if (options.length === 0) return null;
  // The group already carries the title as its label, so the visible heading is hidden from screen
  // readers to avoid hearing it twice.
  return (
    <section role="group" aria-label={t(title)}>
      <p className="menu-heading" aria-hidden="true">
        {t(title)}
      </p>
      {options.map((option) => (
        <MentionMenuItem key={option.id} option={option} isActive={option.id === activeId} {...actions} />
      ))}
    </section>
  );
}

interface MentionMenuItemProps extends MentionActions {
  option: MentionOption;
  isActive: boolean;
}

function MentionMenuItem({ option, isActive, onSelect, onEnableExtension }: MentionMenuItemProps) {
  // Checked before the plain button is built, since this row holds two buttons of its own and
  // buttons may not be nested.
  if (option.kind === 'extension' && !option.enabled)
    return <DisabledExtension isActive={isActive} option={option} onEnable={() => onEnableExtension(option)} />;
  return (
    <button type="button" {...optionProps(option.id, isActive)} onClick={() => onSelect(option)}>
      {option.kind === 'file' ? <FileMentionText option={option} /> : <ExtensionMentionText option={option} />}
    </button>
  );
}

function FileMentionText({ option: { filePath } }: { option: FileMention }) {
  // For "Letters/Re.docx" this is 8, which splits off "Letters/". Without a slash `lastIndexOf`
  // gives -1, so the start is 0 and no folder is drawn.
  const nameStart = filePath.lastIndexOf('/') + 1;
  return (
    <>
      <FileIcon />
      <span className="one-line" title={filePath}>
        {nameStart > 0 && <span className="path">{filePath.slice(0, nameStart)}</span>}
        {filePath.slice(nameStart)}
      </span>
    </>
  );
}

function ExtensionMentionText({ option }: { option: ExtensionMention }) {
  const { t } = useI18n();
  return (
    <>
      <ExtensionIcon />
      <span className="menu-text">
        <span>{t(option.displayName)}</span>
        <small className="one-line">{t(option.description)}</small>
      </span>
    </>
  );
}

interface DisabledExtensionProps {
  isActive: boolean;
  option: ExtensionMention;
  onEnable: () => void;
}

/** Mentioning it switches it on, wherever the row is pressed; the button says so. */
function DisabledExtension({ isActive, option, onEnable }: DisabledExtensionProps) {
  const { t } = useI18n();
  // While `enabling` is set both buttons are disabled, so a second press cannot ask again.
  const { displayName, description, enabling } = option;
  // The class name is taken out so that `is-off` can be added to it; passed on in the spread, it
  // would simply be replaced.
  const { className, ...heard } = optionProps(option.id, isActive);
  return (
    <div {...heard} className={`${className} is-off`}>
      <ExtensionIcon />
      <button type="button" tabIndex={-1} className="menu-text" disabled={enabling} onClick={onEnable}>
        <span>
          {t(displayName)}
          <span className="badge">{t(enabling ? 'Enabling' : 'Disabled')}</span>
        </span>
        <small className="one-line">{t(description)}</small>
      </button>
      <button
        type="button"
        tabIndex={-1}
        className="button is-small"
        aria-label={t('Enable {item}', { item: t(displayName) })}
        disabled={enabling}
        onClick={onEnable}
      >
        {t(enabling ? 'Enabling' : 'Enable')}
      </button>
    </div>
  );
}
