import { isDialog, report, settings } from './connection.ts';

let keyRules = isDialog ? [] : settings.keyRules;
let terminalFocused = false;
export const setKeyRules = (rules: typeof keyRules) => void (keyRules = rules);
export const setTerminalFocused = (focused: boolean) => void (terminalFocused = focused);

const modifier = (event: KeyboardEvent) => (settings.mac ? event.metaKey : event.ctrlKey);
// Where the browser itself fills in a field, it sends a key without a name.
const nameOf = ({ key }: { key?: string }) => key?.toLowerCase() ?? '';

function ruleFor(event: KeyboardEvent) {
  if (terminalFocused || !modifier(event)) return undefined;
  const key = nameOf(event);
  return keyRules.find(
    (rule) =>
      (rule.shift === undefined || rule.shift === event.shiftKey) && (rule.key === key || rule.code === event.code),
  );
}

/** Hands a key that the program has declared as its own to the program, before the page hears of it. */
export function takeKey(event: KeyboardEvent) {
  const rule = ruleFor(event);
  if (!rule) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const { key, code, shiftKey, ctrlKey, metaKey, altKey } = event;
  const press = { key, code, shift: shiftKey, control: ctrlKey, meta: metaKey, alt: altKey };
  if (!event.repeat) report({ kind: 'key', name: rule.name, key: press });
}

const editingKeys = 'a c v x z y arrowleft arrowright arrowup arrowdown home end backspace delete insert'.split(' ');
const shiftedEditingKeys = 'v z arrowleft arrowright arrowup arrowdown home end'.split(' ');

/** Keys that stay with the browser when the page doesn't take them: editing, size of the text, closing the window. */
export function belongsToBrowser(event: KeyboardEvent): boolean {
  const key = nameOf(event);
  if (settings.developerTools && (key === 'f12' || (modifier(event) && event.shiftKey && key === 'i'))) return true;
  if (/^f\d+$/.test(key)) return key === 'f11' || (key === 'f4' && event.altKey) || (key === 'f10' && event.shiftKey);
  if (!modifier(event)) return !event.altKey || settings.mac || !/^(arrowleft|arrowright|home|d|e|f)$/.test(key);
  if (['+', '-', '=', '0', 'control', 'meta', 'shift', 'alt'].includes(key)) return true;
  if (settings.mac && ['h', 'm', 'q', '`'].includes(key)) return true;
  return event.shiftKey ? shiftedEditingKeys.includes(key) : key === 'w' || editingKeys.includes(key);
}
