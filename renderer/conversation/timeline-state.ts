import { useCallback, useState, type RefObject } from 'react';
import type { TranscriptItem } from '../../common/transcript.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { VIRTUALIZATION_THRESHOLD } from './display.ts';
import { HOLD_CHECK_MS, isHeld } from './keep-place.ts';
import type { RowHeights } from './row-heights.ts';
import { readTimeline, type TimelineModel } from './timeline-model.ts';

/**
 * The transcript that is shown. While the reader holds the pane it stays as it is: the browser lets go of a scroll bar
 * whose pane grows, and text that is being marked would be drawn anew.
 */
export function useHeldTranscript(transcript: readonly TranscriptItem[], paneRef: RefObject<HTMLElement | null>) {
  const [held, setHeld] = useState<readonly TranscriptItem[]>();
  const hold = useStableCallback(() => {
    setHeld(transcript);
    const timer = setInterval(() => {
      if (paneRef.current && isHeld(paneRef.current)) return;
      clearInterval(timer);
      setHeld(undefined);
    }, HOLD_CHECK_MS);
  });
  const isSameThread = held?.[0]?.id === transcript[0]?.id;
  return [held && isSameThread ? held : transcript, hold] as const;
}

export function useTimelineModel(transcript: readonly TranscriptItem[]): TimelineModel {
  const [held, setHeld] = useState(() => readTimeline(transcript));
  if (held.transcript === transcript) return held;
  const model = readTimeline(transcript, held);
  setHeld(model);
  return model;
}

/** Which tool calls the reader has opened. They stay open for as long as the transcript has them. */
export function useExpandedToolCalls(transcript: readonly TranscriptItem[]) {
  const [held, setHeld] = useState<ExpandedToolCalls>({ transcript, ids: new Set() });
  const expanded = held.transcript === transcript ? held : { transcript, ids: withoutGoneCalls(held.ids, transcript) };
  if (expanded !== held) setHeld(expanded);
  const toggle = useCallback((callId: string) => {
    setHeld(({ ids, ...rest }) => {
      const next = new Set(ids);
      if (!next.delete(callId)) next.add(callId);
      return { ...rest, ids: next };
    });
  }, []);
  return [expanded.ids, toggle] as const;
}

interface ExpandedToolCalls {
  transcript: readonly TranscriptItem[];
  ids: ReadonlySet<string>;
}

function withoutGoneCalls(ids: ReadonlySet<string>, transcript: readonly TranscriptItem[]): ReadonlySet<string> {
  if (ids.size === 0) return ids;
  const kept = transcript.flatMap((item) => (item.kind === 'tool' && ids.has(item.callId) ? [item.callId] : []));
  return kept.length === ids.size ? ids : new Set(kept);
}

/** So many rows a virtualised list can measure in passing, without being replaced by the whole one. */
const FEW_ROWS = 80;

export function useIsVirtualized(
  { transcript, items, hasUnreliableHeights }: TimelineModel,
  heights: RowHeights,
  disabled: boolean,
  isSearching: boolean,
): boolean {
  const [wasVirtualized, setWasVirtualized] = useState(false);
  const isPossible = !isSearching && !hasUnreliableHeights && transcript.length > VIRTUALIZATION_THRESHOLD;
  const knowsMost = () => items.filter((item) => !heights.has(item.id)).length <= FEW_ROWS;
  const isVirtualized = isPossible && (!disabled || (wasVirtualized && knowsMost()));
  if (isVirtualized !== wasVirtualized) setWasVirtualized(isVirtualized);
  return isVirtualized;
}
