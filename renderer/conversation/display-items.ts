import type { TranscriptItem } from '../../common/transcript.ts';

/** The shortest turn that is worth a line of its own. */
const MIN_WORKED_DURATION_MS = 1000;

/** Tells, right below a prompt, how long the agent worked on it. It exists only on the page. */
export interface TurnMarkerItem {
  kind: 'turn-marker';
  id: string;
  durationMs: number;
}

export type DisplayTimelineItem = TranscriptItem | TurnMarkerItem;

/**
 * The rows of the timeline: the transcript's own items, with a marker after each prompt whose turn took time. The
 * transcript tells that length once more where the run ended, which is not shown twice.
 * A marker that says the same as in `previous` is that very marker, so that its row is not drawn again.
 */
export function buildDisplayTimelineItems(
  transcript: readonly TranscriptItem[],
  previous: readonly DisplayTimelineItem[] = [],
): DisplayTimelineItem[] {
  const ends = turnEnds(transcript);
  const items: DisplayTimelineItem[] = [];
  let hasPrompt = false;
  for (const [index, item] of transcript.entries()) {
    if (hasPrompt && item.kind === 'summary' && isRunLength(item.label)) continue;
    items.push(item);
    hasPrompt ||= isPrompt(item);
    const end = ends.get(index);
    if (end === undefined) continue;
    // A time that cannot be read makes this NaN, which is no long turn either.
    const durationMs = end - Date.parse(item.createdAt);
    if (!(durationMs >= MIN_WORKED_DURATION_MS)) continue;
    const known = previous[items.length];
    const marker: TurnMarkerItem = { kind: 'turn-marker', id: `turn-marker:${item.id}`, durationMs };
    items.push(
      known?.kind === 'turn-marker' && known.id === marker.id && known.durationMs === durationMs ? known : marker,
    );
  }
  return items;
}

/** As the main process writes it at the end of a run. */
export function isRunLength(line: string): boolean {
  return line.startsWith('Worked for ');
}

function isPrompt(item: TranscriptItem): boolean {
  return item.kind === 'message' && item.role === 'user';
}

/** For each prompt, by its place, the latest time of the turn it began. The rows of a turn may be out of order. */
function turnEnds(transcript: readonly TranscriptItem[]): ReadonlyMap<number, number> {
  const ends = new Map<number, number>();
  let latest: number | undefined;
  for (let index = transcript.length - 1; index >= 0; index--) {
    const item = transcript[index]!;
    if (isPrompt(item)) {
      if (latest !== undefined) ends.set(index, latest);
      latest = undefined;
    } else if (isWork(item)) {
      const time = Date.parse(item.createdAt);
      if (!Number.isNaN(time) && (latest === undefined || time > latest)) latest = time;
    }
  }
  return ends;
}

/** Commands and summaries may come hours after the agent has finished, and are no work on the prompt. */
function isWork(item: TranscriptItem): boolean {
  if (item.kind === 'activity') return item.tone === 'error';
  return item.kind !== 'message' || item.role === 'assistant';
}

export function formatWorkedDuration(durationMs: number): string {
  const total = Math.max(1, Math.round(durationMs / 1000));
  if (total < 60) return `${total}s`;
  const minutes = Math.floor(total / 60);
  if (minutes < 60) return withRest(`${minutes}m`, total % 60, 's');
  return withRest(`${Math.floor(minutes / 60)}h`, minutes % 60, 'm');
}

/** "2m" or "2m 5s": a rest of nothing is not told. */
export function withRest(whole: string, rest: number, unit: string): string {
  return rest === 0 ? whole : `${whole} ${rest}${unit}`;
}
