/*
 * Checks the age label at the borders between its units, then that a mounted label follows the
 * clock by itself.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { formatRelativeTime, RelativeTime } from './relative-time.tsx';

test.each([
  [-5, 'now'],
  [59, '59m'],
  [60, '1h'],
  [24 * 60 - 1, '23h'],
  [6 * 1440, '6d'],
  [29 * 1440, '4w'],
  [30 * 1440, '1mo'],
  [359 * 1440, '11mo'],
  [360 * 1440, '1y'],
  [730 * 1440, '2y'],
])('%d minutes ago reads "%s"', (minutes, label) => {
  // The extra 500 ms keep each age just past its full minute. A time in the future counts as now.
  expect(formatRelativeTime(new Date(Date.now() - minutes * 60_000 - 500).toISOString())).toBe(label);
});

test('a row that nothing draws again still grows older', async () => {
  // setTimeout stays real, so that waiting for elements still works.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  show(<RelativeTime time={new Date().toISOString()} />);
  await expect.element(page.getByText('now')).toBeVisible();
  vi.advanceTimersByTime(2 * 60_000);
  await expect.element(page.getByText('2m')).toBeVisible();
});
