import { vi } from 'vitest';

// It asks again and again, so only a failure takes this long. The usual second is short on a busy machine.
const timeout = 20_000;
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, typeof options === 'number' ? options : { timeout, ...options });
vi.waitUntil = (callback, options) =>
  waitUntil(callback, typeof options === 'number' ? options : { timeout, ...options });
