/*
 * Draws what stands in for a conversation or above it: the loading card, the banners about
 * projects at startup, and the pages for an empty project and for no project at all. The banners
 * get their diagnostics from the caller, while the last failure is read from the app state.
 * Actions come in as callbacks, except for opening a held project, which is requested from here.
 */
import { useEffect, useRef } from 'react';
import type { StartupDiagnostic } from '../../common/state.ts';
import { reportRequest, useAppState, useRequests } from '../ui/app-state.tsx';
import { sentenceGap, useI18n } from '../ui/i18n.tsx';
import { PlusIcon } from '../ui/icons.tsx';

/** Before the first state has arrived. */
export function LoadingCard() {
  const { t } = useI18n();
  return (
    <main className="page-loading" aria-busy="true">
      <span className="hint">Corvelane</span>
      <h1>{t('Loading conversations')}</h1>
      <p>{t('Opening your projects…')}</p>
    </main>
  );
}

/**
 * Held projects get a banner each, because each needs a button for its own path. The other
 * problems share one banner, which is left out when there are none.
 */
export function StartupDiagnostics({ diagnostics: all }: { diagnostics: readonly StartupDiagnostic[] }) {
  const diagnostics = all.filter(({ scope }) => scope !== 'held');
  return (
    <>
      {diagnostics.length > 0 && <FoundProblems diagnostics={diagnostics} />}
      {all.map((found) => found.scope === 'held' && <HeldProject key={found.workspacePath} {...found} />)}
    </>
  );
}

function HeldProject({ message, workspacePath }: Extract<StartupDiagnostic, { scope: 'held' }>) {
  const { t } = useI18n();
  const { app, change } = useRequests();
  // A click handler doesn't wait for the promise, so a refused request has to be caught here to be
  // reported.
  const open = () => void change(() => app.addWorkspacePath(workspacePath)).catch(reportRequest);
  return (
    <p className="banner startup-diagnostics" role="status">
      <span title={workspacePath}>{t(message)}</span>
      <button type="button" className="button is-small" onClick={open}>
        {t('Open it all the same')}
      </button>
    </p>
  );
}

function FoundProblems({ diagnostics }: { diagnostics: readonly StartupDiagnostic[] }) {
  const { t, language } = useI18n();
  // The space between sentences depends on the language, so it is also put by hand behind the bold
  // one below.
  const gap = sentenceGap(language);
  // A project is named by the last part of its path that isn't empty: "/cases/harbour/" gives
  // "harbour". A path made of separators alone has no such part and is shown whole.
  const sentences = diagnostics.map((diagnostic) =>
    diagnostic.scope === 'workspace'
      ? t('{workspace} is unavailable.', {
          workspace: diagnostic.workspacePath.split(/[/\\]/).findLast(Boolean) ?? diagnostic.workspacePath,
        })
      : t(diagnostic.message),
  );
  // Two projects may bear the same name.
  const places = diagnostics.flatMap((diagnostic) =>
    diagnostic.scope === 'workspace' ? diagnostic.workspacePath : [],
  );
  // The full paths go into the tooltip, one per line. Without a workspace among the problems the
  // joined text is empty, and undefined then leaves the attribute out.
  return (
    <p className="banner startup-diagnostics" role="status" title={places.join('\n') || undefined}>
      <span>
        {diagnostics.some(({ scope }) => scope === 'workspace') && (
          <>
            <strong>{t('Some projects could not be read.')}</strong>
            {gap}
          </>
        )}
        {sentences.join(gap)}
      </span>
    </p>
  );
}

/** A project without any thread. */
export function EmptyProject({ name, onNewThread }: { name: string; onNewThread: () => void }) {
  const { t } = useI18n();
  return (
    <div className="empty is-centred">
      <span className="hint">{t('Project')}</span>
      <h2>{name}</h2>
      <p>{t('Start a conversation about this folder. You will find it in the list on the left.')}</p>
      <LastFailure />
      <button type="button" className="button is-primary" onClick={onNewThread}>
        <PlusIcon />
        {t('New conversation')}
      </button>
    </div>
  );
}

/** What a composer would show, where there is none. */
function LastFailure() {
  const { t } = useI18n();
  // An empty or missing failure draws no banner, so both pages can include this without a check of
  // their own.
  const failure = useAppState((state) => state.lastError);
  return (
    failure && (
      <p className="banner tone-error" role="alert">
        {t(failure)}
      </p>
    )
  );
}

interface NoProjectProps {
  onOpenFolder: () => void;
  onConnectModel: () => void;
}

/** Where everybody begins: with a folder, and a model to ask about it. */
export function NoProject({ onOpenFolder, onConnectModel }: NoProjectProps) {
  const { t } = useI18n();
  const { app } = useRequests();
  // While the runtime isn't known yet this is false, so the button to connect a model is offered
  // unless the models are managed.
  const hasModel = useAppState((state) => state.userRuntime?.providers.some(({ hasAuth }) => hasAuth) ?? false);
  // A first Enter opens the folder.
  const begin = useRef<HTMLButtonElement>(null);
  // Runs after the first drawing and not again, so a later redraw doesn't pull the focus back from
  // where the user has moved it.
  useEffect(() => begin.current?.focus(), []);
  return (
    <div className="empty is-centred">
      <span className="hint">{t('Project')}</span>
      <h2>{t('Open the folder of a case')}</h2>
      <p>{t('It becomes a project. Your conversations about it stay together, and its files stay where they are.')}</p>
      <LastFailure />
      <span className="empty-actions">
        <button ref={begin} type="button" className="button is-primary" onClick={onOpenFolder}>
          {t('Open a project folder…')}
        </button>
        {!hasModel && !app.managedModels && (
          <button type="button" className="button" onClick={onConnectModel}>
            {t('Connect a model')}
          </button>
        )}
      </span>
    </div>
  );
}
