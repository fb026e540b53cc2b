import type { ThemeMode } from '../../common/state.ts';
import type { Desktop } from './desktop.ts';
import { subscribe } from '../store/publishing.ts';

/** Keeps what lies outside the pages in step with the state, until the function it answers is called. */
export function followState(desktop: Desktop): () => void {
  const { store, themeManager } = desktop;
  let themeMode: ThemeMode | undefined;
  let retainedPaths: string | undefined;

  const follow = (state: typeof store.state) => {
    // Only a change counts: a theme that was just chosen must not give way to a state published before it is saved.
    if (state.themeMode !== themeMode) themeManager.setMode(state.themeMode);
    themeMode = state.themeMode;
    const paths = state.workspaces.map((workspace) => workspace.path);
    const signature = paths.join('\0');
    if (signature === retainedPaths) return;
    retainedPaths = signature;
    desktop.terminalService?.retainWorkspacePaths(paths);
  };
  follow(store.state);
  return subscribe(store, follow);
}
