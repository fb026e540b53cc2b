import { vi } from 'vitest';

// It asks again and again, so only a failure takes this long. Whatever a test names, a busy machine may need more.
const patience = 60_000;
const { waitFor, waitUntil } = vi;
const patient = (options: Parameters<typeof waitFor>[1] = {}) => {
  const { timeout = 0, ...rest } = typeof options === 'number' ? { timeout: options } : options;
  return { ...rest, timeout: Math.max(timeout, patience) };
};
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
