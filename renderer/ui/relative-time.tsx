import { useSyncExternalStore } from 'react';

const MINUTE = 60_000;

/** How long ago something was. It keeps step with the clock, also in a row that nothing else draws again. */
export function RelativeTime({ time }: { time: string }) {
  const age = useSyncExternalStore(onEachMinute, () => formatRelativeTime(time));
  return <time dateTime={time}>{age}</time>;
}

/** In the two or three signs that a row has room for. The units are the same in every language. */
export function formatRelativeTime(time: string | undefined): string {
  if (!time) return '';
  const then = Date.parse(time);
  if (Number.isNaN(then)) return time;
  const minutes = Math.max(0, Math.floor((Date.now() - then) / MINUTE));
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return 'now';
  if (minutes < 60) return `${minutes}m`;
  if (hours < 24) return `${hours}h`;
  if (days < 7) return `${days}d`;
  if (days < 30) return `${Math.floor(days / 7)}w`;
  if (days < 360) return `${Math.floor(days / 30)}mo`;
  return `${Math.max(1, Math.floor(days / 365))}y`;
}

// One clock for all rows, which runs while there are any.
const rows = new Set<() => void>();
let clock: ReturnType<typeof setInterval> | undefined;

function onEachMinute(update: () => void): () => void {
  rows.add(update);
  clock ??= setInterval(() => rows.forEach((one) => one()), MINUTE);
  return () => {
    rows.delete(update);
    if (rows.size > 0) return;
    clearInterval(clock);
    clock = undefined;
  };
}
