/*
 * Mounts the diff panel in its files mode as a page of its own, inside the language and app state
 * providers it is given here.
 */
import { createRoot } from 'react-dom/client';
import '../styles/index.css';
import { DiffPanel } from '../tools/diff-panel.tsx';
import { AppStateProvider, useAppState, useDesktopAppState } from '../ui/app-state.tsx';
import { I18nProvider } from '../ui/i18n.tsx';

/** The files of a project, a view that has no place in the window. */
export function showFiles(): void {
  createRoot(document.getElementById('root')!).render(<Files />);
}

/**
 * Renders nothing until the state has arrived and both bridges are on `window`, so the components
 * below can rely on them.
 */
function Files() {
  const [state, held] = useDesktopAppState();
  const { corvelaneApp, legalApp } = window;
  if (!state || !corvelaneApp || !legalApp) return null;
  return (
    <I18nProvider language={state.language}>
      <AppStateProvider held={held} app={corvelaneApp} legal={legalApp}>
        <FilesOfProject />
      </AppStateProvider>
    </I18nProvider>
  );
}

function FilesOfProject() {
  // Needs a first workspace with at least one session; the sample desks supply both.
  const workspace = useAppState((state) => state.workspaces[0]!);
  return (
    <main style={{ display: 'flex', height: '100vh' }}>
      <DiffPanel
        panelMode="files"
        session={workspace.sessions[0]!}
        contexts={[{ role: 'thread', workspace }]}
        fileRequest={undefined}
      />
    </main>
  );
}
