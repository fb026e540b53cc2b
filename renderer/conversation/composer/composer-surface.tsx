/*
 * Lays out a composer: chips, queue, errors, the menus that typing calls up, the text area and the
 * host's footer. The draft is one string, split on each render into the text to edit and the
 * contexts to show as chips, and put together again before it goes back to the host. The keys
 * arrive in the text area and are handled by the host, while the menus only show the selection.
 * The add menu's open state is mirrored here, because the typed menus give way to it.
 */
import { CloseIcon } from '../../ui/icons.tsx';
import { useRef, useState, type ClipboardEvent, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import type { ComposerAttachment } from '../../../common/composer.ts';
import { ManagedAccountSettings } from '../../settings/managed-account-settings.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useChange } from '../../ui/use-change.ts';
import {
  caseContextBlock,
  describeContext,
  replaceCaseContextText,
  splitCaseContext,
} from '../../../common/case-context.ts';
import { ComposerAddMenu } from './add-menu.tsx';
import { ComposerMenu, composerMenuId, menuOptionId } from './composer-menu.tsx';
import { ComposerTextArea } from './composer-text-area.tsx';
import { ExtensionDock, type ExtensionDockModel } from './extension-dock.tsx';
import { MentionMenuSections } from './mention-menu.tsx';
import { AttachmentPicture, QueuedComposerMessages, type QueuedComposerMessagesProps } from './queued-messages.tsx';
import type { SlashCommandEntry } from './slash-commands.ts';
import { SlashCommandIcon, SlashCommandMenu, slashOptionKey, SlashOptionMenu } from './slash-menu.tsx';
import type { WaitingFile } from './use-attaching.ts';
import { useDropZone } from './use-drop-zone.ts';
import type { MentionMenu } from './use-mention-menu.ts';
import type { SlashMenu } from './use-slash-menu.ts';

interface ComposerSurfaceProps {
  /** With the case contexts that travel behind the text. */
  composerDraft: string;
  /**
   * Takes the whole draft. Passing the bare text would drop the case contexts behind it.
   */
  setComposerDraft: (draft: string) => void;
  composerRef: RefObject<HTMLTextAreaElement | null>;
  attachments: readonly ComposerAttachment[];
  onRemoveAttachment: (id: string) => void;
  /** Given, but not attached yet: their chips follow those that are. */
  waitingFiles: readonly WaitingFile[];
  onCancelWaitingFile: (id: string) => void;
  /** Only a thread that exists has one. */
  queue?: QueuedComposerMessagesProps;
  /**
   * Both menus are driven from outside: they say whether to show, what to list and which entry is
   * selected, and the surface renders that.
   */
  slashMenu: SlashMenu;
  mentionMenu: MentionMenu;
  onComposerKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => void;
  onComposerPaste: (event: ClipboardEvent) => void;
  /**
   * The DOM's own event and not React's, since the handler goes to useDropZone together with the
   * box.
   */
  onComposerDrop: (event: DragEvent) => void;
  onPickAttachments: () => void;
  addMenu: {
    /** Another one means another composer, whose menu starts anew. */
    scopeKey: string;
    workspaceId: string | undefined;
    /**
     * Left out, it counts as not running.
     */
    isRunning?: boolean;
    onManage: () => void;
  };
  /**
   * A function, because the surface builds the add button but the host decides where in its footer
   * it stands.
   */
  footer: (addButton: ReactNode) => ReactNode;
  /**
   * Shown translated, and also handed untranslated to the account settings below it.
   */
  lastError: string | undefined;
  topNotice: ReactNode;
  extensionDock?: { model: ExtensionDockModel; expanded: boolean; onToggle: () => void } | undefined;
  textareaLabel: string;
  textareaPlaceholder: string;
}

/** What both composers share, the one of a thread and the one for a new thread. The hosts hold everything that lasts. */
export function ComposerSurface(props: ComposerSurfaceProps) {
  const { composerDraft, setComposerDraft, composerRef, slashMenu, mentionMenu, addMenu, lastError } = props;
  const { t } = useI18n();
  // The outermost element, so that files can be dropped or pasted on the chips and the queue as
  // well as on the text.
  const box = useRef<HTMLDivElement>(null);
  const isFileOver = useDropZone(box, props.onComposerDrop);
  // A copy of the state inside ComposerAddMenu, kept up to date by onOpenChange.
  const [isAddMenuOpen, setAddMenuOpen] = useState(false);
  // A new scope key remounts the add menu closed, and it doesn't report that. Without this reset
  // the copy would stay true if the menu was open at the change, and the typed menus would remain
  // hidden in the next composer.
  useChange(addMenu.scopeKey, () => setAddMenuOpen(false));
  // An edit replaces the text and leaves the contexts. Removing a chip writes the text followed by
  // the remaining blocks in their order: of three contexts, removing index 1 leaves the first and
  // the third.
  const { text, contexts } = splitCaseContext(composerDraft);
  // A command already waiting for its option goes before one that is merely selected in the list.
  // The option menu takes its title from the result, and isn't drawn without one.
  const optionCommand = slashMenu.activeSlashOptionCommand ?? slashMenu.selectedSlashCommand;
  // While the add menu is open the typed menus aren't rendered, so the text area must not name an
  // entry: the ids would point to nothing.
  const chosen = isAddMenuOpen ? undefined : chosenOption(mentionMenu, slashMenu);
  /** What leaves the composer would take the focus with it. */
  const remove = (act: () => void) => {
    // Shared by the chips for the command, the attachments, the waiting files and the contexts, so
    // that writing can go on at once after each removal.
    act();
    composerRef.current?.focus();
  };

  // The three typed menus share one element id, which lets aria-controls stay the same whichever
  // is open. That relies on the hooks showing no more than one at a time. Context chips use their
  // position as key because a context brings no id here; this works as the chips hold no state.
  // The add menu is keyed by its scope, which discards its view and query when the composer
  // changes.
  return (
    <div ref={box} className="composer-box" onPaste={props.onComposerPaste}>
      {isFileOver && <p className="composer-drop">{t('Drop images or files to attach')}</p>}
      {slashMenu.activeSlashFlow && (
        <div className="composer-chips is-intent">
          <SlashIntent command={slashMenu.activeSlashFlow.command} onClear={() => remove(slashMenu.resetSlashUi)} />
        </div>
      )}
      {props.queue && <QueuedComposerMessages {...props.queue} />}
      {props.attachments.length + props.waitingFiles.length > 0 && (
        <div className="composer-chips">
          {props.attachments.map((attachment) => (
            <Chip
              key={attachment.id}
              removeLabel={t('Remove {item}', { item: attachment.name })}
              onRemove={() => remove(() => props.onRemoveAttachment(attachment.id))}
            >
              <AttachmentPicture attachment={attachment} />
              <span className="one-line">{attachment.name}</span>
            </Chip>
          ))}
          {props.waitingFiles.map(({ id, name }) => (
            <Chip
              key={id}
              isWaiting
              removeLabel={t('Remove {item}', { item: name })}
              onRemove={() => remove(() => props.onCancelWaitingFile(id))}
            >
              <span className="attachment-thumbnail" />
              <span className="one-line">{name}</span>
            </Chip>
          ))}
        </div>
      )}
      {props.extensionDock && <ExtensionDock dock={props.extensionDock.model} {...props.extensionDock} />}
      {lastError && (
        <div className="banner tone-error composer-error" role="alert">
          <p>{t(lastError)}</p>
          <ManagedAccountSettings compact told={lastError} />
        </div>
      )}
      <div className="composer-editor">
        {props.topNotice}
        {contexts.length > 0 && (
          <div className="composer-chips">
            {contexts.map((context, index) => (
              <Chip
                key={index}
                removeLabel={t('Remove file context')}
                onRemove={() =>
                  remove(() => setComposerDraft(text + contexts.toSpliced(index, 1).map(caseContextBlock).join('')))
                }
              >
                <span className="one-line">{describeContext(context)}</span>
              </Chip>
            ))}
          </div>
        )}
        {!isAddMenuOpen && mentionMenu.showMentionMenu && (
          <ComposerMenu label={t('Mentions')} selected={mentionMenu.selectedIndex} isShort>
            <MentionMenuSections
              options={mentionMenu.mentionOptions}
              selectedIndex={mentionMenu.selectedIndex}
              onSelect={mentionMenu.insertMention}
              onEnableExtension={mentionMenu.enableMentionExtension}
            />
          </ComposerMenu>
        )}
        {!isAddMenuOpen && slashMenu.showSlashMenu && (
          <ComposerMenu label={t('Commands')} selected={slashMenu.selectedSlashCommand}>
            <SlashCommandMenu
              sections={slashMenu.slashSections}
              selected={slashMenu.selectedSlashCommand}
              onSelect={(entry) => slashMenu.applySlashCommandSelection(entry, 'click')}
            />
          </ComposerMenu>
        )}
        {!isAddMenuOpen && slashMenu.showSlashOptionMenu && optionCommand && (
          <ComposerMenu label={t(optionCommand.title)} selected={slashMenu.selectedSlashOption}>
            <SlashOptionMenu
              command={optionCommand}
              options={slashMenu.slashOptions}
              selected={slashMenu.selectedSlashOption}
              emptyState={slashMenu.slashOptionEmptyState}
              onSelect={slashMenu.applySlashOptionSelection}
            />
          </ComposerMenu>
        )}
        <ComposerTextArea
          ref={composerRef}
          rows={1}
          aria-label={props.textareaLabel}
          aria-autocomplete="list"
          aria-haspopup="listbox"
          aria-controls={chosen === undefined ? undefined : composerMenuId}
          aria-activedescendant={chosen === undefined ? undefined : menuOptionId(chosen)}
          placeholder={props.textareaPlaceholder}
          value={text}
          onEdit={(next) => setComposerDraft(replaceCaseContextText(composerDraft, next))}
          onKeyDown={props.onComposerKeyDown}
        />
        {props.footer(
          <ComposerAddMenu
            key={addMenu.scopeKey}
            workspaceId={addMenu.workspaceId}
            skills={slashMenu.availableSkills}
            extensions={mentionMenu.availableExtensions}
            isRunning={addMenu.isRunning ?? false}
            onSelectSkill={slashMenu.insertSkillFromMenu}
            onInsertMention={mentionMenu.insertMentionFromMenu}
            onManage={addMenu.onManage}
            onPickAttachments={props.onPickAttachments}
            composerRef={composerRef}
            onOpenChange={setAddMenuOpen}
          />,
        )}
      </div>
    </div>
  );
}

/** The entry that Enter would take now, by its key. */
function chosenOption(mentionMenu: MentionMenu, slashMenu: SlashMenu): string | undefined {
  // Follows the order in which the menus are rendered. The result has to be the key that the row
  // itself passes to optionProps, as both become an element id through menuOptionId: "a b" gives
  // "composer-option-a%20b" on either side. With an empty list the index finds nothing, and no
  // entry is named.
  if (mentionMenu.showMentionMenu) return mentionMenu.mentionOptions[mentionMenu.selectedIndex]?.id;
  if (slashMenu.showSlashMenu) return slashMenu.selectedSlashCommand?.id;
  // An option is known by a key made from it, not by an id of its own. With no menu showing the
  // result is undefined, which also removes aria-controls.
  return slashMenu.showSlashOptionMenu ? slashOptionKey(slashMenu.selectedSlashOption) : undefined;
}

/** The command that waits for its option. */
function SlashIntent({ command, onClear }: { command: SlashCommandEntry; onClear: () => void }) {
  const { t } = useI18n();
  // The cross clears the command through the surface's remove, so the focus goes back to the text.
  return (
    <Chip removeLabel={t('Clear {command}', { command: command.title })} onRemove={onClear}>
      <SlashCommandIcon command={command} />
      <strong>{t(command.title)}</strong>
      <span className="one-line">{t(command.description)}</span>
    </Chip>
  );
}

interface ChipProps {
  /**
   * Set only for files not attached yet. Otherwise it is undefined, and React leaves the aria-busy
   * attribute out.
   */
  isWaiting?: boolean;
  /**
   * The button holds nothing but an icon, so this label is its whole name for a screen reader. It
   * should therefore name the item too where several chips stand together.
   */
  removeLabel: string;
  onRemove: () => void;
  children: ReactNode;
}

/**
 * Only reports the click. The chip goes away when the owner of the list drops the item and renders
 * again.
 */
function Chip({ isWaiting, removeLabel, onRemove, children }: ChipProps) {
  return (
    <span className="chip" aria-busy={isWaiting}>
      {children}
      <button type="button" aria-label={removeLabel} onClick={onRemove}>
        <CloseIcon />
      </button>
    </span>
  );
}
