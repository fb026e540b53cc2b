/*
 * Checks that `foldersInRegistry` reads both a value written as bytes over several lines and a
 * plain quoted one.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { foldersInRegistry } from './folders.ts';

test('folders that a sync program has moved are found, also under Chinese names', () => {
  // Variables in a path are filled in from `process.env`, so this makes the expected result the
  // same on every machine.
  vi.stubEnv('USERPROFILE', 'C:\\Users\\wang');
  onTestFinished(() => void vi.unstubAllEnvs());
  const exported = [
    '[HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders]',
    '"Desktop"=hex(2):25,00,55,00,53,00,45,00,52,00,50,00,52,00,4f,00,46,00,49,00,\\',
    '  4c,00,45,00,25,00,5c,00,4f,00,6e,00,65,00,44,00,72,00,69,00,76,00,65,00,5c,\\',
    '  00,4c,68,62,97,00,00',
    '"Personal"="D:\\\\Papers"',
  ];
  expect(foldersInRegistry(exported.join('\r\n'))).toEqual({
    DESKTOP: 'C:\\Users\\wang\\OneDrive\\桌面',
    DOCUMENTS: 'D:\\Papers',
  });
});
