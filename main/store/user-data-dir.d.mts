/** Everything the application remembers lies here. */
export function userDataDir(): string;
