// What the package is to a program that uses it. The code behind it also holds what runs in pages, and a program that
// was checked together with that would know `document` and `window` too.
import type { StartService, StartShell } from './types.ts';

export type * from './types.ts';
export { createFakeShell } from './fake-shell.ts';
export type { FakeAnswers, FakePage, FakeShell, FakeWindow } from './fake-shell.ts';
export declare const startService: StartService;
export declare const startShell: StartShell;
