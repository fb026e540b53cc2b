import { useI18n } from '../../ui/i18n.tsx';
import { ExtensionIcon, FileIcon } from '../../ui/icons.tsx';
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
  const activeId = options[selectedIndex]?.id;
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
  if (options.length === 0) return null;
  return (
    <section aria-label={t(title)}>
      <p className="menu-heading">{t(title)}</p>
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
  const className = isActive ? 'menu-row is-active' : 'menu-row';
  if (option.kind === 'extension' && !option.enabled)
    return <DisabledExtension className={className} option={option} onEnable={() => onEnableExtension(option)} />;
  return (
    <button type="button" className={className} onClick={() => onSelect(option)}>
      {option.kind === 'file' ? <FileMentionText option={option} /> : <ExtensionMentionText option={option} />}
    </button>
  );
}

function FileMentionText({ option: { filePath } }: { option: FileMention }) {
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
  className: string;
  option: ExtensionMention;
  onEnable: () => void;
}

/** Mentioning it switches it on, wherever the row is pressed; the button says so. */
function DisabledExtension({ className, option, onEnable }: DisabledExtensionProps) {
  const { t } = useI18n();
  const { displayName, description, enabling } = option;
  return (
    <div className={`${className} is-off`}>
      <ExtensionIcon />
      <button type="button" className="menu-text" disabled={enabling} onClick={onEnable}>
        <span>
          {t(displayName)}
          <span className="badge">{t(enabling ? 'Enabling' : 'Disabled')}</span>
        </span>
        <small className="one-line">{t(description)}</small>
      </button>
      <button
        type="button"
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
