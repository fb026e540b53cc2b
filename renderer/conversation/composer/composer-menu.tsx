import { useLayoutEffect, useRef, type ReactNode } from 'react';

interface ComposerMenuProps {
  label: string;
  /** Changes with the entry that the keys have come to. */
  selected: unknown;
  isShort?: boolean;
  children: ReactNode;
}

/** By this the composer's text names the menu that its keys choose from. */
export const composerMenuId = 'composer-menu';

/** By this the composer's text names the entry that the keys have come to: whoever can't see it hears it. */
export const menuOptionId = (key: string): string => `composer-option-${encodeURIComponent(key)}`;

/** A menu above the composer's text, for as long as the text calls for it. */
export function ComposerMenu({ label, selected, isShort = false, children }: ComposerMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    menu.current?.querySelector('.is-active')?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  return (
    <div
      ref={menu}
      id={composerMenuId}
      role="listbox"
      aria-label={label}
      className={isShort ? 'menu composer-menu is-short' : 'menu composer-menu'}
      // The text area keeps the focus: it is where the menu's keys arrive.
      onMouseDown={(event) => event.preventDefault()}
      onWheel={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  );
}

/** What an entry of the menu is to those who hear it. */
export function optionProps(key: string, isActive: boolean) {
  return {
    id: menuOptionId(key),
    role: 'option',
    'aria-selected': isActive,
    tabIndex: -1,
    className: isActive ? 'menu-row is-active' : 'menu-row',
  } as const;
}
