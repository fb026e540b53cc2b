import { useLayoutEffect, useRef, type ReactNode } from 'react';

interface ComposerMenuProps {
  /** Changes with the entry that the keys have come to. */
  selected: unknown;
  isShort?: boolean;
  children: ReactNode;
}

/** A menu above the composer's text, for as long as the text calls for it. */
export function ComposerMenu({ selected, isShort = false, children }: ComposerMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    menu.current?.querySelector('.is-active')?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  return (
    <div
      ref={menu}
      className={isShort ? 'menu composer-menu is-short' : 'menu composer-menu'}
      // The text area keeps the focus: it is where the menu's keys arrive.
      onMouseDown={(event) => event.preventDefault()}
      onWheel={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  );
}
