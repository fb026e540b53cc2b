import { randomUUID } from 'node:crypto';
import type { ComposerAttachment, ComposerImageAttachment, ImageSource } from '../../common/composer.ts';
import { cloneComposerAttachments } from './composer-conversions.ts';
import type { DesktopAppStore } from './store.ts';

/**
 * The bytes of a picture lie with the driver from the moment it is attached, each in a file of its own. Drafts, queued and
 * sent messages name it, and travel with a small copy for the windows.
 */
export async function keepImage(store: DesktopAppStore, image: ImageSource): Promise<ComposerImageAttachment> {
  const kept = await store.driver.pictures.keep(image);
  return { ...kept, id: randomUUID(), name: image.name };
}

/** For images that come with their bytes. One that can't be opened stays as it is: that is for the model to judge. */
export async function withKeptImages(
  store: DesktopAppStore,
  attachments: readonly ComposerAttachment[],
): Promise<ComposerAttachment[]> {
  const kept: ComposerAttachment[] = [];
  for (const attachment of attachments) {
    if (attachment.kind === 'file' || attachment.picture !== undefined) kept.push(attachment);
    else
      kept.push(
        await keepImage(store, attachment).then(
          (image) => ({ ...image, id: attachment.id }),
          () => attachment,
        ),
      );
  }
  return kept;
}

/** What a draft's file says of its attachments. */
export function attachmentsToStore(attachments: readonly ComposerAttachment[]): object[] {
  return attachments.map((attachment) => {
    if (attachment.kind === 'file' || attachment.picture === undefined) return attachment;
    const { data: _shown, ...named } = attachment;
    return named;
  });
}

/** How often it is looked for pictures that nobody needs; the first time a while after the start. */
const TIDY_EVERY_MS = 12 * 60 * 60_000;

/** A picture stays as long as any draft, waiting message or thread names it. `inNewThreads` are known to pages alone. */
export async function tidyPictures(store: DesktopAppStore, inNewThreads: readonly string[]): Promise<void> {
  if (performance.now() < store.picturesTidiedAt + TIDY_EVERY_MS) return;
  store.picturesTidiedAt = performance.now();
  const named = new Set(inNewThreads);
  const add = (attachments: readonly ComposerAttachment[]) => {
    for (const one of attachments) if (one.kind === 'image' && one.picture) named.add(one.picture);
  };
  for (const key of await store.attachmentStore.listKeys()) {
    const stored = await store.attachmentStore.read(key);
    if (Array.isArray(stored)) add(cloneComposerAttachments(stored));
  }
  const inMemory = store.sessions.collect(({ attachments = [], live }) => [
    ...attachments,
    ...(live.queuedEdit?.restoreAttachments ?? []),
  ]);
  for (const attachments of Object.values(inMemory)) add(attachments);
  await store.driver.pictures.tidy((picture) => named.has(picture));
}

/** As earlier versions wrote a draft's file: with the bytes in it. */
export function holdsBytes(stored: unknown): boolean {
  return Array.isArray(stored) && stored.some((one: { data?: unknown } | null) => one?.data !== undefined);
}

/** What a stored draft names, as it is shown. Bytes that lie in the draft itself are moved out of it. */
export async function storedAttachments(store: DesktopAppStore, stored: unknown): Promise<ComposerAttachment[]> {
  const attachments = Array.isArray(stored) ? cloneComposerAttachments(stored) : [];
  return withKeptImages(
    store,
    attachments.map((attachment) => {
      if (attachment.kind === 'file' || attachment.picture === undefined) return attachment;
      const { picture, mimeType } = attachment;
      return { ...attachment, data: store.driver.pictures.show({ picture, mimeType }).data };
    }),
  );
}
