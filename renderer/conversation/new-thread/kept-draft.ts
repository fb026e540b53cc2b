import type { ComposerAttachment } from '../../../common/composer.ts';
import { readStoredRecord, removeStorage, writeStorage } from '../../ui/page-storage.ts';
import { holdForWindow } from '../../ui/window-lock.ts';
import { restoredDraftAttachments } from './graph-restart-drafts.ts';
import type { NewThreadDraft } from './use-new-thread-controller.ts';

const PREFIX = 'corvelane:new-conversation:v1:';

type KeptDraft = Pick<NewThreadDraft, 'rootWorkspaceId' | 'environment' | 'prompt' | 'attachments'>;

/**
 * Where this window keeps what is written for a new thread. A lock that ends with the window tells whose draft is whose:
 * a window that opens takes up what a closed one has left, the latest first, and none that is still being written.
 */
export async function claimDraftPlace(): Promise<string> {
  const left = Object.keys(localStorage)
    .filter((key) => key.startsWith(PREFIX))
    .toSorted((one, other) => savedAt(other) - savedAt(one));
  for (const key of left) if (await holdForWindow(key)) return key;
  const key = PREFIX + crypto.randomUUID();
  await holdForWindow(key);
  return key;
}

export function readKeptDraft(key: string): KeptDraft | undefined {
  const stored = readStoredRecord(key);
  if (!stored) return undefined;
  const { rootWorkspaceId, environment, prompt, attachments } = stored;
  return {
    rootWorkspaceId: typeof rootWorkspaceId === 'string' ? rootWorkspaceId : '',
    environment: environment === 'worktree' ? 'worktree' : 'local',
    prompt: typeof prompt === 'string' ? prompt : '',
    attachments: restoredDraftAttachments(Array.isArray(attachments) ? attachments : []).attachments,
  };
}

export function keepDraft(key: string, { rootWorkspaceId, environment, prompt, attachments }: KeptDraft): void {
  if (!prompt.trim() && attachments.length === 0) {
    removeStorage(key);
    return;
  }
  const write = (kept: KeptDraft['attachments']) =>
    writeStorage(key, JSON.stringify({ rootWorkspaceId, environment, prompt, attachments: kept, savedAt: Date.now() }));
  // What is shown of many photographs may be more than the storage takes; their names are enough.
  const named = () => attachments.map((one) => (one.kind === 'image' && one.picture ? { ...one, data: '' } : one));
  if (!write(attachments) && !write(named())) write(attachments.filter(({ kind }) => kind === 'file'));
}

/** The names of all pictures that are written for new threads, in this window, another, or one that was closed. */
export function picturesInKeptDrafts(): string[] {
  return Object.keys(localStorage)
    .filter((key) => key.startsWith(PREFIX))
    .flatMap((key) => picturesOf(readKeptDraft(key)?.attachments ?? []));
}

export function picturesOf(attachments: readonly ComposerAttachment[]): string[] {
  return attachments.flatMap((one) => (one.kind === 'image' && one.picture ? [one.picture] : []));
}

function savedAt(key: string): number {
  return Number(readStoredRecord(key)?.['savedAt']) || 0;
}
