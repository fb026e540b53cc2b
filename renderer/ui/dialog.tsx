import { CloseIcon } from './icons.tsx';
import { useCallback, useEffect, useId, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { getFocusableElements, returnFocus, trapDialogFocus } from './dialog-focus.tsx';

interface DialogProps {
  title: string;
  /** What the dialog belongs to, above its title. */
  kind?: string;
  description?: string | undefined;
  /** An alert asks before something that cannot be taken back. */
  role?: 'dialog' | 'alertdialog';
  className?: string;
  /** Adds a button to its head that closes it. It has the focus first where a long list follows. */
  closeButton?: { label: string; onClose: () => void; hasFirstFocus?: boolean };
  /** Escape anywhere in the dialog. */
  onEscape?: () => void;
  /** A press beside the dialog. */
  onBackdrop?: () => void;
  /** Any other key but Tab. */
  onKey?: (event: KeyboardEvent<HTMLElement>) => void;
  /** A request is under way: nothing closes the dialog. */
  isBusy?: boolean;
  /**
   * It lies over the panel that it is drawn in, which makes the rest of itself inert. The page around the panel stays in
   * use, and keeps the focus once it has it.
   */
  isOverPanel?: boolean;
  /** It opens by itself. Whoever is typing somewhere at that moment must not answer it by that. */
  isUnasked?: boolean;
  /** The buttons at its end. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** Less lies between two keys of somebody who is typing. */
const TYPING_PAUSE_MS = 700;

/** A modal dialog over the page. The focus begins in its first control and ends where it came from. */
export function Dialog(props: DialogProps) {
  const { title, kind, description, role = 'dialog', className = '', closeButton, isBusy = false, actions } = props;
  const { isOverPanel = false, isUnasked = false } = props;
  const dialog = useRef<HTMLElement>(null);
  const lastFocused = useRef<HTMLElement>(undefined);
  const id = useId();
  const beginsInHead = closeButton?.hasFirstFocus === true;

  const keepFocus = useCallback(() => {
    const element = dialog.current;
    const focused = document.activeElement;
    if (!element || (element !== focused && element.contains(focused) && isUsable(focused))) return;
    const last = lastFocused.current;
    const isInUseElsewhere = focused !== document.body && !element.contains(focused);
    if (isOverPanel && last && isInUseElsewhere) return;
    const controls = getFocusableElements(element);
    const first = beginsInHead ? controls[0] : controls.find((control) => !control.closest('.dialog-header'));
    if (last?.isConnected) (isUsable(last) ? last : element).focus();
    else (first ?? element).focus();
  }, [isOverPanel, beginsInHead]);

  // First, before the focus moves. A menu that opened the dialog has given the focus back by now.
  useEffect(() => {
    const opener = document.activeElement;
    return () => {
      if (!isOverPanel || document.activeElement === document.body) returnFocus(opener);
    };
  }, [isOverPanel]);
  // After every drawing: a control that is disabled while a request runs loses the focus. The dialog itself holds it
  // until the control can be used again.
  useEffect(keepFocus);
  useEffect(() => {
    if (isOverPanel) return undefined;
    const bringBack = ({ target }: FocusEvent) => {
      const topmost = [...document.querySelectorAll('[aria-modal="true"]')].at(-1);
      if (topmost === dialog.current && !topmost?.contains(target as Node)) keepFocus();
    };
    document.addEventListener('focusin', bringBack);
    return () => document.removeEventListener('focusin', bringBack);
  }, [isOverPanel, keepFocus]);

  const lastTyped = useRef(0);
  useEffect(() => {
    if (isUnasked) lastTyped.current = performance.now();
  }, [isUnasked]);
  const passOverTyping = (event: KeyboardEvent<HTMLElement>) => {
    const isTyped = event.key.length === 1 || event.key === 'Enter';
    if (!isTyped || !lastTyped.current) return;
    const isTypingOn = event.timeStamp - lastTyped.current < TYPING_PAUSE_MS;
    lastTyped.current = isTypingOn ? event.timeStamp : 0;
    if (!isTypingOn) return;
    event.preventDefault();
    event.stopPropagation();
  };
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Tab') {
      if (!isOverPanel) trapDialogFocus(event, dialog.current);
    } else if (event.key !== 'Escape') props.onKey?.(event);
    else if (props.onEscape) {
      event.preventDefault();
      if (!isBusy) props.onEscape();
    }
  };

  const drawn = (
    <div
      className={isOverPanel ? 'scrim is-over-panel' : 'scrim'}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // Or the focus would leave the dialog.
        event.preventDefault();
        if (!isBusy) props.onBackdrop?.();
      }}
    >
      <section
        ref={dialog}
        className={`dialog ${className}`}
        role={role}
        aria-modal={isOverPanel ? undefined : 'true'}
        aria-labelledby={`${id}title`}
        aria-describedby={description && `${id}description`}
        tabIndex={-1}
        onKeyDownCapture={passOverTyping}
        onKeyDown={handleKey}
        onFocus={(event) => {
          if (event.target !== event.currentTarget) lastFocused.current = event.target;
        }}
      >
        <header className="dialog-header">
          <div className="dialog-heading">
            {kind && <small>{kind}</small>}
            <h2 className="dialog-title" id={`${id}title`}>
              {title}
            </h2>
            {description && <p id={`${id}description`}>{description}</p>}
          </div>
          {closeButton && (
            <button
              type="button"
              className="button is-quiet is-icon"
              aria-label={closeButton.label}
              disabled={isBusy}
              onClick={closeButton.onClose}
            >
              <CloseIcon />
            </button>
          )}
        </header>
        {props.children}
        {actions && <footer className="dialog-actions">{actions}</footer>}
      </section>
    </div>
  );
  return isOverPanel ? drawn : createPortal(drawn, document.body);
}

function isUsable(element: Element | null | undefined): boolean {
  return element?.isConnected === true && !element.matches(':disabled');
}
