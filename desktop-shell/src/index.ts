export type * from './types.ts';
export { createFakeShell } from './fake-shell.ts';
export type { FakeAnswers, FakePage, FakeShell, FakeWindow } from './fake-shell.ts';
export { startService } from './service-process.ts';
export { startShell } from './start-shell.ts';
