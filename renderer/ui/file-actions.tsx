/*
 * Shows the menu by which a file is opened, revealed or copied, for a file in a workspace or in a
 * case. Both kinds are turned into the same set of actions, so the rows don't care which bridge
 * does the work. When the rows mount or their file changes, the applications are listed, from the
 * fallback file if the first one fails. The actions that answered are kept with the list and carry
 * out the later clicks. The button adds an anchor: while it is set, the menu is mounted, so each
 * opening lists anew.
 */
import { ChevronDownIcon } from './icons.tsx';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { FileRef } from '../../common/case.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import type { FileApplication } from '../../common/workspace-files.ts';
import { useRequests } from './app-state.tsx';
import { ContextMenu, MenuItem, MenuSeparator, MenuSubmenu, type MenuAnchor } from './context-menu.tsx';
import { failureMessage } from './failure-message.ts';
import { useI18n } from './i18n.tsx';

export interface WorkspaceFileTarget {
  workspaceId: string;
  path: string;
}

export interface CaseFileTarget {
  /** The case. */
  id: string;
  ref: FileRef;
}

interface FileTargetProps {
  workspaceFile?: WorkspaceFileTarget | undefined;
  /** Used when there is no `workspaceFile`; asked afresh for every listing and every action. */
  resolveFile?: ((legal: LegalApp) => CaseFileTarget | Promise<CaseFileTarget>) | undefined;
  /** The same file in its folder: it is used where there is no case, or the case doesn't know the file. */
  fallbackFile?: WorkspaceFileTarget | undefined;
  /**
   * Told of failed actions, not of a failed listing, which shows as a line in the menu.
   */
  onError?: ((error: unknown) => void) | undefined;
}

interface Listing {
  /**
   * The file that was asked about, to tell a stale list from a current one. It is undefined when
   * there is no `workspaceFile`.
   */
  subject: string | undefined;
  applications?: readonly FileApplication[];
  error?: string;
  /** What answered, and will carry out the rest. */
  actions?: TargetActions;
}

