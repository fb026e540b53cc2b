/** Where the instance that works with this folder listens. */
export function instanceAddress(folder: string): string;
/**
 * Tells the running instance that the program was started again. Answers which build runs, empty when it doesn't say;
 * nothing when none listens.
 */
export function greetInstance(address: string): Promise<string | undefined>;
