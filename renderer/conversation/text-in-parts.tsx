import { useMemo } from 'react';

/** So many lines stand together. */
export const PART_LINES = 200;

/** How tall a part is until it has been seen. */
export const partStyle = (lines: number) => ({ containIntrinsicHeight: `auto ${lines}lh` });

/**
 * A text of any length with its own lines, for a box that scrolls. In parts the browser lays out only what is in view;
 * reading, marking and copying it are the same.
 */
export function TextInParts({ text }: { text: string }) {
  const parts = useMemo(() => cutIntoParts(text), [text]);
  if (parts.length === 1) return text;
  return parts.map((part, index) => (
    <span key={index} className="text-part" style={partStyle(PART_LINES)}>
      {part}
    </span>
  ));
}

/** Cut behind every so many lines. */
export function cutIntoParts(text: string): string[] {
  const parts: string[] = [];
  let from = 0;
  let lines = 0;
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) {
    if (++lines % PART_LINES > 0) continue;
    parts.push(text.slice(from, end + 1));
    from = end + 1;
  }
  return from < text.length || parts.length === 0 ? [...parts, text.slice(from)] : parts;
}
