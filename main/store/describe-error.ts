interface LeaseHolder {
  pid?: number;
  hostname?: string;
}

/** True for a session that another process has open. */
function isSessionLeasedError(error: unknown): error is { code: 'SESSION_LEASED'; holder?: LeaseHolder } {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === 'SESSION_LEASED';
}

/** An extension or a service can say anything, and windows draw all of it. */
const MOST_LETTERS = 5000;

/** The sentence with which an error is shown. */
export function describeStoreError(error: unknown): string {
  if (isSessionLeasedError(error)) {
    const { holder } = error;
    const place = holder ? ` (process ${holder.pid} on ${holder.hostname})` : '';
    return `This conversation is open in another program${place}. Close it there, or wait a few minutes.`;
  }
  const message = error instanceof Error ? error.message : String(error);
  return message.length > MOST_LETTERS ? `${message.slice(0, MOST_LETTERS)}…` : message;
}
