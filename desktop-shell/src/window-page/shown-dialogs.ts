/**
 * Shows an address in a modal dialog that fills the window, and takes it away again. The address
 * is also the key in `dialogs` by which `closeDialog` finds what `showDialog` opened.
 */
const whole =
  'position: fixed; inset: 0; width: 100%; height: 100%; max-width: none; max-height: none; margin: 0; padding: 0; border: 0; background: none;';
const dialogs = new Map<string, HTMLDialogElement>();

export function showDialog(address: string) {
  const dialog = document.createElement('dialog');
  const frame = document.createElement('iframe');
  dialog.style.cssText = whole;
  frame.style.cssText = whole;
  frame.src = address;
  frame.addEventListener('load', () => frame.focus());
  // Escape would otherwise close the dialog while its entry stayed in `dialogs`.
  dialog.addEventListener('cancel', (event) => event.preventDefault());
  dialog.append(frame);
  document.documentElement.append(dialog);
  dialogs.set(address, dialog);
  dialog.showModal();
}

export function closeDialog(address: string) {
  const dialog = dialogs.get(address);
  dialogs.delete(address);
  // Closing gives the focus back to where it was; removing alone would lose it.
  dialog?.close();
  dialog?.remove();
}
