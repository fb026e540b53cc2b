/*
 * Draws one thread of a list, with its sign, title, preview, time and buttons, and the rename form
 * beneath it when asked for. The row holds no state: selection, dragging, the open menu and the
 * rename draft come in as props, and each action hands the thread back to a shared callback. The
 * thread groups reuse an entry that says the same as before, which lets the memo skip rows that
 * didn't change. Clicks need care, because the buttons lie inside a row that is clickable itself.
 */
import { memo, type CSSProperties, type HTMLAttributes, type Ref } from 'react';
import { Dropdown } from '../ui/dropdown-menu.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { ArchiveIcon, MoreIcon, PinIcon, RestoreIcon, WorktreeIcon } from '../ui/icons.tsx';
import { RelativeTime } from '../ui/relative-time.tsx';
import { plainPreview } from '../../common/markdown/plain-preview.ts';
import { threadTitle } from '../ui/thread-title.ts';
import { RenameForm } from './rename-form.tsx';
import type { ThreadEntry } from './thread-groups.ts';
import type { ThreadMenu } from './use-thread-menu.ts';

const IS_MAC = navigator.userAgent.includes('Mac');
/**
 * Only text for the menu; the key itself isn't handled here, so a change of the shortcut has to be
 * made in both places.
 */
const RENAME_THREAD_SHORTCUT_HINT = IS_MAC ? '⇧⌘R' : 'Ctrl+Shift+R';

export interface ThreadSessionRowProps {
  thread: ThreadEntry;
  active: boolean;
  /** The row stands in an archived section. */
  archived?: boolean;
  /**
   * For lists that mix projects: shows where the thread lives and adds it to the spoken labels of
   * the buttons.
   */
  showContext?: boolean;
  /** The copy that follows the pointer during a drag. */
  overlay?: boolean;
  dragging?: boolean;
  /**
   * Marks the row as busy and its main button as disabled for assistive technology. Unlike the
   * disabled attribute, this leaves the button focusable.
   */
  moving?: boolean;
  style?: CSSProperties | undefined;
  /**
   * Spread onto the main button, not the whole row, so a drag starts from the title part. The
   * button's own onClick comes after them and wins over one of theirs.
   */
  dragListeners?: HTMLAttributes<HTMLElement> | undefined;
  threadMenu?: ThreadMenu | undefined;
  /**
   * Archives or restores, and the row doesn't say which: only its label and icon follow the
   * archived prop.
   */
  onAction: (thread: ThreadEntry) => void;
  onSelect: (thread: ThreadEntry) => void;
  onTogglePinned: (thread: ThreadEntry) => void;
  ref?: Ref<HTMLDivElement>;
}

/** Drawn again only when one of its props changes: callbacks are shared by all rows and take the thread. */
export const ThreadSessionRow = memo(function ThreadSessionRow(props: ThreadSessionRowProps) {
  const { thread, active, archived = false, showContext = false, dragging = false, moving = false } = props;
  const { onAction, onSelect, onTogglePinned } = props;
  const { session, environment, contextLabel } = thread;
  const { t } = useI18n();
  const pinned = Boolean(session.pinnedAt);
  const title = threadTitle(session.title, t);
  // Of a run without an answer it is the program's own sentence, and before the first message the title.
  const preview = threadTitle(plainPreview(t(session.preview)), t);
  // Carries its own leading space, so it can be appended even when empty. With the title "Fix
  // login" and the place "app / fix", the pin button is labelled "Pin Fix login in app / fix".
  const context = showContext ? ` in ${contextLabel}` : '';
  // The drag copy has the same session id as the row it was made from. With a menu it would open a
  // second menu and a second rename form, and both would claim the same refs.
  const menu = props.overlay ? undefined : props.threadMenu;

  return (
    <>
      <div
        ref={props.ref}
        className={['thread-row', active && 'is-active', dragging && 'is-dragging', props.overlay && 'is-overlay']
          .filter(Boolean)
          .join(' ')}
        style={props.style}
        data-indicator={sessionIndicatorVariant(thread)}
        data-pinned={pinned}
        data-session-id={session.id}
        aria-busy={moving || undefined}
        onClick={() => {
          // Reached by clicks beside the buttons. The check keeps a click that arrives during a
          // drag from selecting the thread.
          if (!dragging) onSelect(thread);
        }}
        onContextMenu={(event) => {
          // Without a menu the event is left alone, so the usual context menu can still appear.
          if (!menu) return;
          event.preventDefault();
          event.stopPropagation();
          menu.openMenu(session.id);
        }}
      >
        <button
          type="button"
          data-no-tooltip
          aria-current={active ? 'page' : undefined}
          aria-disabled={moving || undefined}
          {...props.dragListeners}
          onClick={(event) => {
            // Without this the click would go on to the row and select the thread a second time.
            event.stopPropagation();
            onSelect(thread);
          }}
        >
          <span className="thread-title">
            <Indicator thread={thread} />
            <span className="one-line" title={title}>
              {title}
            </span>
          </span>
          {showContext && <span className="thread-note one-line">{contextLabel}</span>}
          {preview && preview !== title && <span className="thread-note one-line">{preview}</span>}
        </button>

        <span className="thread-end">
          {environment.kind === 'worktree' && (
            <span className="thread-worktree" title={t('Separate copy')}>
              <WorktreeIcon />
            </span>
          )}
          <RelativeTime time={session.updatedAt} />
          {!archived && (
            <button
              type="button"
              className="button is-quiet is-icon is-small thread-pin"
              aria-pressed={pinned}
              aria-label={`${t(pinned ? 'Unpin' : 'Pin')} ${title}${context}`}
              onClick={(event) => {
                // Pinning must not select the thread as well, which the row's handler would do.
                event.stopPropagation();
                onTogglePinned(thread);
              }}
            >
              <PinIcon filled={pinned} />
            </button>
          )}
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={`${t(archived ? 'Restore' : 'Archive')} ${title}${context}`}
            onClick={(event) => {
              // Likewise, a thread that is being archived must not be opened by the same click.
              event.stopPropagation();
              onAction(thread);
            }}
          >
            {archived ? <RestoreIcon /> : <ArchiveIcon />}
          </button>
          {menu && <ThreadMenuButton {...{ thread, archived, menu, onTogglePinned, context }} />}
        </span>
      </div>
      {menu?.renameSessionId === session.id && (
        <RenameForm
          label={t('Rename conversation {thread}', { thread: title })}
          draft={menu.renameDraft}
          onDraft={menu.setRenameDraft}
          onSubmit={() => menu.submitRename(thread)}
          onCancel={menu.cancelRename}
          formRef={menu.renamePanelRef}
          inputRef={menu.renameInputRef}
        />
      )}
    </>
  );
});

