import type { KeyboardEvent } from 'react';

const FOCUSABLE = ':is(button, input, textarea, [tabindex]:not([tabindex="-1"])):not([disabled])';

export function getFocusableElements(dialog: HTMLElement): HTMLElement[] {
  return [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((element) => !element.getAttribute('aria-hidden'));
}

/** Keeps Tab inside a modal dialog by joining its two ends. */
export function trapDialogFocus(
  event: Pick<KeyboardEvent, 'shiftKey' | 'preventDefault'>,
  dialog: HTMLElement | null | undefined,
): void {
  if (!dialog) return;
  const elements = getFocusableElements(dialog);
  const [first, last] = [elements[0], elements.at(-1)];
  if (!first || !last) {
    event.preventDefault();
    return;
  }
  const [end, otherEnd] = event.shiftKey ? [first, last] : [last, first];
  if (document.activeElement !== end) return;
  event.preventDefault();
  otherEnd.focus();
}

/** True when a modal dialog is open, which then holds the focus. */
export function restoreTopmostDialogFocus(): boolean {
  const dialog = [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]')].at(-1);
  if (!dialog) return false;
  if (!dialog.contains(document.activeElement)) (getFocusableElements(dialog)[0] ?? dialog).focus();
  return true;
}
