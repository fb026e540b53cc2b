/*
 * Draws the terminals of one thread as a bar of tabs and buttons over a single screen. State and
 * requests live in `useTerminals`: a press sends a request, its answer replaces `panel`, and the
 * session named active there decides which screen is mounted. Output doesn't pass through React;
 * `draw` hands an empty element to a widget that writes into it. Focus moving in or out of the
 * section is told to the main process, so that it knows whose keys they are.
 */
import { useEffect, useRef, type FocusEvent } from 'react';
import type { TerminalSessionSnapshot } from '../../common/services.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n, type Translate } from '../ui/i18n.tsx';
import { CloseIcon, MaximizeIcon, MinimizeIcon, PlusIcon, RefreshIcon } from '../ui/icons.tsx';
import { PlacedTabStrip } from '../ui/tab-strip.tsx';
import { clampTerminalHeight, DEFAULT_TERMINAL_HEIGHT } from '../ui/terminal-keys.ts';
import { TerminalHeightHandle } from './terminal-height-handle.tsx';
import { useTerminals } from './use-terminals.ts';

/** Where the terminal stands in the page. */
export interface TerminalPlacement {
  /**
   * Zero counts as not set and gives the default height. Any value is clamped before use.
   */
  height: number;
  /** It fills the page. */
  isTakeover: boolean;
  toggleTakeover: () => void;
  /** Ends a takeover. */
  resize: (height: number) => void;
}

export interface TerminalPanelProps {
  workspace: WorkspaceRecord;
  /** The thread that the terminals belong to. */
  sessionId: string;
  placement: TerminalPlacement;
  /**
   * Called by the hide button, and also when a request is answered with no panel because no
   * terminal is left.
   */
  onHide: () => void;
}

/** The terminals of a thread. Hiding them ends nothing that runs in them. */
export function TerminalPanel(props: TerminalPanelProps) {
  // React keeps a hook's state when only props change, so another thread would briefly show the
  // old one's tabs, problem and size. A new key mounts everything afresh. JSON keeps the two ids
  // apart where plain joining could mix them: "a-b" with "c" and "a" with "b-c" would both give
  // "a-b-c".
  return <ThreadTerminals key={JSON.stringify([props.workspace.id, props.sessionId])} {...props} />;
}

