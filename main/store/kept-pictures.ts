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

/** When the start is over, and whoever opened the program has begun to work. */
const FIRST_TIDY_MS = 60_000;
const TIDY_EVERY_MS = 12 * 60 * 60_000;

/** Looks now and then for pictures that nobody needs any more, until the function that it returns is called. */
export function keepPicturesTidy(store: DesktopAppStore): () => void {
  const tidy = () => {
    timer = setTimeout(tidy, TIDY_EVERY_MS).unref();
    tidyPictures(store).catch((error: unknown) => console.error('[app-store] pictures could not be tidied', error));
  };
  let timer = setTimeout(tidy, FIRST_TIDY_MS).unref();
  return () => clearTimeout(timer);
}

/** A picture stays as long as anything half-written, a waiting message or a thread names it. */
async function tidyPictures(store: DesktopAppStore): Promise<void> {
  const halfWritten = JSON.stringify(await store.halfWritten.readAll());
  const named = new Set(halfWritten.match(/[0-9a-f]{64}/g));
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
