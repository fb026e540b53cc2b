import { useEffect, useRef } from 'react';
import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import type { DesktopAppState, WorkspaceRecord } from '../../../common/state.ts';
import { updateSnapshot, type SetSnapshot } from '../../ui/app-state.tsx';
import { labelsIn } from '../../ui/i18n.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import {
  graphRestartErrorMessage,
  loadGraphRestartDraft,
  restoredDraftAttachments,
  saveGraphRestartDraft,
  type GraphRestartDraft,
} from './graph-restart-drafts.ts';
import type { NewThreadDraft } from './use-new-thread-controller.ts';

interface RestartDraftOptions {
  api: CorvelaneApp;
  snapshot: DesktopAppState;
  setSnapshot: SetSnapshot;
  projects: readonly WorkspaceRecord[];
  /** The draft as it is now. */
  readDraft: () => NewThreadDraft;
  changeDraft: (changes: Partial<NewThreadDraft>) => void;
  /** Shows the surface for the project, as it is. */
  showSurface: (workspaceId: string) => Promise<unknown>;
  onError: (message: string) => void;
  /** Once it is known whether the page goes on with such a draft. */
  onTried: (hasRestored: boolean) => Promise<void>;
}

/**
 * Switching the case graph on takes a restart, which the draft of a new thread would not survive: it lives in the page
 * alone. So it is saved before, and restored once afterwards.
 */
export function useRestartDraft(options: RestartDraftOptions) {
  const draftId = useRef('');
  const isInitiator = useRef(false);
  const hasTried = useRef(false);
  /** An account change makes a restoration in progress somebody else's. */
  const generation = useRef(0);

  const preserveGraphRestartDraft = useStableCallback(
    async (returnToNewThread: boolean, ownerId?: string, ready?: boolean): Promise<void> => {
      const isWorthSaving = () => {
        const { prompt, attachments } = options.readDraft();
        return isInitiator.current || prompt !== '' || attachments.length > 0;
      };
      if (ownerId === undefined && !isWorthSaving()) return;
      // When the window just closes, a failure to ask is no reason to stay open: no restart is known to be near.
      const asked = window.legalApp?.getGraphActivationStatus();
      const status = await (ownerId === undefined ? asked?.catch(() => undefined) : asked);
      if (!status) return;
      if (ownerId !== undefined && ownerId !== status.ownerId)
        throw new Error('Account changed before saving the restart draft. Retry in the current account.');
      if (ownerId === undefined && !status.needsRestart) return;

      const { rootWorkspaceId, ...draft } = options.readDraft();
      if (!rootWorkspaceId) return;
      if (ownerId !== undefined) isInitiator.current = true;
      if (!isWorthSaving()) return;
      const { selectedWorkspaceId, selectedSessionId } = options.snapshot;
      draftId.current ||= crypto.randomUUID();
      await saveGraphRestartDraft({
        ...draft,
        id: draftId.current,
        ownerId: status.ownerId,
        workspaceId: rootWorkspaceId,
        selectedWorkspaceId,
        selectedSessionId,
        returnToNewThread,
        initiator: isInitiator.current,
        ready: ready === true || status.needsRestart,
        savedAt: Date.now(),
      });
    },
  );

  const restore = useStableCallback(async (): Promise<boolean> => {
    const own = ++generation.current;
    const isAbandoned = () => own !== generation.current;
    const projectIds = options.projects.map(({ id }) => id);
    try {
      // Hardly ever there is one: then nobody needs to be asked.
      if (!(await loadGraphRestartDraft(undefined, projectIds))) return false;
      const ownerNow = async () => (await window.legalApp?.getGraphActivationStatus())?.ownerId;
      const ownerId = await ownerNow();
      for (let hasRestored = false; ; hasRestored = true) {
        const saved = ownerId === undefined ? undefined : await loadGraphRestartDraft(ownerId, projectIds);
        const { prompt, attachments } = options.readDraft();
        if (!saved || isAbandoned() || prompt || attachments.length > 0) return hasRestored;
        if ((await ownerNow()) !== saved.ownerId || isAbandoned()) return hasRestored;

        draftId.current = saved.id;
        const restored = restoredDraftAttachments(saved.attachments);
        options.changeDraft({ ...draftOf(saved), attachments: restored.attachments });
        if (restored.unavailable.length > 0)
          options.onError(missingAttachments(restored.unavailable, options.snapshot.language));
        if (saved.initiator) await showWhatWasShown(saved, options);
        if (!isAbandoned()) await saveGraphRestartDraft({ ...saved, restoredAt: Date.now() });
        // The window that asked for the restart may only say where it stood. One window comes back, and what was written
        // in another one would be missed there.
        if (saved.prompt || saved.attachments.length > 0) return true;
      }
    } catch (error) {
      if (!isAbandoned()) options.onError(graphRestartErrorMessage(error));
      return false;
    }
  });

  const onTried = useStableCallback(options.onTried);
  const hasProjects = options.projects.length > 0;
  useEffect(() => {
    if (!hasProjects || hasTried.current) return;
    hasTried.current = true;
    restore().then(onTried).catch(console.error);
  }, [hasProjects, restore, onTried]);
  useEffect(
    () =>
      window.legalApp?.onAccountChanged(({ ownerChanged }) => {
        if (ownerChanged) generation.current++;
      }),
    [],
  );

  return preserveGraphRestartDraft;
}

function draftOf(saved: GraphRestartDraft): Omit<NewThreadDraft, 'attachments'> {
  const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return {
    rootWorkspaceId: saved.workspaceId,
    environment: saved.environment === 'worktree' ? 'worktree' : 'local',
    prompt: saved.prompt,
    provider: textOf(saved.provider),
    modelId: textOf(saved.modelId),
    thinkingLevel: textOf(saved.thinkingLevel),
  };
}

/** For the window that asked for the restart. */
async function showWhatWasShown(saved: GraphRestartDraft, options: RestartDraftOptions): Promise<void> {
  const { api, snapshot, setSnapshot, showSurface } = options;
  const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = saved;
  if (saved.returnToNewThread) {
    await showSurface(saved.workspaceId);
    return;
  }
  const workspace = snapshot.workspaces.find(({ id }) => id === workspaceId);
  if (workspace?.sessions.some(({ id }) => id === sessionId))
    await updateSnapshot(api, setSnapshot, () => api.selectSession({ workspaceId, sessionId }));
}

function missingAttachments(names: readonly string[], language: DesktopAppState['language']): string {
  return labelsIn(language).l(
    `这些附件未能恢复，请重新添加：${names.join('、')}。原草稿快照仍保留。`,
    `These attachments could not be restored; add them again: ${names.join(', ')}. The original draft snapshot is retained.`,
  );
}
