import type { DesktopAppState, SessionRecord, WorkspaceRecord } from '../../common/state.ts';

/** As much of a thread's last answer as its row reads. */
const PREVIEW_LENGTH = 400;

const shortened = new WeakMap<object, unknown>();

/**
 * The state as pages are sent it. The preview of a thread is the whole answer, which grows with each streamed word:
 * of that a row shows the beginning, and a list of threads that says the same needn't be drawn again.
 */
export function stateForPages(state: DesktopAppState): DesktopAppState {
  return { ...state, workspaces: remembered(state.workspaces, (all) => all.map(withShortPreviews)) };
}

function withShortPreviews(workspace: WorkspaceRecord): WorkspaceRecord {
  return remembered(workspace, () =>
    workspace.sessions.some(isLong) ? { ...workspace, sessions: workspace.sessions.map(withShortPreview) } : workspace,
  );
}

function withShortPreview(session: SessionRecord): SessionRecord {
  if (!isLong(session)) return session;
  return remembered(session, () => ({ ...session, preview: session.preview.slice(0, PREVIEW_LENGTH) }));
}

const isLong = ({ preview }: SessionRecord) => preview.length > PREVIEW_LENGTH;

/** The same object for the same one, by which pages are told what has changed. */
function remembered<Value extends object>(from: Value, make: (from: Value) => Value): Value {
  const known = shortened.get(from) as Value | undefined;
  if (known) return known;
  const made = make(from);
  shortened.set(from, made);
  return made;
}
