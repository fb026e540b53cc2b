/*
 * Holds one desktop state and a map of transcripts, and pushes an event to the page when either
 * changes. State updates funnel through `change` into `replace`, which numbers and announces them;
 * transcripts go through `changeTranscript` and leave the revision alone. A run ties both
 * together: a timer appends words to the transcript, while the session record says running until
 * `stopRun` sets it idle.
 */
import { changed, type Changes } from '../../common/changed.ts';
import type { ComposerAttachment } from '../../common/composer.ts';
import type { DesktopEvents } from '../../common/desktop-requests.ts';
import type { CaseEvents } from '../../common/requests/case.ts';
import {
  sessionKey,
  type DesktopAppState,
  type SessionRecord,
  type SessionRef,
  type WorkspaceRecord,
} from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import type { SampleDesk } from './sample-cases.ts';

/** Tells the page something, and answers what its listeners return. */
export type PushEvent = <Name extends keyof DesktopEvents | keyof CaseEvents>(
  name: Name,
  payload: (DesktopEvents & CaseEvents)[Name],
) => unknown[];

export type FakeState = ReturnType<typeof createFakeState>;

interface FakeStateOptions {
  desk: SampleDesk;
  /** Milliseconds between two pieces of a streamed answer. */
  pace: number;
  push: PushEvent;
}

/** The main process's state and timelines in memory, and threads that seem to work. Every change is told to the page. */
export function createFakeState({ desk, pace, push }: FakeStateOptions) {
  let { state } = desk;
  // One counter serves all kinds, so the first run gets `answer-1` and then `prompt-2`.
  let ids = 0;
  const nextId = (kind: string) => `${kind}-${++ids}`;
  // A map of its own, so that setting a transcript does not alter the record in `desk`.
  const transcripts = new Map(Object.entries(desk.transcripts));

  const selected = (): SessionRef => ({ workspaceId: state.selectedWorkspaceId, sessionId: state.selectedSessionId });

  // Null means that no session is selected; a selected session without a transcript gives an empty
  // list.
  const selectedTranscript = () =>
    state.selectedSessionId ? { ...selected(), transcript: transcripts.get(sessionKey(selected())) ?? [] } : null;

  /** What any action of the main process does: replace the state, raise the revision, tell the page. */
  const replace = (next: DesktopAppState): DesktopAppState => {
    // The key must be taken before `state` is replaced, or a moved selection could not be noticed.
    // The page hears of the new state first and then, if the selection moved, of the transcript
    // that belongs to it.
    const shown = sessionKey(selected());
    state = { ...next, revision: state.revision + 1 };
    push('onStateChanged', state);
    if (sessionKey(selected()) !== shown) push('onSelectedTranscriptChanged', selectedTranscript());
    return state;
  };

  const change = (changes: Partial<DesktopAppState>): DesktopAppState => {
    // An earlier error disappears with the next change unless `changes` brings a new one. Callers
    // of `replace` get no such clearing.
    const { lastError: _overcome, ...before } = state;
    return replace({ ...before, ...changes });
  };

  const changeWorkspace = (id: string, update: (workspace: WorkspaceRecord) => WorkspaceRecord) =>
    change({ workspaces: state.workspaces.map((one) => (one.id === id ? update(one) : one)) });

  const changeSession = (ref: SessionRef, changes: Changes<SessionRecord>) =>
    changeWorkspace(ref.workspaceId, (owner) => ({
      ...owner,
      sessions: owner.sessions.map((one) => (one.id === ref.sessionId ? changed(one, changes) : one)),
    }));

  const changeTranscript = (
    ref: SessionRef,
    update: (items: readonly TranscriptItem[]) => readonly TranscriptItem[],
  ) => {
    // A session without a transcript starts from an empty list. Changes to a session that is not
    // selected are stored silently and reach the page once it is selected.
    transcripts.set(sessionKey(ref), update(transcripts.get(sessionKey(ref)) ?? []));
    if (sessionKey(ref) === sessionKey(selected())) push('onSelectedTranscriptChanged', selectedTranscript());
  };

  // Timers by session key. An entry here is what `isRunning` goes by, not the status in the
  // session record.
  const running = new Map<string, ReturnType<typeof setInterval>>();

  // Works without a timer too, since clearing an undefined interval does nothing. That covers a
  // session that the sample desk merely marks as running.
  const stopRun = (ref: SessionRef) => {
    clearInterval(running.get(sessionKey(ref)));
    running.delete(sessionKey(ref));
    return changeSession(ref, { status: 'idle', runningSince: undefined, updatedAt: new Date().toISOString() });
  };

  /** A thread at work: the prompt appears, then an answer word by word. */
  const run = (ref: SessionRef, prompt: string, attachments: readonly ComposerAttachment[] = []) => {
    const createdAt = new Date().toISOString();
    const message = { kind: 'message', createdAt } as const;
    // Drawn before the items are made, because each tick finds the growing answer by this id.
    const answer = nextId('answer');
    // Splits behind each space and keeps it with its word ('This ', 'answer ', ...), so that
    // joining the pieces gives back the exact text.
    const words = `This answer comes from the test bench. You wrote: ${prompt}`.split(/(?<= )/);
    // Both items go in at once, the answer still empty. Spreading the 0 of an empty attachment
    // list adds no field.
    changeTranscript(ref, (items) => [
      ...items,
      {
        ...message,
        id: nextId('prompt'),
        role: 'user',
        text: prompt,
        ...(attachments.length && { attachments: attachments.map(({ id: _id, ...attachment }) => attachment) }),
      },
      { ...message, id: answer, role: 'assistant', text: '' },
    ]);
    running.set(
      sessionKey(ref),
      setInterval(() => {
        const word = words.shift();
        // The run ends one tick after the last word: five pieces take six ticks.
        if (word === undefined) {
          stopRun(ref);
          return;
        }
        changeTranscript(ref, (items) =>
          items.map((item) =>
            item.id === answer && item.kind === 'message' ? { ...item, text: item.text + word } : item,
          ),
        );
      }, pace),
    );
    // Returned before the first word arrives, as the timer cannot fire until this call is over.
    return changeSession(ref, { status: 'running', runningSince: createdAt, preview: prompt });
  };

  return {
    getState: () => state,
    nextId,
    selected,
    selectedTranscript,
    transcriptOf: (ref: SessionRef) => transcripts.get(sessionKey(ref)) ?? [],
    replace,
    change,
    changeWorkspace,
    changeSession,
    changeTranscript,
    isRunning: (ref: SessionRef) => running.has(sessionKey(ref)),
    run,
    stopRun,
    /** Ends runs that are still going on. */
    dispose: () => running.forEach((timer) => clearInterval(timer)),
  };
}
