/** The installed Chromium, Chrome or Edge. */
export function findBrowser(): string | undefined;
/** All of them, the best first: only the setting, else those on the search path, then those in the usual places. */
export function findBrowsers(): string[];
