import {
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { createPortal } from 'react-dom';
import { returnFocus } from './dialog-focus.tsx';
import { failureMessage } from './failure-message.ts';
import { Level, Scope, type MenuLevel, type MenuScope } from './page-contexts.ts';

/** A place in the window. A new object each time the menu is opened, also at the same place. */
export interface MenuAnchor {
  x: number;
  y: number;
}

interface ContextMenuProps {
  anchor: MenuAnchor;
  label: string;
  /** The owner takes the menu away; the menu itself never does. */
  onClose: () => void;
  /** The button that opened the menu: pressing it is left to it, and it gets the focus back. */
  anchorElement?: HTMLElement | null | undefined;
  className?: string;
  children: ReactNode;
}

const MARGIN = 8;

export function ContextMenu({ anchor, label, onClose, anchorElement, className, children }: ContextMenuProps) {
  const [error, setError] = useState('');
  const [layers] = useState(() => new Set<HTMLElement>());
  const [focusBefore] = useState(() => anchorElement ?? document.activeElement);
  const close = useRef(onClose);
  const shownAnchor = useRef<MenuAnchor | undefined>(undefined);

  useLayoutEffect(() => {
    close.current = onClose;
  });

  // An action may outlive the menu, or the place where it was chosen: then its outcome concerns nobody here any more.
  useLayoutEffect(() => {
    shownAnchor.current = anchor;
    return () => {
      shownAnchor.current = undefined;
    };
  }, [anchor]);

  const scope = useMemo<MenuScope>(() => {
    const whileShownHere = (act: () => void) => {
      if (shownAnchor.current === anchor) act();
    };
    return {
      layers,
      close: () =>
        whileShownHere(() => {
          // What the action itself has focused keeps the focus.
          if ([...layers].some((layer) => layer.contains(document.activeElement))) returnFocus(focusBefore);
          close.current();
        }),
      fail: (failure) => whileShownHere(() => setError(failureMessage(failure))),
    };
  }, [anchor, focusBefore, layers]);

  useEffect(() => {
    const isInside = (target: EventTarget | null) =>
      target instanceof Node && [...layers, anchorElement].some((element) => element?.contains(target));
    const closeMenu = () => close.current();
    const closeOnPressOutside = (event: PointerEvent) => {
      if (!isInside(event.target)) closeMenu();
    };
    const closeOnKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return;
      // Consumed, so that a dialog around the menu stays open.
      event.preventDefault();
      event.stopImmediatePropagation();
      closeMenu();
      returnFocus(focusBefore);
    };
    window.addEventListener('pointerdown', closeOnPressOutside, true);
    window.addEventListener('keydown', closeOnKey, true);
    window.addEventListener('resize', closeMenu);
    window.addEventListener('blur', closeMenu);
    return () => {
      window.removeEventListener('pointerdown', closeOnPressOutside, true);
      window.removeEventListener('keydown', closeOnKey, true);
      window.removeEventListener('resize', closeMenu);
      window.removeEventListener('blur', closeMenu);
    };
  }, [anchorElement, focusBefore, layers]);

  return (
    <Scope value={scope}>
      <MenuLayer anchor={anchor} label={label} focus {...(className && { className })}>
        {children}
        {error && (
          <p className="menu-error" role="alert">
            {error}
          </p>
        )}
      </MenuLayer>
    </Scope>
  );
}

interface MenuLayerProps {
  anchor: MenuAnchor;
  label: string;
  /** The row whose submenu this is. */
  parent?: RefObject<HTMLElement | null>;
  /** Moves the focus to the first row that can be chosen. */
  focus?: boolean;
  className?: string;
  children: ReactNode;
}

function MenuLayer({ anchor, label, parent, focus = false, className, children }: MenuLayerProps) {
  const panel = useRef<HTMLDivElement>(null);
  const scope = useContext(Scope);
  const [open, setOpen] = useState<string>();
  const level = useMemo<MenuLevel>(() => ({ open, setOpen }), [open]);

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element || !scope) return;
    scope.layers.add(element);
    return () => {
      scope.layers.delete(element);
    };
  }, [scope]);

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    const place = () => {
      const { x, y } = placePanel(element, anchor, parent?.current);
      element.style.left = `${x}px`;
      element.style.top = `${y}px`;
    };
    place();
    // Rows may arrive after the panel has opened.
    const sizes = new ResizeObserver(place);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [anchor, parent]);

  useLayoutEffect(() => {
    if (focus && panel.current) enabledRows(panel.current)[0]?.focus({ preventScroll: true });
  }, [focus]);

  return createPortal(
    <div
      ref={panel}
      className={`menu is-placed ${className ?? ''}`}
      role="menu"
      aria-label={label}
      onKeyDown={moveAmongRows}
      onContextMenu={swallow}
      // React hands events of the portal on to the owner of the menu, which has nothing to do with them.
      onClick={(event) => event.stopPropagation()}
      onPointerDown={(event) => event.stopPropagation()}
    >
      <Level value={level}>{children}</Level>
    </div>,
    document.body,
  );
}

