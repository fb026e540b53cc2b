import { useEffect, useRef, useState } from 'react';
import type { TerminalRootSnapshot, TerminalSize } from '../../common/services.ts';
import {
  appendTerminalReplay,
  emptyTerminalReplay,
  readTerminalReplay,
  type TerminalReplay,
} from '../../common/terminal-replay.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { updateSession } from '../ui/terminal-keys.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { TerminalWidget } from './terminal-widget.ts';

const FIRST_SIZE: TerminalSize = { cols: 80, rows: 24 };

/** What output changes. It comes far too fast to draw the panel anew for it. */
interface LiveOutput {
  replays: ReadonlyMap<string, TerminalReplay>;
  /** The terminal that is shown, once its widget has been loaded. */
  shown: { id: string; widget: TerminalWidget } | undefined;
  /** What the service was told last. It belongs to the panel: all of its terminals have it. */
  size: TerminalSize | undefined;
}

/** The terminals of one thread, which run on in the main process while nobody looks. */
export function useTerminals(workspaceId: string, scopeId: string, onLastClosed: () => void) {
  const { app } = useRequests();
  const { t } = useI18n();
  const [panel, setPanel] = useState<TerminalRootSnapshot>();
  const [problem, setProblem] = useState('');
  const live = useRef<LiveOutput>({ replays: new Map(), shown: undefined, size: undefined });
  const isMounted = useRef(false);

  const take = (answer: TerminalRootSnapshot | null) => {
    if (!isMounted.current) return;
    setProblem('');
    const sessions = answer?.sessions ?? [];
    live.current.replays = new Map(
      sessions.map(({ id, replay, truncated }) => [id, { before: replay, recent: '', truncated }]),
    );
    // The output lies beside the state.
    setPanel(answer ? { ...answer, sessions: sessions.map((session) => ({ ...session, replay: '' })) } : undefined);
    if (!answer) onLastClosed();
  };
  const request = (asked: Promise<TerminalRootSnapshot | null>) =>
    asked.then(take, (failure: unknown) => setProblem(failureMessage(failure)));
  const size = () => live.current.size ?? FIRST_SIZE;

  const requestPanel = useStableCallback(() => request(app.ensureTerminalPanel(workspaceId, scopeId, size())));
  useEffect(() => {
    isMounted.current = true;
    requestPanel().catch(reportRequest);
    return () => void (isMounted.current = false);
  }, [requestPanel]);

  useEffect(() => {
    const append = (terminalId: string, text: string) => {
      const { replays } = live.current;
      const replay = replays.get(terminalId);
      if (replay) live.current.replays = new Map(replays).set(terminalId, appendTerminalReplay(replay, text));
    };
    const stops = [
      app.onTerminalData(({ terminalId, data }) => {
        append(terminalId, data);
        const { shown } = live.current;
        if (shown?.id === terminalId) shown.widget.write(data);
      }),
      app.onTerminalExit(({ terminalId, ...ending }) =>
        setPanel((held) => updateSession(held, terminalId, (one) => ({ ...one, ...ending, status: 'exited' }))),
      ),
      app.onTerminalError(({ terminalId, message }) => {
        append(terminalId, `${message}\r\n`);
        setPanel((held) => updateSession(held, terminalId, (one) => ({ ...one, status: 'error' })));
      }),
    ];
    return () => stops.forEach((stop) => stop());
  }, [app]);

  const create = useStableCallback(() => request(app.createTerminalSession(workspaceId, scopeId, size())));

  /** Draws a terminal in its place on the page, until the function it answers is called. */
  const draw = useStableCallback((terminalId: string, viewport: HTMLElement) => {
    let isOver = false;
    let shown: LiveOutput['shown'];
    const open = async () => {
      const { openTerminalWidget } = await import('./terminal-widget.ts');
      if (isOver) return;
      const widget = openTerminalWidget({
        viewport,
        label: t('Terminal'),
        isMac: app.platform === 'darwin',
        onInput: (data) => void app.writeTerminal(terminalId, data).catch(reportRequest),
        onTitle(title) {
          app.setTerminalTitle(terminalId, title).catch(reportRequest);
          const trimmed = title.trim();
          if (trimmed) setPanel((held) => updateSession(held, terminalId, (one) => ({ ...one, title: trimmed })));
        },
        onFit(fitted) {
          const before = live.current.size;
          if (before?.cols === fitted.cols && before.rows === fitted.rows) return;
          live.current.size = fitted;
          app.resizeTerminal(terminalId, fitted).catch(reportRequest);
        },
        onNewTab: () => void create().catch(reportRequest),
        openLink: (address) => void app.openExternal(address).catch(reportRequest),
      });
      shown = { id: terminalId, widget };
      live.current.shown = shown;
      widget.write(readTerminalReplay(live.current.replays.get(terminalId) ?? emptyTerminalReplay));
      // Who goes from tab to tab by the keys stays among them.
      if (!document.activeElement?.matches('[role="tab"]:focus-visible')) widget.focus();
    };
    open().catch((failure: unknown) => setProblem(failureMessage(failure)));
    return () => {
      isOver = true;
      if (live.current.shown === shown) live.current.shown = undefined;
      shown?.widget.dispose();
    };
  });

  return {
    panel,
    problem,
    draw,
    create,
    select: (terminalId: string) => {
      // The press of a tab that is shown already means the terminal in it.
      if (terminalId === live.current.shown?.id) live.current.shown.widget.focus();
      return request(app.setActiveTerminalSession(workspaceId, scopeId, terminalId));
    },
    close: (terminalId: string) => request(app.closeTerminalSession(terminalId)),
    restart: (terminalId: string) =>
      request(
        app.restartTerminalSession(terminalId, size()).then((answer) => {
          const { shown } = live.current;
          const restarted = answer.sessions.find(({ id }) => id === terminalId);
          if (shown?.id === terminalId) shown.widget.reset(restarted?.replay ?? '');
          return answer;
        }),
      ),
  };
}
