import type { TranscriptItem } from '../../common/transcript.ts';
import { buildDisplayTimelineItems, type DisplayTimelineItem } from './display-items.ts';
import { buildPromptPreview } from './display.ts';

export interface PromptRailEntry {
  id: string;
  /** Counts the prompts from 1. */
  turnNumber: number;
  preview: string;
}

/** What the timeline shows of a transcript. */
export interface TimelineModel {
  transcript: readonly TranscriptItem[];
  items: readonly DisplayTimelineItem[];
  /** The items once more, in blocks: a long thread is drawn block by block, and only a changed one again. */
  blocks: readonly TimelineBlock[];
  prompts: readonly PromptRailEntry[];
  /** Long messages and attachments are too far from any estimate to leave their rows out of the page. */
  hasUnreliableHeights: boolean;
}

export interface TimelineBlock {
  items: readonly DisplayTimelineItem[];
  /** The row below the block. */
  next: DisplayTimelineItem | undefined;
  /** How many messages, of every role, stand above the block. */
  messagesBefore: number;
}

const LONG_MESSAGE = 2000;
const BLOCK_LENGTH = 50;

/** Parts that say the same as in the previous model are the very same parts, so that nothing is drawn again for them. */
export function readTimeline(transcript: readonly TranscriptItem[], previous?: TimelineModel): TimelineModel {
  const messages = transcript.filter((item) => item.kind === 'message');
  const prompts = messages
    .filter((message) => message.role === 'user')
    .map(({ id, text }, index) => ({ id, turnNumber: index + 1, preview: buildPromptPreview(text) }));
  const items = buildDisplayTimelineItems(transcript, previous?.items);
  return {
    transcript,
    items,
    blocks: cutIntoBlocks(items, previous?.blocks ?? []),
    prompts: previous && areSamePrompts(previous.prompts, prompts) ? previous.prompts : prompts,
    hasUnreliableHeights: messages.some(
      ({ text, attachments }) => text.length > LONG_MESSAGE || Boolean(attachments?.length),
    ),
  };
}

function cutIntoBlocks(items: readonly DisplayTimelineItem[], previous: readonly TimelineBlock[]): TimelineBlock[] {
  const blocks: TimelineBlock[] = [];
  let messagesBefore = 0;
  for (let start = 0; start < items.length; start += BLOCK_LENGTH) {
    const end = start + BLOCK_LENGTH;
    const block = { items: items.slice(start, end), next: items[end], messagesBefore };
    const known = previous[blocks.length];
    blocks.push(known && isSameBlock(known, block) ? known : block);
    messagesBefore += block.items.filter((item) => item.kind === 'message').length;
  }
  return blocks;
}

function isSameBlock(before: TimelineBlock, after: TimelineBlock): boolean {
  return (
    before.next === after.next &&
    before.messagesBefore === after.messagesBefore &&
    before.items.length === after.items.length &&
    before.items.every((item, index) => item === after.items[index])
  );
}

/** Each message's place among the messages of every role, by which the main process knows it. */
export function messageIndexes(items: readonly DisplayTimelineItem[], before = 0): (number | undefined)[] {
  let next = before;
  return items.map((item) => (item.kind === 'message' ? next++ : undefined));
}

function areSamePrompts(before: readonly PromptRailEntry[], after: readonly PromptRailEntry[]): boolean {
  return (
    before.length === after.length &&
    before.every(({ id, preview }, index) => id === after[index]!.id && preview === after[index]!.preview)
  );
}
