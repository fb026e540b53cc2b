import {
  getSelectedSession,
  sessionKey,
  type DesktopAppState,
  type SessionRecord,
  type WorkspaceRecord,
} from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';

/** The thread that the page reads and answers. */
export interface SelectedThread {
  session: SessionRecord | undefined;
  /** Empty without a thread. */
  key: string;
  /** Undefined until the timeline of this very thread has arrived. */
  transcript: SelectedTranscript | undefined;
  /** An extension may give the thread another title, even an empty one. */
  title: string;
}

export function selectedThread(
  state: DesktopAppState,
  workspace: WorkspaceRecord | undefined,
  held: SelectedTranscript | undefined,
): SelectedThread {
  const session = getSelectedSession(state) ?? workspace?.sessions[0];
  if (!workspace || !session) return { session: undefined, key: '', transcript: undefined, title: '' };
  const key = sessionKey({ workspaceId: workspace.id, sessionId: session.id });
  return {
    session,
    key,
    transcript: held?.workspaceId === workspace.id && held.sessionId === session.id ? held : undefined,
    title: state.sessionExtensionUiBySession[key]?.title ?? session.title,
  };
}
