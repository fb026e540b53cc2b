import { useEffect, useId, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { getFocusableElements, returnFocus, trapDialogFocus } from './dialog-focus.tsx';

interface DialogProps {
  title: string;
  description?: string | undefined;
  /** An alert asks before something that cannot be taken back. */
  role?: 'dialog' | 'alertdialog';
  className?: string;
  /** Escape anywhere in the dialog. */
  onEscape?: () => void;
  /** The buttons at its end. */
  actions: ReactNode;
  children?: ReactNode;
}

/** A modal dialog over the page. The focus begins in its first control and ends where it came from. */
export function Dialog(props: DialogProps) {
  const { title, description, role = 'dialog', className = '', onEscape, actions, children } = props;
  const dialog = useRef<HTMLElement>(null);
  const lastFocused = useRef<HTMLElement>(undefined);
  const id = useId();

  // First, before the focus moves. A menu that opened the dialog has given the focus back by now.
  useEffect(() => {
    const opener = document.activeElement;
    return () => returnFocus(opener);
  }, []);
  // After every drawing: a control that is disabled while a request runs loses the focus. The dialog itself holds it
  // until the control can be used again.
  useEffect(() => {
    const element = dialog.current;
    const focused = document.activeElement;
    if (!element || (element !== focused && element.contains(focused) && isUsable(focused))) return;
    const last = lastFocused.current;
    if (last?.isConnected) (isUsable(last) ? last : element).focus();
    else (getFocusableElements(element)[0] ?? element).focus();
  });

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
        className={`dialog ${className}`}
        role={role}
        aria-modal="true"
        aria-labelledby={`${id}title`}
        aria-describedby={description && `${id}description`}
        tabIndex={-1}
        onKeyDown={handleKey}
        onFocus={(event) => {
          if (event.target !== event.currentTarget) lastFocused.current = event.target;
        }}
      >
        <header className="dialog-heading">
          <h2 className="dialog-title" id={`${id}title`}>
            {title}
          </h2>
          {description && <p id={`${id}description`}>{description}</p>}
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
