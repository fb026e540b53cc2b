/*
 * Converts attachments and queued messages between the composer, where each attachment has an id,
 * and the driver, where it has none. On the way out the ids are dropped; on the way back the
 * previous queue is used to find them again. Attachments of unknown origin are instead checked
 * field by field. The functions build new lists and leave their input as it was.
 */
import { randomUUID } from 'node:crypto';
import type { ComposerAttachment, QueuedComposerMessage } from '../../common/composer.ts';
import type { SessionAttachment } from '../../common/transcript.ts';
import type { SessionQueuedMessage } from '../../runtime-driver/src/types.ts';

/** Attachments as they travel to the driver and stand on message rows. */
export function toSessionAttachments(attachments: readonly ComposerAttachment[]): SessionAttachment[] {
  return attachments.map(({ id: _id, ...attachment }) => attachment);
}

export function toSessionQueuedMessages(messages: readonly QueuedComposerMessage[]): SessionQueuedMessage[] {
  // The message's own id stays, as merging needs it later. An empty attachment list is left out,
  // and merging reads a missing list as empty.
  return messages.map(({ attachments, ...message }) =>
    attachments.length > 0 ? { ...message, attachments: toSessionAttachments(attachments) } : message,
  );
}

/** The queue as the driver reports it, in which known attachments keep their ids. */
export function mergeQueuedComposerMessages(
  previous: readonly QueuedComposerMessage[] = [],
  next: readonly SessionQueuedMessage[] = [],
): QueuedComposerMessage[] {
  // The driver's list decides which messages exist and in what order; a previous message that it
  // lacks is dropped.
  return next.map((message) => {
    const known = previous.find((other) => other.id === message.id);
    return {
      id: message.id,
      text: message.text,
      mode: message.mode,
      attachments: mergeQueuedComposerAttachments(known?.attachments, message.attachments, message.id),
      ...(message.fromAgent && { fromAgent: message.fromAgent }),
      createdAt: message.createdAt,
      updatedAt: message.updatedAt,
    };
  });
}

function mergeQueuedComposerAttachments(
  previous: readonly ComposerAttachment[] = [],
  next: readonly SessionAttachment[] = [],
  messageId: string,
): ComposerAttachment[] {
  return next.map((attachment, index) => {
    // Attachments are matched by position, as the driver's have no id. If A is removed from A and
    // B, B is compared with A, doesn't match and gets a new id.
    const known = previous[index];
    if (known && isSameAttachment(known, attachment)) return known;
    const id = `${messageId}:${attachment.kind}:${index}:${randomUUID()}`;
    // An image without a name is numbered from 1, so the one at index 1 becomes "Image 2".
    return attachment.kind === 'image'
      ? { ...attachment, id, name: attachment.name || `Image ${index + 1}` }
      : { ...attachment, id };
  });
}

/**
 * Compares content as well as name and type, so a different picture or file under the same name
 * doesn't inherit the old id.
 */
function isSameAttachment(known: ComposerAttachment, attachment: SessionAttachment): boolean {
  if (known.name !== attachment.name || known.mimeType !== attachment.mimeType) return false;
  return known.kind === 'image'
    ? attachment.kind === 'image' && known.picture === attachment.picture && known.data === attachment.data
    : attachment.kind === 'file' && known.fsPath === attachment.fsPath && known.sizeBytes === attachment.sizeBytes;
}

/** Reads an attachment from outside: a file, an older version, a page. */
function normalizeComposerAttachment(value: unknown): ComposerAttachment | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  // An entry without a kind is read as an image.
  const { id, kind = 'image', name, mimeType, data, picture, fsPath, sizeBytes } = value as Record<string, unknown>;
  if (typeof id !== 'string' || typeof name !== 'string' || typeof mimeType !== 'string') return undefined;
  if (kind === 'image' && isPictureName(picture))
    return { id, kind, name, mimeType, data: typeof data === 'string' ? data : '', picture };
  // Without a valid picture name, an image needs its data; the unusable name is not copied.
  if (kind === 'image' && typeof data === 'string') return { id, kind, name, mimeType, data };
  if (kind !== 'file' || typeof fsPath !== 'string') return undefined;
  return { id, kind, name, mimeType, fsPath, ...(typeof sizeBytes === 'number' ? { sizeBytes } : {}) };
}

/** A name becomes a path: nothing else may stand there. */
function isPictureName(value: unknown): value is string {
  // Exactly 64 lowercase hex digits, which leaves no room for a separator or a dot.
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/** The valid attachments of a list, with known fields only. */
export function cloneComposerAttachments(attachments: readonly unknown[]): ComposerAttachment[] {
  // An invalid entry is dropped without an error, and the others keep their order.
  return attachments.map(normalizeComposerAttachment).filter((attachment) => attachment !== undefined);
}
