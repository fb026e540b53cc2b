/*
 * Draws the "+" button and, while it is open, a popup in the document's body with a search field
 * over a list. The button remembers the caret before the popup takes the focus, and adds it to a
 * mention chosen later. In the popup the query and the view decide what is listed, and a choice
 * closes the popup before it acts. Two hooks work on the elements of both button and popup: one
 * keeps the popup in place, the other closes it when the user turns elsewhere.
 */
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { useI18n } from '../../ui/i18n.tsx';
import { ArrowLeftIcon, PlusIcon, SettingsIcon } from '../../ui/icons.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { MaterialsAndCapabilities } from './materials-and-capabilities.tsx';
import { nextMenuIndex } from './next-menu-index.ts';
import { fileMention, type ExtensionMention, type MentionOption } from './mention-options.ts';
import type { SlashCommandEntry } from './slash-commands.ts';
import { WorkspaceFileEntries } from './workspace-file-entries.tsx';

interface ComposerAddMenuProps {
  /**
   * Without one the list stays with the materials and capabilities, even in the files view,
   * because files are looked up by workspace.
   */
  workspaceId: string | undefined;
  skills: readonly SlashCommandEntry[];
  extensions: readonly ExtensionMention[];
  /** Skills wait for the end of the running reply. */
  isRunning: boolean;
  onSelectSkill: (skill: SlashCommandEntry) => void;
  /**
   * The caret is an offset into the composer's text, taken when the menu opened and not when the
   * entry was chosen.
   */
  onInsertMention: (option: MentionOption, caret: number) => void;
  onManage: () => void;
  onPickAttachments: () => void;
  composerRef: RefObject<HTMLTextAreaElement | null>;
  onOpenChange: (open: boolean) => void;
}

/** The "+" of a composer: everything that can be added to the message being written. */
export function ComposerAddMenu(props: ComposerAddMenuProps) {
  const { composerRef, onOpenChange } = props;
  const { t } = useI18n();
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  /** Where a mention goes: the search field takes the focus from the text area. */
  const [caret, setCaret] = useState(0);
  // The host is told of each change, since it keeps a copy of this state to hide its own menus
  // meanwhile.
  const change = (open: boolean) => {
    setIsOpen(open);
    onOpenChange(open);
  };
  // For Escape and for a second click on the button. The search field disappears with the popup,
  // so the focus needs a new place. Leaving by pointer or Tab calls change(false) alone, because
  // the focus then belongs where the user went.
  const closeToTrigger = () => {
    change(false);
    trigger.current?.focus();
  };

  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('Add to conversation')}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          // The press before this click has not closed the popup, as the button counts as part of
          // it for useLeaving. Otherwise isOpen would be false by now and the click would open the
          // popup again.
          if (isOpen) {
            closeToTrigger();
            return;
          }
          // Has to be read before the popup mounts and takes the focus. With no text area, the
          // mention goes to the start, at 0.
          setCaret(composerRef.current?.selectionStart ?? 0);
          change(true);
        }}
      >
        <PlusIcon />
      </button>
      {isOpen &&
        createPortal(
          <AddMenuPopup
            {...props}
            trigger={trigger}
            onInsertMention={(option) => props.onInsertMention(option, caret)}
            onClose={() => change(false)}
            onEscape={closeToTrigger}
          />,
          document.body,
        )}
    </>
  );
}

/**
 * Here onInsertMention takes the option alone: the parent adds the caret, so the popup needn't
 * know of it.
 */
interface AddMenuPopupProps extends Omit<ComposerAddMenuProps, 'onInsertMention'> {
  trigger: RefObject<HTMLButtonElement | null>;
  onInsertMention: (option: MentionOption) => void;
  onClose: () => void;
  onEscape: () => void;
}

