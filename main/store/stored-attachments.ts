/*
 * Keeps a draft's attachments in two places: files in the list of `attachmentStore`, pictures one
 * by one in `halfWritten`. Writing compares what is attached with the pictures already kept,
 * passes on the differences, and writes the list last. Reading joins both again by putting
 * pictures back at their remembered places. Entries that can't be read are left out and reported
 * as a diagnostic.
 */
import type { ComposerAttachment, ComposerImageAttachment } from '../../common/composer.ts';
import { isRecord } from '../../common/read-json.ts';
import { cloneComposerAttachments } from './composer-conversions.ts';
import { PARTLY_DAMAGED } from './json-file-store.ts';
import type { DesktopAppStore } from './store.ts';

/**
 * What is attached to a thread's draft, by session key. Files are named in one list, as in every version. Pictures are kept
 * one by one: earlier versions don't know how they are named now, and leave them out when they save the list.
 */
const picturesOf = (key: string) => `attached:${key}`;

interface KeptPicture {
  readonly attachment: ComposerImageAttachment;
  /** Its place among all that is attached. */
  readonly order: number;
}

export async function writeAttachments(
  store: DesktopAppStore,
  key: string,
  attachments: readonly ComposerAttachment[],
): Promise<void> {
  const place = picturesOf(key);
  const { words } = await store.halfWritten.read(place);
  const changes: Record<string, KeptPicture | null> = {};
  for (const id of Object.keys(words)) if (!attachments.some((one) => one.id === id)) changes[id] = null;
  // New places start above the highest kept one: with kept orders 0 and 2, a new picture at index
  // 1 gets order 3; with none kept it gets 1.
  let next = Math.max(-1, ...picturesIn(words).map(({ order }) => order)) + 1;
  for (const [index, attachment] of attachments.entries()) {
    if (attachment.kind === 'file' || attachment.id in words) continue;
    next = Math.max(next, index) + 1;
    changes[attachment.id] = { attachment: withoutCopy(attachment), order: next - 1 };
  }
  await store.halfWritten.change(place, changes);
  await store.halfWritten.save(place);
  await store.attachmentStore.write(
    key,
    attachments.filter(({ kind }) => kind === 'file'),
  );
}

export async function readAttachments(
  store: DesktopAppStore,
  key: string,
): Promise<{ attachments: readonly ComposerAttachment[]; isOfEarlierVersion: boolean }> {
  const stored = await store.attachmentStore.read(key);
  const listed = Array.isArray(stored) ? cloneComposerAttachments(stored) : [];
  const { words } = await store.halfWritten.read(picturesOf(key));
  const pictures = picturesIn(words);
  // Nothing stored is no damage; a list that lost entries while it was read is.
  const isWhole = stored === undefined || (Array.isArray(stored) && stored.length === listed.length);
  if (!isWhole || pictures.length < Object.keys(words).length)
    store.addDiagnostics([{ scope: 'application', message: PARTLY_DAMAGED }]);
  // Going from the lowest order up keeps the places right: files a, b and pictures of order 1 and
  // 5 give a, picture, b, picture, since a place past the end means the end. For an id found in
  // both places the list wins.
  const attachments = pictures
    .filter(({ attachment }) => !listed.some(({ id }) => id === attachment.id))
    .toSorted((one, other) => one.order - other.order)
    .reduce((all, { attachment, order }) => all.toSpliced(order, 0, attachment), listed);
  return { attachments, isOfEarlierVersion: listed.some(({ kind }) => kind === 'image') };
}

export async function removeAttachments(store: DesktopAppStore, key: string): Promise<void> {
  await writeAttachments(store, key, []);
  await store.attachmentStore.remove(key);
}

/** What the windows are shown of a picture lies beside it. */
function withoutCopy(image: ComposerImageAttachment): ComposerImageAttachment {
  return image.picture === undefined ? image : { ...image, data: '' };
}

function picturesIn(words: Readonly<Record<string, unknown>>): KeptPicture[] {
  return Object.values(words).flatMap((value) => {
    const [attachment] = isRecord(value) ? cloneComposerAttachments([value['attachment']]) : [];
    // Left out here, an unreadable entry makes the result shorter than `words`, which is how
    // `readAttachments` notices it.
    if (!isRecord(value) || attachment?.kind !== 'image') return [];
    return [{ attachment, order: Number(value['order']) || 0 }];
  });
}
