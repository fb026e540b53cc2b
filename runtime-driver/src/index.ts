export { JsonCatalogStore } from './catalog.ts';
export { CorvelaneSdkDriver } from './driver.ts';
export type { DriverOptions } from './driver.ts';
export { CLI_SURFACE, SessionLeasedError } from './sessions/lease.ts';
export type { LeaseHolder } from './sessions/lease.ts';
export { REMARKS } from './sessions/transcript.ts';
export { isPowerShell, resolveWindowsShell, windowsPowerShell } from './tools/shell.ts';
export * from './types.ts';