function AddMenuPopup(props: AddMenuPopupProps) {
  const { workspaceId, trigger, onClose, onEscape } = props;
  const { t } = useI18n();
  const popup = useRef<HTMLDivElement>(null);
  const search = useRef<HTMLInputElement>(null);
  const [view, setView] = useState<'main' | 'files'>('main');
  const [query, setQuery] = useState('');

  // A query typed for one view means nothing in the other, so it is dropped. The focus returns to
  // the search field because the button just used, such as Back, may vanish with its view.
  const show = (next: typeof view) => {
    setView(next);
    setQuery('');
    search.current?.focus();
  };
  // Closes by onClose and not by onEscape: the focus isn't sent back to the "+" button, and the
  // action is free to put it elsewhere.
  const choose = (act: () => void) => {
    onClose();
    act();
  };

  // Runs once, before the first paint, so that the first key typed already reaches the search
  // field.
  useLayoutEffect(() => search.current?.focus(), []);
  usePlaceAbove(popup, trigger);
  useLeaving([popup, trigger], onClose);

  // Moves the real focus through the popup's buttons. Keys handled here lose their default action
  // at the end; any other key returns earlier, so typing in the field and Enter on a focused
  // button work as usual.
  const handleKeyDown = (event: KeyboardEvent) => {
    const panel = popup.current;
    if (!panel) return;
    if (event.key === 'Escape') {
      // React events bubble out of a portal to the components around it. Without this the same
      // Escape would also reach key handlers above the "+" button. In the files view it only goes
      // one step back.
      event.stopPropagation();
      if (view === 'files') show('main');
      else onEscape();
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      // Taken anew at each key, since the list changes with the query. The search field is no
      // button, so the index is -1 while it has the focus.
      const buttons = [...panel.querySelectorAll<HTMLElement>('button:enabled')];
      const focused = buttons.findIndex((button) => button === document.activeElement);
      const isDown = event.key === 'ArrowDown';
      // Up from the search field goes to the last button: with five buttons, -1 becomes 4. The
      // other moves are left to nextMenuIndex.
      const next =
        focused < 0 && !isDown ? buttons.length - 1 : nextMenuIndex(focused, isDown ? 1 : -1, buttons.length);
      buttons[next]?.focus();
    } else if (event.key === 'Enter' && document.activeElement === search.current) {
      // Enter in the search field takes the first enabled entry. Back and the manage button carry
      // no data-entry, so they can't be hit this way.
      panel.querySelector<HTMLElement>('[data-entry]:enabled')?.click();
    } else {
      return;
    }
    event.preventDefault();
  };

  const searchLabel = t(view === 'main' ? 'Search materials and capabilities' : 'Search project files');
  return (
    <div
      ref={popup}
      className="menu add-menu"
      role="dialog"
      aria-label={t('Add to conversation')}
      onKeyDown={handleKeyDown}
      onWheel={(event) => event.stopPropagation()}
    >
      <div className="add-menu-search">
        {view === 'files' && (
          <button type="button" className="button is-quiet is-icon" aria-label={t('Back')} onClick={() => show('main')}>
            <ArrowLeftIcon />
          </button>
        )}
        <input
          ref={search}
          className="field"
          aria-label={searchLabel}
          placeholder={searchLabel}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </div>
      <div className="add-menu-list">
        {view === 'files' && workspaceId ? (
          <WorkspaceFileEntries
            workspaceId={workspaceId}
            query={query}
            onChoose={(path) => choose(() => props.onInsertMention(fileMention(path)))}
            onRetry={() => search.current?.focus()}
          />
        ) : (
          <MaterialsAndCapabilities {...props} query={query} choose={choose} onShowFiles={() => show('files')} />
        )}
      </div>
      <button type="button" className="menu-row add-menu-manage" onClick={() => choose(props.onManage)}>
        <SettingsIcon />
        {t('Manage skills and extensions…')}
      </button>
    </div>
  );
}

/**
 * In pixels. WIDTH isn't applied to the popup here, it only serves to keep its right side inside
 * the window, so it has to agree with the width the popup really has.
 */
const WIDTH = 380;
const TALLEST = 420;
const EDGE = 12;
const GAP = 8;

/** Keeps the popup above its button, wherever that moves. */
function usePlaceAbove(popup: RefObject<HTMLElement | null>, trigger: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const place = () => {
      if (popup.current && trigger.current) placeAbove(popup.current, trigger.current.getBoundingClientRect());
    };
    place();
    const events = new AbortController();
    // Scroll events of inner containers don't bubble, so only a capturing listener on the window
    // hears of them. The one signal removes both listeners on cleanup.
    const options = { signal: events.signal, capture: true };
    window.addEventListener('resize', place, options);
    window.addEventListener('scroll', place, options);
    return () => events.abort();
  }, [popup, trigger]);
}

/**
 * In a window 1000 wide and 800 high, a button at left 700 and top 300 gives left 608 (1000 - 380
 * - 12), bottom 508 (800 - 300 + 8) and a greatest height of 280 (300 - 8 - 12). In a window too
 * narrow for both margins the left one wins. Setting the bottom lets the popup grow upwards from
 * the button.
 */
function placeAbove({ style }: HTMLElement, { left, top }: DOMRect): void {
  style.left = `${Math.max(EDGE, Math.min(left, innerWidth - WIDTH - EDGE))}px`;
  style.bottom = `${innerHeight - top + GAP}px`;
  style.maxHeight = `${Math.min(TALLEST, top - GAP - EDGE)}px`;
}

/** Calls back when the pointer or the focus goes somewhere else. */
function useLeaving(elements: readonly RefObject<HTMLElement | null>[], onLeave: () => void): void {
  // The refs are read at the time of the event, so the listeners needn't be renewed when an
  // element is replaced. A target in none of the elements counts as outside.
  const leave = useStableCallback(({ target }: Event) => {
    if (!elements.some(({ current }) => current?.contains(target as Node | null))) onLeave();
  });
  useEffect(() => {
    const events = new AbortController();
    // Capturing lets these listeners hear an event even if a handler further down stops it. The
    // press covers the pointer, focusin covers Tab and focus set by code.
    const options = { signal: events.signal, capture: true };
    document.addEventListener('pointerdown', leave, options);
    document.addEventListener('focusin', leave, options);
    return () => events.abort();
  }, [leave]);
}
