/*
 * Helps tests to check threads: it turns recorded events into short readable lines, builds queued
 * messages and waits for a condition.
 */
import type { SessionEvent, SessionQueuedMessage } from '../types.ts';

/** Events on one line each, streamed text joined, so that a test shows their order. */
export function story(events: readonly SessionEvent[]): string[] {
  // Only deltas that directly follow each other are joined: "Hel" and "lo" give "text Hello", but
  // a tool's start between them leaves two text lines.
  const lines: string[] = [];
  for (const event of events) {
    if (event.type === 'assistantDelta') {
      const last = lines.at(-1);
      if (last?.startsWith('text ')) lines[lines.length - 1] = last + event.text;
      else lines.push(`text ${event.text}`);
    } else if (event.type === 'sessionUpdated' || event.type === 'runCompleted') {
      // An empty queue adds nothing after the status, while a snapshot without one adds " no
      // queue". Two waiting messages a and b give " +a +b".
      lines.push(
        `${event.type} ${event.snapshot.status}${event.snapshot.queuedMessages?.map((message) => ` +${message.text}`).join('') ?? ' no queue'}`,
      );
    } else if (event.type === 'toolStarted') lines.push(`start ${event.toolName}`);
    else if (event.type === 'toolFinished') lines.push(`end ${event.success}`);
    else if (event.type === 'queuedMessageStarted') lines.push(`queued ${event.message.id} ${event.message.text}`);
    else if (event.type === 'runFailed') lines.push(`failed ${event.error.message}`);
    else if (event.type === 'hostUiRequest' && event.request.kind === 'notify')
      lines.push(`notice ${event.request.message}`);
    else lines.push(event.type);
  }
  return lines;
}

/**
 * The id is derived from the text, so a test can name it in advance; two messages with equal text
 * share one id.
 */
export function queued(text: string, mode: SessionQueuedMessage['mode'] = 'followUp'): SessionQueuedMessage {
  const now = new Date().toISOString();
  return { id: `id-${text}`, mode, text, createdAt: now, updatedAt: now };
}

/**
 * Checks before it waits, so a condition that already holds costs no delay. Otherwise it looks
 * again about every 2 ms and throws after 5 seconds.
 */
export async function until(condition: () => boolean): Promise<void> {
  const limit = Date.now() + 5000;
  while (!condition()) {
    if (Date.now() > limit) throw new Error('What the test waits for did not happen.');
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}
