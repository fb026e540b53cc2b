import {
  useId,
  useLayoutEffect,
  useRef,
  type ButtonHTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react';
import { enabledRows, nextRow } from './context-menu.tsx';

interface DropdownProps {
  open: boolean;
  /** The menu's name for assistive technology. */
  label: string;
  onClose: () => void;
  button: Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type'>;
  /** Reaches the element around button and menu, to tell a press outside from one inside. */
  ref?: Ref<HTMLSpanElement> | undefined;
  children: ReactNode;
}

/** A button with its menu directly below. While the menu is open the keyboard is in it; afterwards back on the button. */
export function Dropdown({ open, label, onClose, button, ref, children }: DropdownProps) {
  const anchorName = `--dropdown${useId()}`;
  const buttonRef = useRef<HTMLButtonElement>(null);

  return (
    <span className="dropdown" ref={ref}>
      <button
        {...button}
        ref={buttonRef}
        type="button"
        aria-haspopup="menu"
        aria-expanded={open}
        style={{ anchorName }}
      />
      {open && (
        <DropdownPanel label={label} onClose={onClose} anchorName={anchorName} returnTo={buttonRef}>
          {children}
        </DropdownPanel>
      )}
    </span>
  );
}

function DropdownPanel({
  label,
  onClose,
  anchorName,
  returnTo,
  children,
}: {
  label: string;
  onClose: () => void;
  anchorName: string;
  returnTo: { readonly current: HTMLButtonElement | null };
  children: ReactNode;
}) {
  const panel = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = panel.current;
    const button = returnTo.current;
    if (!element) return;
    enabledRows(element)[0]?.focus({ preventScroll: true });
    return () => {
      // Before the menu leaves the page, or the focus would be lost with it.
      if (element.contains(document.activeElement)) button?.focus({ preventScroll: true });
    };
  }, [returnTo]);

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.key === 'Tab') onClose();
    if (event.key === 'Escape') {
      event.preventDefault();
      onClose();
    }
    const next = nextRow(enabledRows(event.currentTarget), event.key);
    if (next === undefined) return;
    event.preventDefault();
    next?.focus();
  };

  return (
    <div
      ref={panel}
      className="menu"
      role="menu"
      aria-label={label}
      style={{ positionAnchor: anchorName }}
      onKeyDown={handleKey}
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  );
}
