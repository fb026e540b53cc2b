import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { ComposerAttachment } from '../../common/composer.ts';

const SUPPORTED_COMPOSER_IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};
const SUPPORTED_IMAGE_MIME_TYPES = new Set(Object.values(SUPPORTED_COMPOSER_IMAGE_TYPES));

/** An image travels with its bytes; any other file stays where it lies and is named by its path. */
export async function readComposerAttachment(filePath: string): Promise<ComposerAttachment> {
  const id = randomUUID();
  const name = basename(filePath);
  const mimeType = SUPPORTED_COMPOSER_IMAGE_TYPES[extname(filePath).toLowerCase()];
  if (mimeType) return { id, kind: 'image', name, mimeType, data: await readFile(filePath, 'base64') };
  const { size: sizeBytes } = await stat(filePath);
  return { id, kind: 'file', name, mimeType: 'application/octet-stream', fsPath: filePath, sizeBytes };
}

/** What a page sends is checked before it is kept; what is wrong is left out. Answers one attachment or none. */
export function validateComposerAttachmentPayload(payload: ComposerAttachment): ComposerAttachment[] {
  if (payload.kind === 'image') {
    const isImage = typeof payload.data === 'string' && SUPPORTED_IMAGE_MIME_TYPES.has(payload.mimeType);
    return isImage ? [payload] : [];
  }
  if (payload.kind !== 'file') return [];
  const texts = [payload.fsPath, payload.name, payload.mimeType];
  const fsPath = texts.every((text) => typeof text === 'string') ? payload.fsPath.trim() : '';
  return fsPath ? [{ ...payload, fsPath, name: payload.name.trim() || basename(fsPath) }] : [];
}
