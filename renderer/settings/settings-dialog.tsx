import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { getFocusableElements, trapDialogFocus } from '../ui/dialog-focus.tsx';

interface SettingsDialogProps {
  title: string;
  description: string;
  /** Escape anywhere in the dialog. */
  onEscape?: () => void;
  /** The buttons, which stay in view. */
  actions: ReactNode;
  children: ReactNode;
}

/** A modal dialog over the settings. The focus begins in its first field and ends where it came from. */
export function SettingsDialog({ title, description, onEscape, actions, children }: SettingsDialogProps) {
  const dialog = useRef<HTMLElement>(null);
  const lastFocused = useRef<HTMLElement>(undefined);
  const [opener] = useState(() => document.activeElement);
  const titleId = useId();

  // After every drawing: a control that has been disabled while a request runs takes the focus with it.
  useEffect(() => {
    const element = dialog.current;
    const focused = document.activeElement;
    if (!element || (element !== focused && element.contains(focused) && isUsable(focused))) return;
    const place = isUsable(lastFocused.current) ? lastFocused.current : getFocusableElements(element)[0];
    (place ?? element).focus();
  });
  useEffect(
    () => () => {
      if (opener instanceof HTMLElement) opener.focus();
    },
    [opener],
  );

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // An input method uses the same keys to choose characters.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Tab') trapDialogFocus(event, dialog.current);
    if (event.key !== 'Escape' || !onEscape) return;
    event.preventDefault();
    onEscape();
  };

  return createPortal(
    <div className="scrim">
      <section
        ref={dialog}
        className="dialog settings-dialog"
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={handleKey}
        onFocus={(event) => {
          if (event.target !== event.currentTarget) lastFocused.current = event.target;
        }}
      >
        <header>
          <h2 className="dialog-title" id={titleId}>
            {title}
          </h2>
          <p>{description}</p>
        </header>
        {children}
        <footer className="dialog-actions">{actions}</footer>
      </section>
    </div>,
    document.body,
  );
}

function isUsable(element: Element | null | undefined): boolean {
  return element?.isConnected === true && !element.matches(':disabled');
}
