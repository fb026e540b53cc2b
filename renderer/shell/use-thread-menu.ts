/*
 * Holds the one open menu and the one rename form that all thread rows share, and sends the
 * requests behind the menu entries. The memoized idle object carries the refs and operations with
 * nothing open, and the returned controller lays the current ids and draft over it. Rows get the
 * controller only while they are concerned and idle otherwise, so their prop stays the same object
 * when something opens elsewhere. The operations outlive single renders and therefore reach the
 * draft and the notice callback through stable callbacks.
 */
import { useMemo, useRef, useState, type MouseEvent, type RefObject } from 'react';
import { useDismiss } from '../ui/use-dismiss.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useRequests, type Requests } from '../ui/app-state.tsx';
import { refOf } from './thread-actions.ts';
import type { ThreadEntry, ThreadGroup } from './thread-groups.ts';

type ThreadMenuNotice = 'conversation-id-copied' | 'open-project-failed';

export interface ThreadMenu {
  /** The session whose menu is open; at most one. */
  menuSessionId: string | undefined;
  /**
   * All rows share this ref, and it can point at one element only, which fits a single open menu.
   */
  menuWrapRef: RefObject<HTMLSpanElement | null>;
  openMenu: (sessionId: string) => void;
  toggleMenu: (sessionId: string) => void;
  closeMenu: () => void;
  /** Runs the entry of a menu that the event chose. */
  runMenuAction: (event: MouseEvent, action: () => void) => void;

  renameSessionId: string | undefined;
  renameDraft: string;
  setRenameDraft: (draft: string) => void;
  renamePanelRef: RefObject<HTMLFormElement | null>;
  renameInputRef: RefObject<HTMLInputElement | null>;
  startRename: (thread: ThreadEntry) => void;
  submitRename: (thread: ThreadEntry) => void;
  cancelRename: () => void;

  archiveOrRestore: (thread: ThreadEntry) => void;
  openProjectInFinder: (thread: ThreadEntry) => void;
  markRead: (thread: ThreadEntry) => void;
  copySessionId: (thread: ThreadEntry) => void;
}

export interface ThreadMenuController extends ThreadMenu {
  /** The same operations with nothing open. It never changes. */
  idle: ThreadMenuController;
}

/** A row is drawn again when a menu or a form opens or closes in it, not when that happens in another row. */
export function threadMenuFor(controller: ThreadMenuController, { session }: ThreadEntry): ThreadMenu {
  const { menuSessionId, renameSessionId, idle } = controller;
  return menuSessionId === session.id || renameSessionId === session.id ? controller : idle;
}

/** The same for a project with all its rows. */
export function threadMenuWithin(controller: ThreadMenuController, group: ThreadGroup): ThreadMenuController {
  const { menuSessionId, renameSessionId, idle } = controller;
  // With nothing open there is no need to search the rows.
  if (menuSessionId === undefined && renameSessionId === undefined) return idle;
  const isOpenIn = ({ session: { id } }: ThreadEntry) => id === menuSessionId || id === renameSessionId;
  return group.threads.some(isOpenIn) || group.archivedThreads.some(isOpenIn) ? controller : idle;
}

/** The menu of every thread row, and the renaming of a thread in its row. */
export function useThreadMenu(onNotice: (code: ThreadMenuNotice) => void): ThreadMenuController {
  const { app, change } = useRequests();
  const [menuSessionId, setMenuSessionId] = useState<string>();
  const [renameSessionId, setRenameSessionId] = useState<string>();
  const [renameDraft, setRenameDraft] = useState('');
  const menuWrapRef = useRef<HTMLSpanElement>(null);
  const renamePanelRef = useRef<HTMLFormElement>(null);
  const renameInputRef = useRef<HTMLInputElement>(null);
  const notify = useStableCallback(onNotice);
  // Lets submitRename read the current draft. With renameDraft as a dependency of the memo below,
  // each keystroke would rebuild idle and every row would get a new prop.
  const draft = useStableCallback(() => renameDraft.trim());

  const idle = useMemo<ThreadMenuController>(() => {
    const send = (action: Parameters<Requests['change']>[0]) => {
      change(action).catch(reportRequest);
    };
    const resting: ThreadMenuController = {
      // A getter, because the object can't name itself while its literal is being evaluated. The
      // spread at the end of the hook calls it, so the controller holds idle as a plain property.
      get idle() {
        return resting;
      },
      menuSessionId: undefined,
      menuWrapRef,
      // Closes a rename form in whichever row it is, and leaves a menu open that already was,
      // unlike toggleMenu.
      openMenu: (id) => {
        setRenameSessionId(undefined);
        setMenuSessionId(id);
      },
      // The updater gets the newest id, so the memo needs no menuSessionId. The same id closes the
      // menu, another one moves it to that row.
      toggleMenu: (id) => setMenuSessionId((open) => (open === id ? undefined : id)),
      closeMenu: () => setMenuSessionId(undefined),
      runMenuAction: (event, action) => {
        // Keeps the click from the handlers of enclosing elements and from the browser's default
        // action.
        event.preventDefault();
        event.stopPropagation();
        setMenuSessionId(undefined);
        action();
      },

      renameSessionId: undefined,
      renameDraft: '',
      setRenameDraft,
      renamePanelRef,
      renameInputRef,
      startRename: ({ session }) => {
        setMenuSessionId(undefined);
        setRenameDraft(session.title);
        setRenameSessionId(session.id);
      },
      submitRename: (thread) => {
        const title = draft();
        setRenameSessionId(undefined);
        // The draft comes trimmed, so a blank title, or the old one with spaces around it, closes
        // the form without a request.
        if (title && title !== thread.session.title) send(() => app.renameSession(refOf(thread), title));
      },
      cancelRename: () => setRenameSessionId(undefined),

      archiveOrRestore: (thread) =>
        send(() =>
          thread.session.archivedAt ? app.unarchiveSession(refOf(thread)) : app.archiveSession(refOf(thread)),
        ),
      openProjectInFinder: ({ workspaceId }) => {
        // Doesn't go through change, and a failure becomes a notice instead of a reported request.
        app.openWorkspaceInFinder(workspaceId).catch(() => notify('open-project-failed'));
      },
      markRead: (thread) => send(() => app.markSessionRead(refOf(thread))),
      copySessionId: ({ session }) => {
        // The failure handler is the second argument of then, so it covers the copying but not an
        // error thrown by notify.
        navigator.clipboard.writeText(session.id).then(() => notify('conversation-id-copied'), reportRequest);
      },
    };
    return resting;
  }, [app, change, notify, draft]);

  // One dismissal closes both the menu and the form. The draft stays in state until startRename
  // overwrites it.
  useDismiss([menuWrapRef, renamePanelRef], () => {
    setMenuSessionId(undefined);
    setRenameSessionId(undefined);
  });

  return useMemo(
    () => ({ ...idle, menuSessionId, renameSessionId, renameDraft }),
    [idle, menuSessionId, renameSessionId, renameDraft],
  );
}
