import {
  getSelectedSession,
  sessionKey,
  type DesktopAppState,
  type SessionRecord,
  type WorkspaceRecord,
} from '../../common/state.ts';
import type { SelectedTranscript, TranscriptItem } from '../../common/transcript.ts';

/** The thread that the page reads and answers. */
export interface SelectedThread {
  session: SessionRecord | undefined;
  /** Empty without a thread. */
  key: string;
  /** Undefined until the timeline of this very thread has arrived. */
  transcript: SelectedTranscript | undefined;
  /** Instead of the timeline, why it can't be read. */
  failure: readonly TranscriptItem[] | undefined;
  /** An extension may give the thread another title, even an empty one. */
  title: string;
}

export function selectedThread(
  state: DesktopAppState,
  workspace: WorkspaceRecord | undefined,
  held: SelectedTranscript | undefined,
): SelectedThread {
  const session = getSelectedSession(state) ?? workspace?.sessions[0];
  if (!workspace || !session)
    return { session: undefined, key: '', transcript: undefined, failure: undefined, title: '' };
  const key = sessionKey({ workspaceId: workspace.id, sessionId: session.id });
  const transcript = held?.workspaceId === workspace.id && held.sessionId === session.id ? held : undefined;
  return {
    session,
    key,
    transcript,
    failure: transcript || !state.lastError ? undefined : failureRow(state.lastError),
    title: state.sessionExtensionUiBySession[key]?.title ?? session.title,
  };
}

let lastFailure: readonly TranscriptItem[] = [];

/** The same list for the same words: the timeline draws a new one anew. */
function failureRow(label: string): readonly TranscriptItem[] {
  const [row] = lastFailure;
  if (row?.kind !== 'activity' || row.label !== label) {
    lastFailure = [{ kind: 'activity', id: 'unreadable', createdAt: '', label, tone: 'error' }];
  }
  return lastFailure;
}
