/*
 * Gathers what decides the panes (the view, the stored sidebar state, the workbench, the terminal
 * and the preferred widths) and passes the part that needs room through pageLayout on every
 * render. The handlers read that layout back, since the same button does different things to a
 * pane that floats and to one that stands beside the others. Some choices live only in this hook,
 * such as the open drawer and the tree overlay; the collapsed sidebar belongs to the app state and
 * is changed by a request.
 */
import { useLayoutEffect, useState } from 'react';
import type { WorkspaceRecord } from '../../common/state.ts';
import { reportRequest, useAppState, useRequests } from '../ui/app-state.tsx';
import { loadPromptRailVisible, savePromptRailVisible } from '../ui/page-storage.ts';
import { usePanelWidth, useWindowWidth } from '../ui/panel-resize.tsx';
import { useChange } from '../ui/use-change.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import {
  assistantBounds,
  pageLayout,
  promptRailBounds,
  sidebarBounds,
  type AssistantVisibility,
} from './page-layout.ts';
import { useTerminalPlacement } from './use-terminal-placement.ts';
import { useWorkbenchPanels } from './use-workbench-panels.ts';
import { useWorkbench } from './use-workbench.ts';
import type { WorkbenchModule } from '../case/workbench-modules.ts';

interface PanesOptions {
  /** The project that the panes are about, and the one whose case it belongs to. */
  workspace: WorkspaceRecord | undefined;
  rootWorkspace: WorkspaceRecord | undefined;
  sessionKey: string;
  threadShown: boolean;
}

export type Panes = ReturnType<typeof usePanes>;

/** Which panes stand beside each other, what the workbench shows, and how the window is shared among them. */
export function usePanes({ workspace, rootWorkspace, sessionKey, threadShown }: PanesOptions) {
  const { change } = useRequests();
  const view = useAppState((state) => state.activeView);
  const sidebarCollapsed = useAppState((state) => state.sidebarCollapsed);
  const workspaceId = workspace?.id ?? '';
  // A workspace without a root is its own case, so the key falls back to its id.
  const caseKey = rootWorkspace?.id ?? workspaceId;
  const workbench = useWorkbench();
  const panels = useWorkbenchPanels(workspaceId);
  const terminal = useTerminalPlacement(sessionKey);
  const [assistantVisibility, setAssistantVisibility] = useState<AssistantVisibility>('auto');
  const [treeOverlayOpen, setTreeOverlayOpen] = useState(false);
  const [sidebarDrawerOpen, setSidebarDrawerOpen] = useState(false);
  // The loader itself is passed, not its result, so the storage is read on the first render only.
  const [promptRailVisible, setPromptRailVisible] = useState(loadPromptRailVisible);
  // The workbench may still count as visible while no project is there; it is then treated as
  // closed, and so are the changes in it.
  const workbenchOpen = workbench.visible && workspace !== undefined;
  const showsChanges = workbenchOpen && workbench.module === 'changes';
  // The terminal stays open for its session while no thread is shown, and is merely hidden until
  // one is.
  const terminalShown = threadShown && terminal.isOpen;

  const { enterWorkspace, showCase } = workbench;
  // In other views, such as the settings, the workbench stays with the project it had. A layout
  // effect makes the switch before the browser paints, so the former project's panes don't flash
  // up.
  useLayoutEffect(() => {
    if (view === 'threads' || view === 'new-thread') enterWorkspace(workspaceId, caseKey);
  }, [view, enterWorkspace, workspaceId, caseKey]);
  useLayoutEffect(() => {
    // A thread that doesn't exist yet has changed nothing.
    if (view === 'new-thread' && workbench.module === 'changes') showCase(false);
  }, [view, workbench.module, showCase]);
  // The overlay was opened for the former project and would otherwise lie over the new one.
  useChange(workspaceId, () => setTreeOverlayOpen(false));

  const sidebar = usePanelWidth('primary', sidebarBounds.initial, sidebarBounds.min, sidebarBounds.max);
  const assistant = usePanelWidth('assistant', assistantBounds.initial, assistantBounds.min, assistantBounds.max);
  const promptRail = usePanelWidth('prompts', promptRailBounds.initial, promptRailBounds.min, promptRailBounds.max);
  const layout = pageLayout({
    windowWidth: useWindowWidth(),
    preferredSidebarWidth: sidebar.preferred,
    preferredAssistantWidth: assistant.preferred,
    preferredPromptRailWidth: promptRail.preferred,
    workbenchOpen,
    sidebarCollapsed,
    sidebarDrawerOpen,
    assistantVisibility,
    treeCollapsed: panels.treeCollapsed,
    treeOverlayOpen,
  });
  // Runs when the sidebar stops or starts floating, and acts on the stop. A drawer left open in a
  // window made wider would otherwise spring open as soon as the window is narrow again.
  useChange(layout.sidebarFloats, (wasDrawer) => wasDrawer && setSidebarDrawerOpen(false));

  return {
    layout,
    widths: { sidebar, assistant, promptRail },
    /** Tells whether there was a sidebar to toggle. */
    toggleSidebar: useStableCallback((): boolean => {
      // False lets the shortcut's key event go on to the browser, since its default is prevented
      // only after a true.
      if (view !== 'threads' && view !== 'new-thread') return false;
      if (layout.sidebarFloats) setSidebarDrawerOpen((open) => !open);
      else change((app) => app.setSidebarCollapsed(!sidebarCollapsed)).catch(reportRequest);
      return true;
    }),
    closeSidebarDrawer: () => setSidebarDrawerOpen(false),

    workbench,
    workbenchOpen,
    showsChanges,
    // Goes by workbenchOpen, not by the workbench's own flag, so without a project this always
    // presents and never closes.
    toggleWorkbench: () => (workbenchOpen ? workbench.close() : workbench.present('workbench')),
    selectModule: (module: WorkbenchModule) => {
      if (workbenchOpen) terminal.endTakeover();
      // It would lie over what was chosen.
      setTreeOverlayOpen(false);
      workbench.selectModule(module);
    },
    // With another module open this switches to the changes; only when they are already showing
    // does it close the workbench.
    toggleChanges: () => {
      if (!threadShown) return;
      if (showsChanges) workbench.close();
      else workbench.selectModule('changes');
    },

    treeCollapsed: panels.treeCollapsed,
    toggleTreeCollapsed: panels.toggleTree,
    closeTreeOverlay: () => setTreeOverlayOpen(false),
    toggleTree: () => {
      // A floating tree that isn't collapsed is shown or hidden by its overlay alone, and the
      // collapsed state stays as it is.
      if (layout.treeFloats && !panels.treeCollapsed) {
        setTreeOverlayOpen(!treeOverlayOpen);
        return;
      }
      panels.toggleTree();
      // A floating tree gets here only if it was collapsed. It has just been unfolded, but without
      // its overlay nothing would appear, so one press does both.
      if (layout.treeFloats) setTreeOverlayOpen(true);
    },

    setAssistantVisibility,
    assistantDock: panels.assistantDock,
    setAssistantDock: panels.setAssistantDock,

    terminal,
    terminalShown,
    terminalCovers: terminalShown && terminal.isTakeover,
    toggleTerminal: () => {
      if (threadShown) terminal.toggle();
    },

    promptRailVisible,
    togglePromptRail: () => {
      // Both lines use the value of this render, so what is shown and what is stored agree.
      setPromptRailVisible(!promptRailVisible);
      savePromptRailVisible(!promptRailVisible);
    },
  };
}
