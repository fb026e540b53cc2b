interface LeaseHolder {
  surface?: string;
  pid?: number;
  hostname?: string;
}

/** How the driver names the agent's command-line tool as the holder of a session. */
const COMMAND_LINE_SURFACE = 'cli';

/** True for a session that another process has open. */
function isSessionLeasedError(error: unknown): error is { code: 'SESSION_LEASED'; holder?: LeaseHolder } {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === 'SESSION_LEASED';
}

/** The sentence with which an error is shown. */
export function describeStoreError(error: unknown): string {
  if (isSessionLeasedError(error)) {
    const { holder } = error;
    const place = !holder
      ? 'in another program'
      : `in ${holder.surface === COMMAND_LINE_SURFACE ? 'the agent CLI' : 'another Corvelane instance'} (pid ${holder.pid} on host ${holder.hostname})`;
    return `This session is currently open ${place}. Close it there or wait a few minutes before continuing here.`;
  }
  return error instanceof Error ? error.message : String(error);
}