/** The rows of a menu by which a file is opened, shown in its folder and copied. */
export function FileActionMenuItems({
  workspaceFile,
  resolveFile,
  fallbackFile,
  onError,
  applicationsInline = false,
}: FileTargetProps & { applicationsInline?: boolean }) {
  const { t } = useI18n();
  const { app, legal } = useRequests();
  const [listing, setListing] = useState<Listing>();
  // A string, because the effect below compares its dependency by identity and a caller may pass a
  // new object on every render. JSON keeps the two parts apart, whatever signs they contain.
  const subject = workspaceFile && JSON.stringify([workspaceFile.workspaceId, workspaceFile.path]);
  // A list that still belongs to the file shown before is no list of this one.
  const found: Partial<Listing> = listing?.subject === subject ? (listing ?? {}) : {};
  const { applications = [], error = '' } = found;
  const first = workspaceFile ? workspaceFileActions(app, workspaceFile) : caseFileActions(legal, resolveFile);
  // Once the fallback has answered, opening and revealing go to the fallback too. Until then, or
  // if both listings failed, the first target is used.
  const actions = found.actions ?? first;
  const list = useRef<() => Promise<Omit<Listing, 'subject'>>>(undefined);

  // Runs after every commit and before the effect below, so that effect can depend on `subject`
  // alone and still call the closure of the latest render.
  useLayoutEffect(() => {
    list.current = () => listApplications(first, fallbackFile && workspaceFileActions(app, fallbackFile));
  });

  useEffect(() => {
    // Belongs to one run of the effect. Without it, a slow answer for the former file could
    // replace the list of the present one.
    let isCurrent = true;
    const show = (answer: Omit<Listing, 'subject'>) => {
      if (isCurrent) setListing({ subject, ...answer });
    };
    // A failure is stored without `actions`, so the menu keeps its other rows and shows the
    // message among them.
    list.current?.().then(show, (failure: unknown) => show({ error: failureMessage(failure) }));
    return () => {
      isCurrent = false;
    };
  }, [subject]);

  // The error is thrown on after `onError` has heard it, because the menu row shows it as well.
  // Calling the action inside the `try` also catches one that throws before it returns a promise.
  const reporting = (action: () => Promise<unknown>) => async () => {
    try {
      await action();
    } catch (error) {
      onError?.(error);
      throw error;
    }
  };

  // The id "default" has its own row here and is filtered out of the list, so it doesn't show
  // twice.
  const applicationRows = (
    <>
      <MenuItem onSelect={reporting(() => actions.open('default'))}>{t('Default application')}</MenuItem>
      {applications.length > 0 && <MenuSeparator />}
      {applications.map(({ id, name, isDefault }) => (
        <MenuItem key={id} title={name} onSelect={reporting(() => actions.open(id))}>
          <span className="one-line">{name}</span>
          {isDefault && <span className="menu-end">{t('Default')}</span>}
        </MenuItem>
      ))}
      {error && (
        <p className="menu-error" role="status">
          {t(error)}
        </p>
      )}
    </>
  );

  // "Show in Finder" is also the text for Windows: the translator puts that system's own name in.
  // Case files read "Show in folder" on any platform.
  const revealLabel = () => {
    const hasNamedFileManager = ['darwin', 'win32'].includes(app.platform);
    return t(workspaceFile && hasNamedFileManager ? 'Show in Finder' : 'Show in folder');
  };

  // With a fallback file, "Save a copy" waits for the listing: if the fallback answers, there is
  // no copy action, and the row would vanish again.
  return (
    <>
      {applicationsInline ? applicationRows : <MenuSubmenu label={t('Open with')}>{applicationRows}</MenuSubmenu>}
      <MenuSeparator />
      <MenuItem onSelect={reporting(actions.reveal)}>{revealLabel()}</MenuItem>
      {actions.copy && (found.actions || !fallbackFile) && (
        <MenuItem onSelect={reporting(actions.copy)}>{t('Save a copy')}</MenuItem>
      )}
    </>
  );
}

/** The button "Open with" and its menu. A right-click elsewhere opens the same menu through a new request number. */
export function FileActions({
  contextMenuRequest = 0,
  contextMenuPosition,
  ...target
}: FileTargetProps & { contextMenuRequest?: number; contextMenuPosition?: MenuAnchor | undefined }) {
  const { t } = useI18n();
  // State rather than a ref, so that the effect below runs again once the button exists and can be
  // measured.
  const [button, setButton] = useState<HTMLButtonElement | null>(null);
  const [anchor, setAnchor] = useState<MenuAnchor>();
  // Read through a ref, so that a new position alone doesn't open the menu; a new request number
  // does.
  const position = useRef(contextMenuPosition);

  useLayoutEffect(() => {
    position.current = contextMenuPosition;
  });

  useEffect(() => {
    // Request 0 means that nobody has asked. The position is copied because a new object makes a
    // repeated request at the same point count as a change.
    if (contextMenuRequest) setAnchor(position.current ? { ...position.current } : below(button));
  }, [button, contextMenuRequest]);

  return (
    <>
      <button
        ref={setButton}
        type="button"
        className="button is-quiet is-small"
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        onClick={(event) => {
          // A click on the button must not also count as a click on whatever surrounds it.
          event.stopPropagation();
          setAnchor(anchor ? undefined : below(button));
        }}
      >
        {t('Open with')} <ChevronDownIcon className="unfold-sign" />
      </button>
      {anchor && (
        <ContextMenu anchor={anchor} anchorElement={button} label={t('Open with')} onClose={() => setAnchor(undefined)}>
          <FileActionMenuItems {...target} applicationsInline />
        </ContextMenu>
      )}
    </>
  );
}

