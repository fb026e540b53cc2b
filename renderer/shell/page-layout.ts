import { clampPanelWidth } from '../ui/panel-resize.tsx';

/** Auto: shown unless it would have to float over the workbench. */
export type AssistantVisibility = 'auto' | boolean;

export interface PageLayoutInput {
  windowWidth: number;
  preferredSidebarWidth: number;
  preferredAssistantWidth: number;
  preferredPromptRailWidth: number;
  workbenchOpen: boolean;
  sidebarCollapsed: boolean;
  /** The sidebar was opened for the moment, where it has no room of its own. */
  sidebarDrawerOpen: boolean;
  assistantVisibility: AssistantVisibility;
  treeCollapsed: boolean;
  treeOverlayOpen: boolean;
}

export type PageLayout = ReturnType<typeof pageLayout>;

export interface PaneBounds {
  initial: number;
  min: number;
  max: number;
}

export const sidebarBounds: PaneBounds = { initial: 320, min: 200, max: 480 };
export const assistantBounds: PaneBounds = { initial: 420, min: 360, max: 560 };
export const promptRailBounds: PaneBounds = { initial: 132, min: 132, max: 360 };

/** The widest a line of conversation gets, its margins included. */
const THREAD_COLUMN = 795;

/**
 * Who gets how much of the window, and who floats over the others. What the user prefers is never changed here: it
 * comes back as soon as there is room.
 */
export function pageLayout(input: PageLayoutInput) {
  const { windowWidth, workbenchOpen } = input;

  // Without room of its own it is a drawer, which is opened for the moment; the stored choice is for wider windows.
  const sidebarFloats = windowWidth <= 760 || (windowWidth <= 1100 && workbenchOpen);
  const sidebarHidden = sidebarFloats ? !input.sidebarDrawerOpen : input.sidebarCollapsed;
  const sidebarMax = maxWidth(sidebarBounds, sidebarFloats ? 0.84 * windowWidth : windowWidth - 400);
  const sidebarWidth = clampPanelWidth(input.preferredSidebarWidth, sidebarBounds.min, sidebarMax);
  const mainWidth = sidebarHidden || sidebarFloats ? windowWidth : windowWidth - sidebarWidth;

  const assistantFloats = workbenchOpen && mainWidth < 920;
  const assistantShown =
    !workbenchOpen || (input.assistantVisibility === 'auto' ? !assistantFloats : input.assistantVisibility);
  const assistantMax = maxWidth(assistantBounds, mainWidth - (assistantFloats ? 24 : 480));
  const assistantWidth = clampPanelWidth(input.preferredAssistantWidth, assistantBounds.min, assistantMax);

  const promptRailMax = maxWidth(promptRailBounds, mainWidth - 56 - THREAD_COLUMN);
  const promptRailWidth = clampPanelWidth(input.preferredPromptRailWidth, promptRailBounds.min, promptRailMax);

  const workbenchWidth = assistantShown && !assistantFloats ? mainWidth - assistantWidth : mainWidth;
  const treeFloats = workbenchOpen && workbenchWidth < 760;
  const treeShown = !input.treeCollapsed && (!treeFloats || input.treeOverlayOpen);

  return {
    sidebarHidden,
    sidebarFloats,
    sidebarMax,
    sidebarWidth,
    mainWidth,
    assistantFloats,
    assistantShown,
    assistantMax,
    assistantWidth,
    promptRailMax,
    promptRailWidth,
    treeFloats,
    treeShown,
  };
}

function maxWidth({ min, max }: PaneBounds, room: number): number {
  return Math.max(min, Math.min(max, room));
}
