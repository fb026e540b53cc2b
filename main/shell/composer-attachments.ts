import { basename } from 'node:path';
import type { ComposerAttachment } from '../../common/composer.ts';

const SUPPORTED_IMAGE_MIME_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);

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
