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

interface Output {
  /** What there was when the panel was last asked for. It has been drawn before. */
  old: string;
  since: TerminalReplay;
}

/** What output changes. It comes far too fast to draw the panel anew for it. */
interface LiveOutput {
  outputs: ReadonlyMap<string, Output>;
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
  const live = useRef<LiveOutput>({ outputs: new Map(), shown: undefined, size: undefined });
  const isMounted = useRef(false);
  /** The address of a pressed link that says something else: it is shown before it opens. */
  const [namedLink, setNamedLink] = useState<string>();

  const take = (answer: TerminalRootSnapshot | null) => {
    if (!isMounted.current) return;
    setProblem('');
    const sessions = answer?.sessions ?? [];
    live.current.outputs = new Map(sessions.map(({ id, replay }) => [id, { old: replay, since: emptyTerminalReplay }]));
    // The output lies beside the state.
    setPanel(answer ? { ...answer, sessions: sessions.map((session) => ({ ...session, replay: '' })) } : undefined);
    if (!answer) onLastClosed();
  };
  const request = (asked: Promise<TerminalRootSnapshot | null>) =>
    asked.then(take, (failure: unknown) => setProblem(failureMessage(failure)));
  const openLink = (address: string) => void app.openExternal(address).catch(reportRequest);
  const size = () => live.current.size ?? FIRST_SIZE;

  const requestPanel = useStableCallback(() => request(app.ensureTerminalPanel(workspaceId, scopeId, size())));
  useEffect(() => {
    isMounted.current = true;
    requestPanel().catch(reportRequest);
    return () => void (isMounted.current = false);
  }, [requestPanel]);

  useEffect(() => {
    const append = (terminalId: string, text: string) => {
      const { outputs } = live.current;
      const output = outputs.get(terminalId);
      if (!output) return;
      const since = appendTerminalReplay(output.since, text);
      live.current.outputs = new Map(outputs).set(terminalId, { old: since.truncated ? '' : output.old, since });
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
        longOutputLabel: t('Much output. Its lines can be read one by one.'),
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
        openLink,
        openNamedLink: setNamedLink,
      });
      shown = { id: terminalId, widget };
      live.current.shown = shown;
      const { old = '', since = emptyTerminalReplay } = live.current.outputs.get(terminalId) ?? {};
      const drawn = widget.reset(old);
      widget.write(readTerminalReplay(since));
      await drawn;
      if (isOver) return;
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
    namedLink,
    answerLink: (isWanted: boolean) => {
      if (isWanted && namedLink !== undefined) openLink(namedLink);
      setNamedLink(undefined);
    },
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
        app.restartTerminalSession(terminalId, size()).then(async (answer) => {
          const { shown } = live.current;
          const restarted = answer.sessions.find(({ id }) => id === terminalId);
          if (shown?.id === terminalId) await shown.widget.reset(restarted?.replay ?? '');
          return answer;
        }),
      ),
  };
}
