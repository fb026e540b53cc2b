import type { TranscriptMessage } from '../../common/transcript.ts';
import type { DisplayTimelineItem } from './display-items.ts';

/** How tall the rows of a timeline are, as far as they have been drawn. Whole pixels, by the item's id. */
export class RowHeights {
  private readonly measured = new Map<string, number>();
  private readonly listeners = new Set<() => void>();
  private version = 0;

  has(id: string): boolean {
    return this.measured.has(id);
  }

  of(item: DisplayTimelineItem): number {
    return this.measured.get(item.id) ?? estimateTimelineItemHeight(item);
  }

  readonly record = (id: string, height: number): void => {
    const pixels = Math.max(1, Math.ceil(height));
    if (this.measured.get(id) === pixels) return;
    this.measured.set(id, pixels);
    this.changed();
  };

  /** Forgets the rows that are no longer shown. */
  keepOnly(items: readonly DisplayTimelineItem[]): void {
    const shown = new Set(items.map((item) => item.id));
    const gone = [...this.measured.keys()].filter((id) => !shown.has(id));
    for (const id of gone) this.measured.delete(id);
    if (gone.length > 0) this.changed();
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Rises whenever a height changes. */
  readonly getVersion = (): number => this.version;

  private changed(): void {
    this.version++;
    for (const listener of this.listeners) listener();
  }
}

/** The height a row probably has before it is drawn. */
export function estimateTimelineItemHeight(item: DisplayTimelineItem): number {
  switch (item.kind) {
    case 'turn-marker':
      return 32;
    case 'message':
      return 48 + attachmentsHeight(item) + Math.min(240, 20 * Math.ceil(Math.max(1, item.text.length) / 90));
    case 'tool':
      return 52;
    case 'summary':
      return item.presentation === 'divider' ? 44 : 38;
    default:
      return 38;
  }
}

function attachmentsHeight({ attachments = [] }: TranscriptMessage): number {
  if (attachments.some((attachment) => attachment.kind === 'image')) return 120;
  return attachments.length > 0 ? 56 : 0;
}
