/*
 * Checks which key presses getDesktopCommandFromShortcut turns into commands, and which it answers
 * with undefined.
 */
import { expect, test } from 'vitest';
import { getDesktopCommandFromShortcut } from './shortcuts.ts';

// The Cyrillic letter matches no listed key, so KeyB decides. J with Shift fits key and code, but
// its entry wants no Shift.
test.each([
  ['the comma opens the settings', { modifier: true, shift: false, key: ',', code: 'Comma' }, 'open-settings'],
  ['capital letters count', { modifier: true, shift: true, key: 'O', code: 'KeyO' }, 'open-new-thread'],
  ['another layout keeps the place', { modifier: true, shift: false, key: 'и', code: 'KeyB' }, 'toggle-sidebar'],
  ['Shift matters', { modifier: true, shift: true, key: 'J', code: 'KeyJ' }, undefined],
  ['O without Shift is not a command', { modifier: true, shift: false, key: 'o', code: 'KeyO' }, undefined],
  ['nothing without the modifier', { modifier: false, shift: false, key: 'j', code: 'KeyJ' }, undefined],
])('%s', (_, input, command) => {
  expect(getDesktopCommandFromShortcut(input)).toBe(command);
});