function below(button: HTMLElement | null): MenuAnchor | undefined {
  const box = button?.getBoundingClientRect();
  // A box with left 20 and bottom 50 gives { x: 20, y: 54 }. Without a button there is no anchor,
  // and the menu stays closed.
  return box && { x: box.left, y: box.bottom + 4 };
}

/** What the platform lists, as people read it: each application once, by its plain name, the default one first. */
export function normalizedFileApplications(applications: readonly FileApplication[]): FileApplication[] {
  // This order decides which of several entries with one name survives: the default one, then one
  // under /Applications/, then the lowest id.
  const named = applications
    .filter(({ id, name }) => id !== 'default' && name.trim())
    .map((one) => ({ ...one, name: plainName(one.name) }))
    .toSorted(
      (left, right) =>
        defaultFirst(left, right) ||
        Number(right.id.startsWith('/Applications/')) - Number(left.id.startsWith('/Applications/')) ||
        left.id.localeCompare(right.id),
    );
  const byName = new Map<string, FileApplication>();
  for (const one of named) {
    const key = one.name.toLocaleLowerCase();
    // The first entry wins, so the sorting above must come before this loop.
    if (!byName.has(key)) byName.set(key, one);
  }
  // Sorted again for the reader, by name instead of by id. With `numeric`, "Reader 9" stands
  // before "Reader 10".
  return [...byName.values()].toSorted(
    (left, right) =>
      defaultFirst(left, right) ||
      left.name.localeCompare(right.name, undefined, { numeric: true, sensitivity: 'base' }),
  );
}

function defaultFirst(left: FileApplication, right: FileApplication): number {
  // Negative when just the left one is the default: 0 - 1 = -1. A missing flag counts as false,
  // and equal flags give 0, which hands over to the next criterion.
  return Number(Boolean(right.isDefault)) - Number(Boolean(left.isDefault));
}

function plainName(name: string): string {
  return name
    .replace(/\.app$/i, '')
    .normalize('NFKC')
    .trim()
    .replace(/\s+/g, ' ');
}

interface TargetActions {
  applications: () => Promise<readonly FileApplication[]>;
  open: (applicationId: string) => Promise<unknown>;
  reveal: () => Promise<unknown>;
  copy?: () => Promise<unknown>;
}

async function listApplications(
  first: TargetActions,
  fallback: TargetActions | undefined,
): Promise<Omit<Listing, 'subject'>> {
  // Being async, it turns an exception thrown at once into a rejection, so the `catch` below sees
  // both kinds.
  const list = async (actions: TargetActions) => ({
    actions,
    applications: normalizedFileApplications(await actions.applications()),
  });
  return list(first).catch((error: unknown) => {
    // With a fallback the first error is dropped; if the fallback fails too, its own error is the
    // one shown.
    if (!fallback) throw error;
    return list(fallback);
  });
}

function workspaceFileActions(app: CorvelaneApp, { workspaceId, path }: WorkspaceFileTarget): TargetActions {
  return {
    applications: () => app.workspaceFileApplications(workspaceId, path),
    open: (applicationId) => app.openWorkspaceFile(workspaceId, path, applicationId),
    reveal: () => app.revealWorkspaceFile(workspaceId, path),
  };
}

function caseFileActions(legal: LegalApp, resolveFile: FileTargetProps['resolveFile']): TargetActions {
  // Asked within each action rather than once, so a file that has a new version since the listing
  // is opened in that version. A missing resolver rejects like any other failure, which lets a
  // listing go on to the fallback.
  const target = async () => {
    if (!resolveFile) throw new Error('This file is no longer there.');
    return resolveFile(legal);
  };
  return {
    applications: async () => {
      const { id, ref } = await target();
      return legal.fileApplications(id, ref);
    },
    open: async (applicationId) => {
      const { id, ref } = await target();
      return legal.openFile(id, ref, applicationId);
    },
    reveal: async () => {
      const { id, ref } = await target();
      return legal.revealFile(id, ref);
    },
    copy: async () => {
      const { id, ref } = await target();
      return legal.copyFile(id, ref);
    },
  };
}
