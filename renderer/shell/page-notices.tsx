import type { StartupDiagnostic } from '../../common/state.ts';
import { sentenceGap, useI18n } from '../ui/i18n.tsx';
import { PlusIcon } from '../ui/icons.tsx';

/** Before the first state has arrived. */
export function LoadingCard() {
  const { t } = useI18n();
  return (
    <main className="page-loading" aria-busy="true">
      <span className="hint">Corvelane</span>
      <h1>{t('Loading sessions')}</h1>
      <p>{t('The desktop shell is restoring folder and thread state from the main process.')}</p>
    </main>
  );
}

export function StartupDiagnostics({ diagnostics }: { diagnostics: readonly StartupDiagnostic[] }) {
  const { t, language } = useI18n();
  const gap = sentenceGap(language);
  if (diagnostics.length === 0) return null;
  const sentences = diagnostics.map((diagnostic) =>
    diagnostic.scope === 'workspace'
      ? t('{workspace} is unavailable.', {
          workspace: diagnostic.workspacePath.split(/[/\\]/).findLast(Boolean) ?? diagnostic.workspacePath,
        })
      : diagnostic.message,
  );
  return (
    <p className="banner startup-diagnostics" role="status">
      <span>
        <strong>{t('Some saved workspaces could not be refreshed.')}</strong>
        {gap + sentences.join(gap)}
      </span>
    </p>
  );
}

/** A project without any thread. */
export function EmptyProject({ name, onNewThread }: { name: string; onNewThread: () => void }) {
  const { t } = useI18n();
  return (
    <div className="empty is-centred">
      <span className="hint">{t('Workspace')}</span>
      <h2>{name}</h2>
      <p>{t('Create a thread for this folder, then jump between sessions from the sidebar.')}</p>
      <button type="button" className="button is-primary" onClick={onNewThread}>
        <PlusIcon />
        {t('New thread')}
      </button>
    </div>
  );
}

export function NoProject() {
  const { t } = useI18n();
  return (
    <div className="empty is-centred">
      <span className="hint">{t('Workspace')}</span>
      <h2>{t('Open a folder to start')}</h2>
      <p>{t('Add project folders, group sessions under them, and jump between threads from the sidebar.')}</p>
    </div>
  );
}
