import type { KeyboardEvent } from 'react';
import type { ComposerAttachment, ComposerFileAttachment, ComposerImageAttachment } from '../../../common/composer.ts';
import type { Translate } from '../../ui/i18n.tsx';

export const SUPPORTED_COMPOSER_IMAGE_TYPES = [
  { extension: 'png', mimeType: 'image/png' },
  { extension: 'jpg', mimeType: 'image/jpeg' },
  { extension: 'jpeg', mimeType: 'image/jpeg' },
  { extension: 'gif', mimeType: 'image/gif' },
  { extension: 'webp', mimeType: 'image/webp' },
] as const;

export const SUPPORTED_COMPOSER_IMAGE_MIME_TYPES: ReadonlySet<string> = new Set(
  SUPPORTED_COMPOSER_IMAGE_TYPES.map(({ mimeType }) => mimeType),
);

export const IMAGE_MIME_TYPE_BY_EXTENSION: ReadonlyMap<string, string> = new Map(
  SUPPORTED_COMPOSER_IMAGE_TYPES.map(({ extension, mimeType }) => [extension, mimeType]),
);

/** An image travels whole with every state until it is sent. */
const LARGEST_IMAGE_BYTES = 20 * 1024 * 1024;

/** Some shells name the place on disk in the file itself. */
type PageFile = File & { readonly path?: string };

// ---- What a gesture brings ----

/** Takes the key when the clipboard holds an image; the ordinary paste follows otherwise. */
export function handleClipboardImageShortcut(
  event: KeyboardEvent,
  readClipboardImage: (() => ComposerImageAttachment | null) | undefined,
  onImage: (image: ComposerImageAttachment) => void,
): boolean {
  const isPaste = (event.metaKey || event.ctrlKey) && !event.shiftKey && event.key.toLowerCase() === 'v';
  const image = isPaste ? readClipboardImage?.() : undefined;
  if (!image) return false;
  event.preventDefault();
  onImage(image);
  return true;
}

export function hasFilesInDataTransfer(transfer: DataTransfer | null | undefined): boolean {
  if (!transfer) return false;
  return transfer.types.includes('Files') || transfer.files.length > 0 || fileItemsOf(transfer).length > 0;
}

export function extractImageFilesFromClipboardData(clipboard: DataTransfer | null | undefined): readonly File[] {
  // An office program copies text with a picture of it. A copied picture has no text beside its markup.
  const isText = clipboard?.getData('text/html') && clipboard.getData('text/plain').trim();
  return isText ? [] : extractFilesFromDataTransfer(clipboard).filter(isImageFile);
}

export function extractFilesFromDataTransfer(transfer: DataTransfer | null | undefined): readonly File[] {
  if (!transfer) return [];
  const files = fileItemsOf(transfer).flatMap((item) => item.getAsFile() ?? []);
  // The file list names the same files again, and a pasted image there with another time, which hides that it is the same.
  return dedupeFiles(files.length > 0 ? files : [...transfer.files]);
}

function fileItemsOf(transfer: DataTransfer): DataTransferItem[] {
  return [...transfer.items].filter(({ kind }) => kind === 'file');
}

// ---- Files ----

export function inferImageMimeType({ name, type }: Pick<File, 'name' | 'type'>): string | undefined {
  if (SUPPORTED_COMPOSER_IMAGE_MIME_TYPES.has(type)) return type;
  const extension = name.slice(name.lastIndexOf('.') + 1);
  return IMAGE_MIME_TYPE_BY_EXTENSION.get(extension.trim().toLowerCase());
}

export function isImageFile(file: Pick<File, 'name' | 'type'>): boolean {
  return inferImageMimeType(file) !== undefined;
}

export function fileSignature(file: PageFile): string {
  return [file.path ?? '', file.name, file.type, file.size, file.lastModified].join(':');
}

/** One gesture may name the same file more than once. */
export function dedupeFiles(files: readonly File[]): readonly File[] {
  const known = new Map<string, File>();
  for (const file of files) {
    const signature = fileSignature(file);
    if (!known.has(signature)) known.set(signature, file);
  }
  return [...known.values()];
}

export async function resolveFilePath(file: PageFile): Promise<string | undefined> {
  return file.path?.trim() || (await window.corvelaneApp?.getPathForFile(file))?.trim() || undefined;
}

export function fileNameFromPath(path: string): string {
  return path.split(/[/\\]+/).at(-1) ?? '';
}

// ---- Attachments ----

/** In the order of the files; without those that can't be read. */
export async function readComposerAttachmentsFromFiles(files: readonly File[]): Promise<readonly ComposerAttachment[]> {
  const read = await Promise.all(
    dedupeFiles(files).map((file) => readComposerAttachmentFromFile(file).catch(() => undefined)),
  );
  return read.filter((attachment) => attachment !== undefined);
}

/** Tells about the images that are left out for their size. */
export function describeTooLargeImages(files: readonly File[], t: Translate): string | undefined {
  const names = dedupeFiles(files)
    .filter((file) => isImageFile(file) && file.size > LARGEST_IMAGE_BYTES)
    .map(({ name }) => name);
  if (names.length === 0) return undefined;
  return t('Images over 20 MB cannot be attached: {names}', { names: names.join(', ') });
}

export function readComposerAttachmentFromFile(file: File): Promise<ComposerAttachment | undefined> {
  return isImageFile(file) ? readImageAttachmentFromFile(file) : readFileAttachmentFromFile(file);
}

export async function readImageAttachmentFromFile(file: File): Promise<ComposerImageAttachment | undefined> {
  const data = file.size > LARGEST_IMAGE_BYTES ? undefined : await readBase64(file);
  if (data === undefined) return undefined;
  return {
    id: crypto.randomUUID(),
    kind: 'image',
    name: file.name || 'pasted-image.png',
    mimeType: inferImageMimeType(file) ?? 'image/png',
    data,
  };
}

/** Undefined when the file can't be read. */
function readBase64(file: File): Promise<string | undefined> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => {
      const address = typeof reader.result === 'string' ? reader.result : '';
      resolve(address.slice(address.indexOf(',') + 1));
    };
    reader.onerror = () => resolve(undefined);
    reader.readAsDataURL(file);
  });
}

/** The file itself stays where it lies; one that lies nowhere, as from a web page, can't be attached. */
export async function readFileAttachmentFromFile(file: File): Promise<ComposerFileAttachment | undefined> {
  const fsPath = await resolveFilePath(file);
  if (!fsPath) return undefined;
  return {
    id: crypto.randomUUID(),
    kind: 'file',
    name: file.name || fileNameFromPath(fsPath) || 'attached-file',
    mimeType: file.type || 'application/octet-stream',
    fsPath,
    sizeBytes: file.size,
  };
}

/** For an `img` element. */
export function imageAddress({ mimeType, data }: Pick<ComposerImageAttachment, 'mimeType' | 'data'>): string {
  return `data:${mimeType};base64,${data}`;
}
