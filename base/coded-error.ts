/** An error that somebody must recognise: its sentence is for people, and changes. */
export class CodedError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** The code alone, ready to be passed on. Errors of the system have one, too. */
export function codeOf(error: unknown): { code?: string } {
  const isCoded = typeof error === 'object' && error !== null && 'code' in error && typeof error.code === 'string';
  return isCoded ? { code: error.code as string } : {};
}
