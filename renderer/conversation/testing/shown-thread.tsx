/*
 * Draws a conversation timeline and a composer into the document with a React root of their own
 * and returns a handle to drive them. The handle keeps the current props in `shown`; a change is
 * merged into them and drawn at once. While rendering, `Thread` passes the result of the scroll
 * hook out to the handle, so what is read there belongs to the latest drawing.
 */
import { useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { flushSync } from 'react-dom';
import type { AppView, SessionRecord } from '../../../common/state.ts';
import type { TranscriptItem } from '../../../common/transcript.ts';
import '../../styles/index.css';
import { ConversationTimeline, type ConversationTimelineProps } from '../conversation-timeline.tsx';
import { useThreadSearch } from '../use-thread-search.ts';
import { useTimelineScroll } from '../use-timeline-scroll.ts';

export type TimelineActions = Pick<
  ConversationTimelineProps,
  'onOpenWorkspaceFile' | 'onViewFileInDiff' | 'onRevealWorkspaceFile' | 'onForkFromMessage'
>;

interface ShownThread {
  /** One of its own each time, unless the page is to know the thread from before. */
  workspaceId?: string;
  /**
   * Empty when no thread is selected: there is then no session, and its key is empty too.
   */
  id: string;
  /** Missing while it loads. */
  transcript: readonly TranscriptItem[] | undefined;
  view?: AppView;
  width?: number;
  draft?: string;
  actions?: TimelineActions;
}

let projects = 0;

/** A timeline above a composer in a pane of known size, joined as the page joins them. */
export function showThread(first: ShownThread) {
  const container = document.createElement('div');
  document.body.append(container);
  const root = createRoot(container);
  let shown = { workspaceId: `case-${++projects}`, ...first };
  const tools = { scroll: undefined as ReturnType<typeof useTimelineScroll> | undefined };
  // `root.render` alone would only schedule the drawing. With `flushSync` the page is up to date
  // on return, and `tools.scroll` is filled before the handle is given out.
  const draw = () => flushSync(() => root.render(<Thread {...shown} onTools={(scroll) => (tools.scroll = scroll)} />));
  draw();
  return {
    get pane() {
      return container.querySelector<HTMLElement>('.timeline-pane')!;
    },
    get scroll() {
      return tools.scroll!;
    },
    // A key left out keeps its value, but `transcript: undefined` puts the thread back to loading.
    show(changes: Partial<ShownThread>) {
      shown = { ...shown, ...changes };
      draw();
    },
    add(...items: TranscriptItem[]) {
      this.show({ transcript: [...(shown.transcript ?? []), ...items] });
    },
    /** The last message goes on. */
    write(text: string) {
      const items = shown.transcript ?? [];
      const last = items.at(-1);
      // List and message are copied, not changed, so that React is given new values. If the last
      // item isn't a message, nothing is drawn.
      if (last?.kind === 'message')
        this.show({ transcript: [...items.slice(0, -1), { ...last, text: last.text + text }] });
    },
    remove() {
      root.unmount();
      container.remove();
    },
  };
}

function Thread(props: ShownThread & { onTools: (scroll: ReturnType<typeof useTimelineScroll>) => void }) {
  const { workspaceId = '', id, transcript, view = 'threads', width = 700, draft = '', actions, onTools } = props;
  const paneRef = useRef<HTMLDivElement>(null);
  const composerRef = useRef<HTMLTextAreaElement>(null);
  const scroll = useTimelineScroll({
    selectedSessionKey: id && `${workspaceId}:${id}`,
    activeTranscript: transcript ?? [],
    selectedSession: id ? ({ id } as SessionRecord) : undefined,
    selectedTranscriptForSession: transcript && { workspaceId, sessionId: id, transcript },
    activeView: view,
    composerRef,
    composerDraft: draft,
  });
  const search = useThreadSearch(paneRef, scroll.handleTimelineNavigation);
  onTools(scroll);
  // The hooks above run in every view, as React demands the same ones each time. So their state
  // lives on while the pane is off the page.
  if (view !== 'threads') return null;
  return (
    <div style={{ display: 'flex', width, height: 600, containerName: 'assistant', containerType: 'inline-size' }}>
      <div className="thread has-prompt-rail" onKeyDown={scroll.handlePageKey}>
        <header />
        <ConversationTimeline
          transcript={transcript ?? []}
          isTranscriptLoading={!transcript}
          timelinePaneRef={paneRef}
          {...scroll.timeline}
          threadSearch={search}
          {...actions}
        />
        <div className="composer-editor">
          <textarea ref={composerRef} value={draft} readOnly />
        </div>
        <button type="button" style={{ justifySelf: 'start' }} onClick={search.open}>
          Find
        </button>
      </div>
    </div>
  );
}

/** Prompts and answers in turn, some of several lines. */
export function messages(count: number, prefix = 'm'): TranscriptItem[] {
  return Array.from({ length: count }, (_, index) =>
    message(`${prefix}${index}`, index % 2 === 0 ? 'user' : 'assistant'),
  );
}

export function message(id: string, role: 'user' | 'assistant' = 'assistant', text = words(id)): TranscriptItem {
  return { kind: 'message', id, role, text, createdAt: '2026-01-01T10:00:00.000Z' };
}

/**
 * The id alone settles the length, from no sentence to four, so texts differ in height yet are the
 * same on each run. For 'm0' it is (2 * 7 + 48) % 5 = 2 sentences, for 'm3' none.
 */
function words(id: string): string {
  return `${id} ${'The notice gives five days and does not say which door. '.repeat((id.length * 7 + id.charCodeAt(id.length - 1)) % 5)}`;
}

/**
 * Each frame is asked for only after the one before has come; a count of 0 waits for none.
 */
export const frames = async (count: number): Promise<void> => {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
};