/**
 * Asks the same function as the row's data-indicator attribute, so the sign and the styling can't
 * disagree. The signs are empty or a bare "!", hence the image role with a label that can be read
 * aloud.
 */
function Indicator({ thread }: { thread: ThreadEntry }) {
  const { l } = useLabels();
  switch (sessionIndicatorVariant(thread)) {
    case 'running':
      return <span className="ring" role="img" aria-label={l('运行中', 'Running')} />;
    case 'failed':
      return (
        <span className="thread-failed" role="img" aria-label={l('失败', 'Failed')}>
          !
        </span>
      );
    case 'unseen':
      return <span className="dot" role="img" aria-label={l('有新内容', 'New')} />;
    case 'none':
      return null;
  }
}

interface ThreadMenuButtonProps {
  thread: ThreadEntry;
  archived: boolean;
  menu: ThreadMenu;
  context: string;
  onTogglePinned: (thread: ThreadEntry) => void;
}

function ThreadMenuButton({ thread, archived, menu, context, onTogglePinned }: ThreadMenuButtonProps) {
  const { t } = useI18n();
  const { session } = thread;
  // One id is held for all rows, so opening the menu of one thread closes that of another.
  const open = menu.menuSessionId === session.id;
  const label = `${t('Conversation actions for {thread}', { thread: threadTitle(session.title, t) })}${context}`;
  // Builds one menu row. The action goes through runMenuAction together with the event, and gets
  // the thread only when that calls it.
  const entry = (text: string, action: (thread: ThreadEntry) => void, hint?: string) => (
    <button
      type="button"
      role="menuitem"
      className="menu-row"
      onClick={(event) => menu.runMenuAction(event, () => action(thread))}
    >
      {t(text)}
      {hint && (
        <span className="menu-end" aria-hidden="true">
          {hint}
        </span>
      )}
    </button>
  );

  // The rows share a single menuWrapRef, so only the open one may attach it; otherwise it could
  // point at some other row. Pinning is left out for archived threads, as it is in the row itself.
  return (
    <Dropdown
      open={open}
      label={label}
      ref={open ? menu.menuWrapRef : undefined}
      onClose={menu.closeMenu}
      button={{
        className: 'button is-quiet is-icon is-small',
        'aria-label': label,
        children: <MoreIcon />,
        onClick: (event) => {
          event.preventDefault();
          event.stopPropagation();
          menu.toggleMenu(session.id);
        },
      }}
    >
      {entry('Rename conversation', menu.startRename, RENAME_THREAD_SHORTCUT_HINT)}
      {entry(archived ? 'Restore' : 'Archive', menu.archiveOrRestore)}
      {!archived && entry(session.pinnedAt ? 'Unpin' : 'Pin', onTogglePinned)}
      {entry('Show project in Finder', menu.openProjectInFinder)}
      {session.hasUnseenUpdate && entry('Mark as read', menu.markRead)}
      <hr className="menu-separator" />
      {entry('Copy conversation ID', menu.copySessionId)}
    </Dropdown>
  );
}

/** A run in progress is told before anything else, and a failure before news. */
function sessionIndicatorVariant({ session }: ThreadEntry): 'running' | 'failed' | 'unseen' | 'none' {
  if (session.status === 'running') return 'running';
  // A failed run with an unseen update gives "failed", so the dot stays hidden, though the menu
  // still offers to mark it as read.
  if (session.status === 'failed') return 'failed';
  return session.hasUnseenUpdate ? 'unseen' : 'none';
}