function ThreadTerminals({ workspace, sessionId, placement, onHide }: TerminalPanelProps) {
  const { t } = useI18n();
  const { app } = useRequests();
  const { panel, problem, namedLink, answerLink, draw, create, select, close, restart } = useTerminals(
    workspace.id,
    sessionId,
    onHide,
  );
  const { height, isTakeover, toggleTakeover, resize } = placement;
  // Undefined until the first answer arrives, or if that request fails. Then no screen is drawn
  // and the restart button is disabled, but a new terminal can still be made.
  const active = panel?.sessions.find(({ id }) => id === panel.activeSessionId);

  // While the terminal has the focus, the window's shortcuts are its keys.
  useEffect(() => () => void app.setTerminalFocused(false).catch(reportRequest), [app]);
  const tellFocus = (isFocused: boolean) => app.setTerminalFocused(isFocused).catch(reportRequest);
  // React's blur event bubbles, so this also runs when focus moves between a tab and a button
  // inside the section; that is no leaving. When focus goes to nothing in the page,
  // `relatedTarget` is null, `contains` answers false, and the loss is told.
  const leave = ({ currentTarget, relatedTarget }: FocusEvent) =>
    currentTarget.contains(relatedTarget) ? undefined : tellFocus(false);

  // Eight tabs are wider than most windows.
  const bar = useRef<HTMLElement>(null);
  // Runs after the render that marked the new tab as selected, so the query finds the right one.
  // With "nearest", a tab that is already in full view doesn't move the bar.
  useEffect(() => {
    bar.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [active?.id]);

  // A button without `act` is drawn disabled. The labels are the untranslated texts: they serve as
  // React keys and go through `t` only when drawn.
  const buttons = [
    { label: 'New terminal', Icon: PlusIcon, act: create },
    { label: 'Restart terminal', Icon: RefreshIcon, act: active && (() => restart(active.id)) },
    isTakeover
      ? { label: 'Restore terminal', Icon: MinimizeIcon, act: toggleTakeover }
      : { label: 'Maximize terminal', Icon: MaximizeIcon, act: toggleTakeover },
    { label: 'Hide terminal', Icon: CloseIcon, act: onHide },
  ];

  // The screen is keyed by terminal, so changing tabs disposes one widget and opens another; what
  // was printed meanwhile comes from the kept output. The question about a link depends on
  // `undefined`, not on emptiness, so any address that was pressed gets its question.
  return (
    <section
      className={isTakeover ? 'terminals is-takeover' : 'terminals'}
      style={{ height: clampTerminalHeight(height || DEFAULT_TERMINAL_HEIGHT) }}
      aria-label={t('Terminal')}
      data-corvelane-terminal="true"
      onFocus={() => tellFocus(true)}
      onBlur={leave}
    >
      <TerminalHeightHandle onResize={resize} />
      <header ref={bar} className="pane-header terminal-bar">
        <PlacedTabStrip
          className="tabs"
          label={t('Terminal sessions')}
          selected={active?.id}
          onSelect={(id) => void select(id).catch(reportRequest)}
          tabs={(panel?.sessions ?? []).map((session) => {
            // Worked out once, so that the tab, its tooltip and the name of its close button
            // agree, as in "Terminal 2" and "Close Terminal 2".
            const title = shownTitle(session, t);
            return {
              id: session.id,
              className: 'tab',
              place: { className: 'terminal-tab' },
              title,
              children: <TerminalTab session={session} title={title} />,
              beside: (
                <button
                  type="button"
                  className="button is-quiet is-icon is-small"
                  aria-label={t('Close {item}', { item: title })}
                  onClick={() => close(session.id)}
                >
                  <CloseIcon />
                </button>
              ),
            };
          })}
        />
        <span className="terminal-actions">
          {buttons.map(({ label, Icon, act }) => (
            <button
              key={label}
              type="button"
              className="button is-quiet is-icon is-small"
              title={t(label)}
              aria-label={t(label)}
              disabled={!act}
              onClick={() => act?.()}
            >
              <Icon />
            </button>
          ))}
        </span>
      </header>
      {problem && (
        <p className="terminal-problem error-text" role="alert">
          {t(problem)}
        </p>
      )}
      <div className="terminal-body">{active && <TerminalScreen key={active.id} id={active.id} draw={draw} />}</div>
      {namedLink !== undefined && <LinkQuestion address={namedLink} answer={answerLink} />}
    </section>
  );
}

/**
 * Has an entry for each status a session can have. An empty word draws nothing, so a running
 * terminal shows only its dot, while the other two say in words what the colour means.
 */
const statuses = {
  running: { tone: 'tone-active', word: '' },
  exited: { tone: 'tone-planned', word: 'ended' },
  error: { tone: 'tone-error', word: 'did not start' },
} as const;

function TerminalTab({ session, title }: { session: TerminalSessionSnapshot; title: string }) {
  const { t } = useI18n();
  const { tone, word } = statuses[session.status];
  return (
    <>
      <span className={`dot ${tone}`} />
      <span className="one-line">{title}</span>
      {word && <small>{t(word)}</small>}
    </>
  );
}

/** The title that a terminal begins with is ours; any other comes from the program in it. */
function shownTitle({ title }: TerminalSessionSnapshot, t: Translate): string {
  // Only the exact form counts: "Terminal 3" gives "3" and is translated, while "Terminal 3 logs"
  // is shown as it came. The number stays a string, so even "0" passes the test below.
  const number = /^Terminal (\d+)$/.exec(title)?.[1];
  return number ? t('Terminal {number}', { number }) : title;
}

/**
 * Shows the address that would really open, not the text that was pressed. Escape answers like
 * Cancel, and either answer clears the waiting address, which takes the dialog away.
 */
function LinkQuestion({ address, answer }: { address: string; answer: (isWanted: boolean) => void }) {
  const { t } = useI18n();
  return (
    <Dialog
      title={t('Open this address?')}
      description={address}
      onEscape={() => answer(false)}
      actions={
        <>
          <button type="button" className="button" onClick={() => answer(false)}>
            {t('Cancel')}
          </button>
          <button type="button" className="button is-primary" onClick={() => answer(true)}>
            {t('Open in browser')}
          </button>
        </>
      }
    />
  );
}

function TerminalScreen({ id, draw }: { id: string; draw: ReturnType<typeof useTerminals>['draw'] }) {
  const viewport = useRef<HTMLDivElement>(null);
  // The function that `draw` answers becomes the effect's cleanup. It works even while the
  // widget's code is still loading: the late widget is then never opened. React must put no
  // children of its own into this element, since the widget appends its nodes there.
  useEffect(() => (viewport.current ? draw(id, viewport.current) : undefined), [id, draw]);
  return <div className="terminal-screen" ref={viewport} />;
}
