import type { ComposerAttachment, ThreadEnvironmentKind } from '../../../common/composer.ts';

/** What was written for a new thread when the application restarted to switch the case graph on. */
export interface GraphRestartDraft {
  id: string;
  ownerId: string;
  workspaceId: string;
  selectedWorkspaceId: string;
  selectedSessionId: string;
  prompt: string;
  attachments: readonly ComposerAttachment[];
  environment: ThreadEnvironmentKind;
  provider?: string | undefined;
  modelId?: string | undefined;
  thinkingLevel?: string | undefined;
  returnToNewThread: boolean;
  /** Saved by the window whose user asked for the restart. */
  initiator: boolean;
  /** Saved while the restart was certain: only then it is restored. */
  ready: boolean;
  savedAt: number;
  restoredAt?: number;
}

const DATABASE = 'corvelane-graph-restart-drafts';
const STORE = 'drafts';

/** Also rethrows what isn't an error object as a plain error, so that its message reaches the user. */
export function graphRestartErrorMessage(failure: unknown): string {
  const message = typeof failure === 'object' && failure !== null && 'message' in failure && failure.message;
  return typeof message === 'string' ? message : String(failure);
}

export function saveGraphRestartDraft(draft: GraphRestartDraft): Promise<void> {
  return withDatabase(
    (database) =>
      new Promise((resolve, reject) => {
        const transaction = database.transaction(STORE, 'readwrite');
        const refuse = (reason: string) => () => reject(transaction.error ?? new Error(reason));
        transaction.oncomplete = () => resolve();
        transaction.onerror = refuse('Could not save the new conversation draft before restarting.');
        transaction.onabort = refuse('Saving the restart draft was interrupted.');
        transaction.objectStore(STORE).put(draft);
      }),
  );
}

/** The owner's draft, or anyone's, to go on with: that of the window which asked for the restart, else the latest. */
export async function loadGraphRestartDraft(
  ownerId: string | undefined,
  workspaceIds: readonly string[],
): Promise<GraphRestartDraft | undefined> {
  const drafts = await loadGraphRestartDrafts();
  return drafts
    .filter((draft) => draft.ready && draft.restoredAt === undefined)
    .filter((draft) => ownerId === undefined || draft.ownerId === ownerId)
    .filter(({ workspaceId }) => workspaceIds.includes(workspaceId))
    .toSorted((left, right) => Number(right.initiator) - Number(left.initiator) || right.savedAt - left.savedAt)[0];
}

export async function loadGraphRestartDrafts(): Promise<readonly GraphRestartDraft[]> {
  const rows = await withDatabase(
    (database) =>
      new Promise<readonly Partial<GraphRestartDraft>[]>((resolve, reject) => {
        const request = database.transaction(STORE).objectStore(STORE).getAll();
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error ?? new Error('Could not read the saved restart draft.'));
      }),
  );
  return rows.filter(isDraft);
}

function isDraft(row: Partial<GraphRestartDraft>): row is GraphRestartDraft {
  return typeof row.id === 'string' && typeof row.prompt === 'string' && Array.isArray(row.attachments);
}

interface RestoredAttachments {
  attachments: readonly ComposerAttachment[];
  /** The names of those that can't be used any more. */
  unavailable: readonly string[];
}

export function restoredDraftAttachments(values: readonly unknown[]): RestoredAttachments {
  return {
    attachments: values.filter(isUsableAttachment),
    unavailable: values
      .filter((value) => !isUsableAttachment(value))
      .map((value) => {
        const name = (value as { name?: unknown } | null | undefined)?.name;
        return typeof name === 'string' ? name : 'Unknown attachment';
      }),
  };
}

function isUsableAttachment(value: unknown): value is ComposerAttachment {
  const { id, name, mimeType, kind, data, picture, fsPath } = (value ?? {}) as Record<string, unknown>;
  if ([id, name, mimeType].some((text) => typeof text !== 'string')) return false;
  if (kind === 'file') return typeof fsPath === 'string' && fsPath.trim() !== '';
  if (kind !== 'image' || !String(mimeType).startsWith('image/') || typeof data !== 'string') return false;
  return typeof picture === 'string' || hasBytes(data);
}

function hasBytes(base64: string): boolean {
  try {
    return atob(base64).length > 0;
  } catch {
    return false;
  }
}

/** Every use has a connection of its own, which ends with it: a window that is left open blocks nobody. */
async function withDatabase<Result>(work: (database: IDBDatabase) => Promise<Result>): Promise<Result> {
  try {
    const database = await openDatabase();
    try {
      return await work(database);
    } finally {
      database.close();
    }
  } catch (failure) {
    throw new Error(graphRestartErrorMessage(failure), { cause: failure });
  }
}

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'id' });
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('Could not open restart draft storage.'));
    request.onblocked = () => {
      // It may still open, when nobody waits for it any more.
      request.onsuccess = () => request.result.close();
      reject(new Error('Restart draft storage is busy. Close other Corvelane windows and retry.'));
    };
  });
}
