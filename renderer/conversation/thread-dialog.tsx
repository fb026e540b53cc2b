import { useEffect, useId, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { trapDialogFocus } from '../ui/dialog-focus.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';

interface ThreadDialogProps {
  /** What the dialog belongs to, above its heading. */
  kind: string;
  title: string;
  closeLabel: string;
  isWide?: boolean;
  error: string | undefined;
  /** A request is under way: nothing closes the dialog. */
  isBusy: boolean;
  /** The close button. */
  onClose: () => void;
  onEscape: () => void;
  /** A press beside the dialog. */
  onBackdrop: () => void;
  onKey?: (event: KeyboardEvent<HTMLElement>) => void;
  /** What has the focus to begin with, and again whenever `focusKey` changes or the focus gets lost. */
  findFocus: (dialog: HTMLElement) => HTMLElement | null;
  focusKey: string;
  children: ReactNode;
}

/** A dialog about the shown thread as a whole. */
export function ThreadDialog(props: ThreadDialogProps) {
  const { kind, title, closeLabel, isWide, error, isBusy, onClose, onEscape, onBackdrop, onKey, focusKey } = props;
  const dialog = useRef<HTMLElement>(null);
  const titleId = useId();
  const focusInside = useStableCallback(() => {
    if (dialog.current) (props.findFocus(dialog.current) ?? dialog.current).focus();
  });

  useEffect(focusInside, [focusInside, focusKey]);
  useEffect(() => {
    const bringBack = ({ target }: FocusEvent) => {
      const topmost = [...document.querySelectorAll('[aria-modal="true"]')].at(-1);
      if (topmost === dialog.current && !topmost?.contains(target as Node)) focusInside();
    };
    document.addEventListener('focusin', bringBack);
    return () => document.removeEventListener('focusin', bringBack);
  }, [focusInside]);

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // An input method uses the same keys to choose characters.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Tab') trapDialogFocus(event, dialog.current);
    else if (event.key !== 'Escape') onKey?.(event);
    else {
      event.preventDefault();
      if (!isBusy) onEscape();
    }
  };

  return createPortal(
    <div
      className="scrim"
      onMouseDown={(event) => {
        if (event.target === event.currentTarget && !isBusy) onBackdrop();
      }}
    >
      <section
        ref={dialog}
        className={isWide ? 'dialog is-wide' : 'dialog'}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={handleKey}
      >
        <header className="dialog-header">
          <div>
            <small>{kind}</small>
            <h2 className="dialog-title" id={titleId}>
              {title}
            </h2>
          </div>
          <button
            type="button"
            className="button is-quiet is-icon"
            aria-label={closeLabel}
            disabled={isBusy}
            onClick={onClose}
          >
            <span className="glyph">×</span>
          </button>
        </header>
        {error && (
          <p className="banner tone-error" role="alert">
            {error}
          </p>
        )}
        {props.children}
      </section>
    </div>,
    document.body,
  );
}
