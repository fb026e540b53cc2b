import { createContext, useContext } from 'react';
import type { CaseTab } from './workbench-modules.ts';

/**
 * Where the case views and the page around them meet: what the page asks them to show, and what they tell it. Reports
 * name their workspace, because they may come when another project is shown already. The operations stay the same
 * functions for the life of the page.
 */
export interface CaseDesk {
  tab: CaseTab;
  filesActive: boolean;
  /** A change makes the case panel leave what it was reading. */
  navigationKey: number;

  selectTab: (tab: CaseTab) => void;
  /** From then on the files that a conversation names open in the case panel, and no longer outside. */
  reportReady: (workspaceId: string, result: { tab: CaseTab; graphAvailable: boolean }) => void;
  /** The tree marks this file, and the files are shown; what the graph opens stands beside the graph. */
  openResource: (path?: string) => void;
  openFromTree: (path: string, options?: { pin: boolean }) => void;
  /** With the system's program: for a file that the case panel can't show. */
  openOutside: (workspaceId: string, path: string) => void;
  close: () => void;
  /** Puts a text into the composer, which ends with what it is about. */
  prompt: (text: string) => void;
}

export const CaseDeskContext = createContext<CaseDesk | undefined>(undefined);

export function useCaseDesk(): CaseDesk {
  const desk = useContext(CaseDeskContext);
  if (!desk) throw new Error('This component has to stand inside the workbench.');
  return desk;
}
