import { readStoredRecord, removeStorage, writeStorage } from '../../ui/page-storage.ts';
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
  for (const key of left) if (await hold(key)) return key;
  const key = PREFIX + crypto.randomUUID();
  await hold(key);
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
  // Photographs may be more than the storage takes; the words are not lost with them.
  if (!write(attachments)) write(attachments.filter(({ kind }) => kind === 'file'));
}

function savedAt(key: string): number {
  return Number(readStoredRecord(key)?.['savedAt']) || 0;
}

/** Until the page is gone. False when another window holds it. */
function hold(key: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(key, { ifAvailable: true }, (lock) => {
        resolve(lock !== null);
        return lock && new Promise(() => {});
      })
      .catch(reject);
  });
}
