import { useCallback, useEffect, useRef, useState } from 'react';
import type { Matter, MatterSummary } from '../../common/case.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { useOpenCase } from './open-case.ts';

interface ProjectCaseOptions {
  workspace: WorkspaceRecord;
  /** The lists of the case are seen: its folder is looked through each time they come up, when `shownList` changes. */
  isListed: boolean;
  shownList: string;
  /** A case was taken, for the first time or in place of another. */
  onTaken: (matter: Matter, graphAvailable: boolean) => void;
  /** Another owner's cases are shown from now on. */
  onOwnerChanged: () => void;
}

interface HeldCase {
  graphAvailable: boolean;
  /** Earlier cases with something in them, whose folders are gone: a new project can take one over. */
  earlier: readonly MatterSummary[];
  busy: boolean;
  error: string;
}

const nothing: HeldCase = { graphAvailable: false, earlier: [], busy: false, error: '' };

/** The case of a project: found or made when the panel appears, and kept as the main process has it. */
export function useProjectCase({ workspace, isListed, shownList, onTaken, onOwnerChanged }: ProjectCaseOptions) {
  const { legal } = useRequests();
  const { matter, hold, take: takeAnswer } = useOpenCase();
  const [held, setHeld] = useState(nothing);
  /** Answers count only for the newest load, and only for the case that is shown when they come. */
  const load = useRef(0);
  const caseId = useRef('');
  const lastSync = useRef(0);
  const dismissed = useRef('');
  /** What the last look through the folder ended with: the next one that ends well takes it back. */
  const syncError = useRef('');
  const update = useCallback((changes: Partial<HeldCase>) => setHeld((before) => ({ ...before, ...changes })), []);
  const fail = useCallback((reason: unknown) => update({ error: failureMessage(reason) }), [update]);

  /** No answer that is under way counts any more. */
  const forget = useCallback(() => {
    load.current++;
    caseId.current = '';
  }, []);

  const take = useCallback(
    (answer: Matter) => {
      if (answer.id === caseId.current) takeAnswer(answer);
    },
    [takeAnswer],
  );

  /** Looks through the case's folder. A notice that was dismissed stays away until it says something else. */
  const sync = useCallback(() => {
    const [id, mine] = [caseId.current, ++lastSync.current];
    // Which case it is now is being found out, and its folder is looked through then.
    if (!id) return;
    const ifWanted =
      <Value>(run: (value: Value) => void) =>
      (value: Value) => {
        if (id === caseId.current && mine === lastSync.current) run(value);
      };
    legal.syncFiles(id).then(
      ifWanted((answer) => {
        const told = syncError.current;
        dismissed.current = syncError.current = '';
        if (told) setHeld((before) => (before.error === told ? { ...before, error: '' } : before));
        take(answer);
      }),
      ifWanted((reason) => {
        syncError.current = failureMessage(reason);
        if (syncError.current !== dismissed.current) fail(reason);
      }),
    );
  }, [legal, take, fail]);

  const begin = useStableCallback(() => {
    const mine = ++load.current;
    const isStale = () => mine !== load.current;
    const find = async () => {
      const [found, graphAvailable] = await Promise.all([legal.project(workspace.id), legal.graphAvailable()]);
      if (isStale()) return;
      caseId.current = found.id;
      hold(workspace.id, found);
      update({ graphAvailable });
      onTaken(found, graphAvailable);
      const summaries = await legal.list();
      if (isStale()) return;
      const hasSomething = ({ documents, artifacts }: MatterSummary) => documents + artifacts > 0;
      update({ earlier: summaries.filter((one) => one.id !== found.id && one.isFree && hasSomething(one)) });
      sync();
    };
    update({ error: '' });
    find().catch((reason: unknown) => {
      if (!isStale()) fail(reason);
    });
  });

  const followOwner = useStableCallback(({ ownerChanged }: { ownerChanged: boolean }) => {
    // It comes at every prompt too, while the lawyer is typing here.
    if (!ownerChanged) return;
    forget();
    setHeld(nothing);
    hold(workspace.id, undefined);
    onOwnerChanged();
    begin();
  });

  useEffect(() => {
    const lookAgain = () => (caseId.current ? sync() : begin());
    begin();
    const endings = [legal.onChanged(take), legal.onAccountChanged(followOwner)];
    window.addEventListener('focus', lookAgain);
    return () => {
      forget();
      for (const end of endings) end();
      window.removeEventListener('focus', lookAgain);
    };
    // The case bears the project's name, so a new name is a reason to read it anew.
  }, [workspace.id, workspace.name, legal, begin, sync, take, forget, followOwner]);

  useEffect(() => () => hold(workspace.id, undefined), [hold, workspace.id]);

  const shownId = matter?.id;
  useEffect(() => {
    if (isListed && shownId !== undefined) sync();
  }, [isListed, shownList, shownId, sync]);

  /** Runs what the lawyer asked for. Linking answers another case, which is then shown. */
  const act = useStableCallback(async (action: (id: string) => Promise<Matter>) => {
    const before = caseId.current;
    const isShown = () => caseId.current !== '' && caseId.current === before;
    update({ busy: true, error: '' });
    try {
      const answer = await action(before);
      if (!isShown()) return false;
      const isAnother = answer.id !== before;
      caseId.current = answer.id;
      take(answer);
      if (isAnother) onTaken(answer, held.graphAvailable);
      update({ busy: false });
      return true;
    } catch (reason) {
      if (isShown()) update({ busy: false, error: failureMessage(reason) });
      return false;
    }
  });

  return {
    ...held,
    matter,
    take,
    act,
    fail,
    retry: begin,
    dismiss: () => {
      dismissed.current = held.error;
      update({ error: '' });
    },
  };
}