interface MenuItemProps {
  onSelect: () => unknown;
  disabled?: boolean;
  danger?: boolean;
  title?: string;
  children: ReactNode;
}

export function MenuItem({ onSelect, disabled = false, danger = false, title, children }: MenuItemProps) {
  const scope = useContext(Scope);
  const level = useContext(Level);
  const isBusy = useRef(false);
  const [busy, setBusy] = useState(false);

  const activate = async () => {
    if (isBusy.current) return;
    isBusy.current = true;
    setBusy(true);
    try {
      // Starts once the event that chose the row has been handled everywhere.
      await Promise.resolve();
      await onSelect();
      scope?.close();
    } catch (error) {
      scope?.fail(error);
    } finally {
      isBusy.current = false;
      setBusy(false);
    }
  };

  return (
    <button
      type="button"
      role="menuitem"
      className={danger ? 'menu-row is-danger' : 'menu-row'}
      disabled={disabled}
      // Not `disabled`: a disabled button loses the focus, and the row may have to be chosen again.
      aria-disabled={busy || undefined}
      title={title}
      onClick={activate}
      onPointerEnter={() => level?.setOpen(undefined)}
      onFocus={() => level?.setOpen(undefined)}
    >
      {children}
    </button>
  );
}

interface MenuSubmenuProps {
  label: string;
  disabled?: boolean;
  children: ReactNode;
}

const AT_PARENT: MenuAnchor = { x: 0, y: 0 };

export function MenuSubmenu({ label, disabled = false, children }: MenuSubmenuProps) {
  const id = useId();
  const level = useContext(Level);
  const row = useRef<HTMLButtonElement>(null);
  const [focusInside, setFocusInside] = useState(false);
  const isOpen = level?.open === id && !disabled;

  const openAndEnter = () => {
    level?.setOpen(id);
    setFocusInside(true);
  };

  const leave = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft') return;
    event.preventDefault();
    event.stopPropagation();
    level?.setOpen(undefined);
    setFocusInside(false);
    row.current?.focus();
  };

  return (
    <>
      <button
        ref={row}
        type="button"
        role="menuitem"
        className="menu-row"
        disabled={disabled}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={openAndEnter}
        onFocus={() => setFocusInside(false)}
        onPointerEnter={() => {
          if (isOpen) return;
          setFocusInside(false);
          level?.setOpen(id);
        }}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowRight') return;
          event.preventDefault();
          event.stopPropagation();
          openAndEnter();
        }}
      >
        {label}
        <span className="menu-end" aria-hidden="true">
          ›
        </span>
      </button>
      {isOpen && (
        // The portal's events reach this element although the panel stands elsewhere in the page.
        <span role="none" onKeyDown={leave}>
          <MenuLayer anchor={AT_PARENT} parent={row} label={label} focus={focusInside}>
            {children}
          </MenuLayer>
        </span>
      )}
    </>
  );
}

export function MenuSeparator() {
  return <hr className="menu-separator" />;
}

function placePanel(panel: HTMLElement, anchor: MenuAnchor, parent: HTMLElement | null | undefined): MenuAnchor {
  const { offsetWidth: width, offsetHeight: height } = panel;
  let { x, y } = anchor;
  if (parent) {
    const row = parent.getBoundingClientRect();
    x = row.right + 4;
    y = row.top;
    if (x + width > innerWidth - MARGIN) x = row.left - width - 4;
  }
  return {
    x: Math.max(MARGIN, Math.min(x, innerWidth - width - MARGIN)),
    y: Math.max(MARGIN, Math.min(y, innerHeight - height - MARGIN)),
  };
}

export function enabledRows(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>('[role^="menuitem"]:enabled')];
}

function moveAmongRows(event: KeyboardEvent<HTMLElement>): void {
  const panel = event.currentTarget;
  // Chooses a row, and means nothing to the owner of the menu, to whom the portal's events go on.
  if (event.key === 'Enter' || event.key === ' ') event.stopPropagation();
  // A submenu's panel lies elsewhere in the page, but its events also come by here.
  if (!panel.contains(event.target as Node)) return;
  const next = nextRow(enabledRows(panel), event.key);
  if (next === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  next?.focus();
}

/** Undefined for a key that moves nothing, null where there is no row to go to. */
export function nextRow(rows: readonly HTMLElement[], key: string): HTMLElement | null | undefined {
  const current = rows.indexOf(document.activeElement as HTMLElement);
  switch (key) {
    case 'ArrowDown':
      return rows[(current + 1) % rows.length] ?? null;
    case 'ArrowUp':
      return rows.at(current <= 0 ? -1 : current - 1) ?? null;
    case 'Home':
      return rows[0] ?? null;
    case 'End':
      return rows.at(-1) ?? null;
    default:
      return undefined;
  }
}

function swallow(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
