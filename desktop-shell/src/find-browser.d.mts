/** The installed Chromium, Chrome or Edge: the setting first, then the search path, then the usual places. */
export function findBrowser(): string | undefined;
