import type { FailureHelp } from './records.ts';

/** What is known of something that was caught: any value can be thrown. */

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What its thrower knows to help against it. */
export function helpOf(error: unknown): FailureHelp | undefined {
  return (error as { help?: FailureHelp } | undefined)?.help;
}

/** The system's name for what went wrong, for example `ENOENT`. */
export function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException | undefined)?.code;
}
