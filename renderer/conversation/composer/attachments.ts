import type { KeyboardEvent } from 'react';
import type {
  ChosenFile,
  ComposerAttachment,
  ComposerFileAttachment,
  ComposerImageAttachment,
} from '../../../common/composer.ts';
import { fileFormats } from '../../../common/file-formats.ts';
import type { Translate } from '../../ui/i18n.tsx';

const SUPPORTED_COMPOSER_IMAGE_TYPES = Object.entries(fileFormats).flatMap(([extension, format]) =>
  'mimeType' in format ? [{ extension, mimeType: format.mimeType }] : [],
);

const SUPPORTED_COMPOSER_IMAGE_MIME_TYPES: ReadonlySet<string> = new Set(
  SUPPORTED_COMPOSER_IMAGE_TYPES.map(({ mimeType }) => mimeType),
);

const IMAGE_MIME_TYPE_BY_EXTENSION: ReadonlyMap<string, string> = new Map(
  SUPPORTED_COMPOSER_IMAGE_TYPES.map(({ extension, mimeType }) => [extension, mimeType]),
);

/** More takes long to open, and no model sees anything of it. */
const LARGEST_IMAGE_BYTES = 20 * 1024 * 1024;

/** A file of the page, or one that was chosen in the program's own dialog, which names its place on disk. */
export type AttachableFile = ChosenFile | PageFile;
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

export function inferImageMimeType({ name, type = '' }: { name: string; type?: string }): string | undefined {
  if (SUPPORTED_COMPOSER_IMAGE_MIME_TYPES.has(type)) return type;
  const extension = name.slice(name.lastIndexOf('.') + 1);
  return IMAGE_MIME_TYPE_BY_EXTENSION.get(extension.trim().toLowerCase());
}

function isImageFile(file: { name: string; type?: string }): boolean {
  return inferImageMimeType(file) !== undefined;
}

function fileSignature(file: PageFile): string {
  return [file.path ?? '', file.name, file.type, file.size, file.lastModified].join(':');
}

/** One gesture may name the same file more than once. */
function dedupeFiles(files: readonly File[]): readonly File[] {
  const known = new Map<string, File>();
  for (const file of files) {
    const signature = fileSignature(file);
    if (!known.has(signature)) known.set(signature, file);
  }
  return [...known.values()];
}

async function resolveFilePath(file: AttachableFile): Promise<string | undefined> {
  const asked = file instanceof File ? await window.corvelaneApp?.getPathForFile(file) : undefined;
  return file.path?.trim() || asked?.trim() || undefined;
}

export function fileNameFromPath(path: string): string {
  return path.split(/[/\\]+/).at(-1) ?? '';
}

// ---- Attachments ----

/** Nothing when the file can't be attached. */
export function readComposerAttachmentFromFile(file: AttachableFile): Promise<ComposerAttachment | undefined> {
  return isImageFile(file) ? readImageAttachmentFromFile(file) : readFileAttachmentFromFile(file);
}

/** The program opens the image itself where it can: its bytes needn't come through the page. */
async function readImageAttachmentFromFile(file: AttachableFile): Promise<ComposerImageAttachment | undefined> {
  if (isTooLarge(file)) return undefined;
  const name = file.name || 'pasted-image.png';
  const path = await resolveFilePath(file);
  const data = path === undefined && file instanceof Blob ? await readBase64(file) : undefined;
  const source = path === undefined ? data !== undefined && { name, data } : { name, path };
  return (source && (await window.corvelaneApp?.keepImage(source))) || undefined;
}

/** Undefined when the file can't be read. */
function readBase64(file: Blob): Promise<string | undefined> {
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
async function readFileAttachmentFromFile(file: AttachableFile): Promise<ComposerFileAttachment | undefined> {
  const fsPath = await resolveFilePath(file);
  if (!fsPath) return undefined;
  return {
    id: crypto.randomUUID(),
    kind: 'file',
    name: file.name || fileNameFromPath(fsPath) || 'attached-file',
    mimeType: ('type' in file && file.type) || 'application/octet-stream',
    fsPath,
    sizeBytes: file.size,
  };
}

/** Tells about the files that were left out: images for their size, or because they can't be opened, others for want of a place. */
export function describeLeftOut(files: readonly AttachableFile[], t: Translate): string | undefined {
  const say = (sentence: string, some: readonly AttachableFile[]) =>
    some.length > 0 ? [t(sentence, { names: some.map(({ name }) => name).join(', ') })] : [];
  const images = files.filter(isImageFile);
  const sentences = [
    ...say('Images over 20 MB cannot be attached: {names}', images.filter(isTooLarge)),
    ...say(
      'These images are damaged or too large to be opened: {names}',
      images.filter((file) => !isTooLarge(file)),
    ),
    // As those of a mail that is open in another program.
    ...say(
      'These files are not saved on this computer yet, so they cannot be attached: {names}',
      files.filter((file) => !isImageFile(file)),
    ),
  ];
  return sentences.join('\n') || undefined;
}

const isTooLarge = ({ size }: AttachableFile) => size > LARGEST_IMAGE_BYTES;

/** For an `img` element, which looks at the bytes themselves: a small copy may be of another type than its picture. */
export function imageAddress({ mimeType, data }: Pick<ComposerImageAttachment, 'mimeType' | 'data'>): string {
  return `data:${mimeType};base64,${data}`;
}
