/** A timer with a longer delay fires at once. */
export const longestTimeoutMs = 2 ** 31 - 1;
