/** The name of the socket in its folder. */
export const socketName: string;
/**
 * Hands over the address where the instance that works with this folder listens. `reach` has to be done with it when it
 * returns.
 */
export function atSocket<Result>(folder: string, reach: (address: string) => Result): Result;
/**
 * Tells the running instance that the program was started again. Answers which build runs, empty when it doesn't say;
 * nothing when none listens.
 */
export function greetInstance(folder: string): Promise<string | undefined>;
