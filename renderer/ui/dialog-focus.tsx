import type { KeyboardEvent } from 'react';

/** What the Tab key reaches. */
const FOCUSABLE = ':is(button, input, textarea, [tabindex]):not([tabindex="-1"], [disabled])';

export function getFocusableElements(dialog: Element): HTMLElement[] {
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
  // The dialog itself may hold the focus; what lies before it is the page behind.
  const isBeforeFirst = event.shiftKey && document.activeElement === dialog;
  if (document.activeElement !== end && !isBeforeFirst) return;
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

/**
 * Gives the focus back to where it was before a menu, form or dialog took it. A control that shows only while the focus
 * is near it is hidden by then: the first one around it that shows takes its place.
 */
export function returnFocus(to: Element | null): void {
  for (let around = to; around && around !== document.body; around = around.parentElement) {
    const controls = around === to ? [to] : getFocusableElements(around);
    const shown = controls.find((control) => control.getClientRects().length > 0 && !control.matches(':disabled'));
    if (!(shown instanceof HTMLElement)) continue;
    shown.focus({ preventScroll: true });
    return;
  }
}
