import type { ComposerAttachment, ComposerDraftSyncSource } from '../../common/composer.ts';
import { mergeDrafts } from '../../common/merge-drafts.ts';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { cloneComposerAttachments } from '../store/composer-conversions.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { withKeptImages } from '../store/kept-pictures.ts';
import { ensureComposerAttachmentsLoaded } from '../store/session-loading.ts';
import { withSessionError } from '../store/errors.ts';
import { persistComposerAttachments, schedulePersistUiState } from '../store/persistence.ts';
import { allocateComposerDraftSyncNonce, resolveComposerDraft } from '../store/composer-projections.ts';

/** What the user is about to say in a session. */
export interface ComposerContents {
  readonly draft: string;
  readonly attachments: readonly ComposerAttachment[];
}

export const EMPTY_COMPOSER: ComposerContents = { draft: '', attachments: [] };

export function isEmptyComposer({ draft, attachments }: ComposerContents): boolean {
  return !draft && attachments.length === 0;
}

export function composerContentsOf(store: DesktopAppStore, session: SessionRef): ComposerContents {
  const key = sessionKey(session);
  return {
    draft: store.sessions.at(key).draft ?? '',
    attachments: store.sessions.at(key).attachments ?? [],
  };
}

/** Puts something else into the session's composer and saves it. The source tells pages whose typing goes first. */
export async function replaceComposerContents(
  store: DesktopAppStore,
  session: SessionRef,
  contents: ComposerContents,
  source: ComposerDraftSyncSource,
): Promise<void> {
  setComposerContents(store, session, contents, source);
  await saveAttachments(store, session);
}

/** The same without saving the attachments: a crash brings those back that lie on disk. */
export function setComposerContents(
  store: DesktopAppStore,
  session: SessionRef,
  contents: ComposerContents,
  source: ComposerDraftSyncSource,
): void {
  const attachments = cloneComposerAttachments(contents.attachments);
  resolveComposerDraft(store, session.workspaceId, session.sessionId, contents.draft);
  const memory = store.sessions.of(session);
  memory.attachments = attachments;
  // A window that is being typed in merges them, and must not write over what it hasn't heard of.
  if (source === 'remote-persist') memory.typedDraft = contents.draft;
  if (!store.isSelectedSession(session)) return;
  store.changeState({
    composerDraft: contents.draft,
    composerDraftSyncSource: source,
    composerDraftSyncNonce: allocateComposerDraftSyncNonce(store),
    composerAttachments: attachments,
  });
}

export function saveAttachments(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const { attachments = [] } = store.sessions.of(session).contentsAfterEdit();
  return persistComposerAttachments(store, sessionKey(session), attachments);
}

/** What was sent is saved as a draft until the driver has taken it: a crash meanwhile costs no message. */
export async function saveUntilAccepted<Result>(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
  deliver: () => Promise<Result>,
): Promise<Result> {
  const { unacceptedMessages } = store.sessions;
  const message = { key: sessionKey(session), text };
  unacceptedMessages.add(message);
  schedulePersistUiState(store);
  try {
    return await deliver();
  } finally {
    unacceptedMessages.delete(message);
    schedulePersistUiState(store);
  }
}

/** Shows why something was not sent, and gives it back, before what has been written since. It never fails. */
export async function giveBack(
  store: DesktopAppStore,
  session: SessionRef,
  typed: ComposerContents,
  error: unknown,
): Promise<void> {
  try {
    const begun = composerContentsOf(store, session);
    const contents = joinContents(typed, begun);
    // Like another window's words, they are merged with what is being typed.
    await replaceComposerContents(store, session, contents, isEmptyComposer(begun) ? 'state' : 'remote-persist');
    await withSessionError(store, session, error);
  } catch (failure) {
    console.error('[app-store] failed to give back what was not sent', failure);
  }
}

export function joinContents(first: ComposerContents, second: ComposerContents): ComposerContents {
  return {
    draft: [first.draft, second.draft].filter(Boolean).join('\n\n'),
    attachments: [...first.attachments, ...second.attachments],
  };
}

/** What other windows have typed into a draft that its own window sends. */
export function typedByOthers(store: DesktopAppStore, session: SessionRef, leaving: string): ComposerContents {
  return { ...EMPTY_COMPOSER, draft: mergeDrafts(leaving, '', composerContentsOf(store, session).draft) };
}

/**
 * Without a thread the draft is only shown. Several windows may type into one draft, and none hears of the others at once:
 * what this one has changed since `madeFrom` is brought together with what the others have, and the answer tells the result.
 */
export async function updateComposerDraft(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  typed: string,
  madeFrom?: string,
): Promise<DesktopAppState> {
  await store.initialize();
  const before = session ? composerContentsOf(store, session).draft : store.state.composerDraft;
  let draft = typed;
  if (session) {
    const memory = store.sessions.of(session);
    if (madeFrom !== undefined && before === memory.typedDraft) draft = mergeDrafts(madeFrom, typed, before);
    memory.typedDraft = draft;
    resolveComposerDraft(store, session.workspaceId, session.sessionId, draft);
  }
  store.changeState({
    ...(!session || store.isSelectedSession(session) ? { composerDraft: draft } : {}),
    composerDraftSyncSource: 'persist',
    composerDraftSyncNonce: allocateComposerDraftSyncNonce(store),
    // Whoever goes on typing has read what went wrong. A page that only saves the words it was given back has not.
    ...(draft === before ? {} : { lastError: undefined }),
  });
  schedulePersistUiState(store);
  return store.emit();
}

export async function addComposerAttachments(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  added: readonly ComposerAttachment[],
): Promise<DesktopAppState> {
  await store.initialize();
  if (added.length === 0) return store.emit();
  const kept = await withKeptImages(store, added);
  return changeAttachments(store, session, (attachments) => [...attachments, ...kept]);
}

export async function removeComposerAttachment(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  attachmentId: string,
): Promise<DesktopAppState> {
  await store.initialize();
  return changeAttachments(store, session, (attachments) =>
    attachments.filter((attachment) => attachment.id !== attachmentId),
  );
}

async function changeAttachments(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  change: (attachments: readonly ComposerAttachment[]) => readonly ComposerAttachment[],
): Promise<DesktopAppState> {
  if (!session) return store.emit();
  // Attachments of an earlier run may still lie on disk only: a list that doesn't know them would replace them there.
  await ensureComposerAttachmentsLoaded(store, session);
  const attachments = cloneComposerAttachments(change(composerContentsOf(store, session).attachments));
  store.sessions.of(session).attachments = attachments;
  if (store.isSelectedSession(session)) store.changeState({ composerAttachments: attachments });
  await saveAttachments(store, session);
  return store.emit();
}
