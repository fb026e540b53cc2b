import { useEffect, useMemo, useRef, useState } from 'react';
import { isRecord } from '../../common/read-json.ts';
import { readStoredRecord, writeStorage } from '../ui/page-storage.ts';
import { isCaseTab, type CaseTab, type WorkbenchModule } from '../case/workbench-modules.ts';

interface WorkbenchState {
  /** Empty for none. */
  workspaceId: string;
  /** The project whose case is shown; its worktrees share it. */
  caseId: string;
  mode: 'conversation' | 'workbench';
  visible: boolean;
  module: WorkbenchModule;
  /** Where the workbench goes when it returns to the case. */
  caseTab: CaseTab;
  /** As the last case said; unknown before the first one ever. */
  graphAvailable: boolean | undefined;
  /** The case panel has said that it shows this workspace's files. */
  isReady: boolean;
  /** A module was chosen since the workbench came to this workspace. */
  chosen: boolean;
  /** Rises with each choice of a case module, also of the same one: the case panel then leaves what it was reading. */
  navigationRevision: number;
}

export const initialState: WorkbenchState = {
  workspaceId: '',
  caseId: '',
  mode: 'conversation',
  visible: false,
  module: 'files',
  caseTab: 'graph',
  graphAvailable: undefined,
  isReady: false,
  chosen: false,
  navigationRevision: 0,
};

/** What is remembered between visits. Fields that this version does not know are kept. */
type WorkbenchPreferences = Readonly<Record<string, unknown>>;

const storageKey = 'corvelane:workbench:v1';

export function useWorkbench() {
  const [preferencesAtStart] = useState<WorkbenchPreferences>(() => readStoredRecord(storageKey) ?? {});
  const preferences = useRef(preferencesAtStart);
  const [state, setState] = useState(initialState);
  const { workspaceId, caseId, mode, visible, module, graphAvailable } = state;

  useEffect(() => {
    if (!workspaceId) return;
    preferences.current = remember(preferences.current, { workspaceId, caseId, mode, visible, module, graphAvailable });
    writeStorage(storageKey, JSON.stringify(preferences.current));
  }, [workspaceId, caseId, mode, visible, module, graphAvailable]);

  const operations = useMemo(() => {
    const present = (nextMode: WorkbenchState['mode'], isVisible = true) =>
      setState((held) => ({ ...held, mode: nextMode, visible: isVisible }));
    return {
      enterWorkspace: (nextWorkspaceId: string, nextCaseId: string) =>
        setState((held) => enterWorkspace(held, preferences.current, nextWorkspaceId, nextCaseId)),
      selectModule: (chosen: WorkbenchModule) => setState((held) => selectModule(held, chosen)),
      onCaseReady: (readyWorkspaceId: string, result: { tab: CaseTab; graphAvailable: boolean }) =>
        setState((held) => caseReady(held, readyWorkspaceId, result)),
      present,
      close: () => present('conversation', false),
      /** What a conversation asks for is shown there, without a step over the last tab of the case. */
      showFiles: () => setState((held) => ({ ...held, mode: 'workbench', visible: true, module: 'files' })),
      showCase: (reveal = true) =>
        setState((held) => ({
          ...held,
          module: held.caseTab,
          ...(reveal && { mode: 'workbench' as const, visible: true }),
        })),
    };
  }, []);

  return { ...state, ...operations };
}

export function enterWorkspace(
  held: WorkbenchState,
  preferences: WorkbenchPreferences,
  workspaceId: string,
  caseId: string,
): WorkbenchState {
  if (held.workspaceId === workspaceId && held.caseId === caseId) return held;
  if (!workspaceId) return initialState;
  const saved =
    recordAt(preferences['layouts'], caseId) ?? (preferences['lastCaseId'] === caseId ? preferences : undefined);
  const visible = held.caseId === caseId ? held.visible : saved?.['visible'] === true;
  const category = isRecord(preferences['categories']) ? preferences['categories'][workspaceId] : undefined;
  return {
    ...initialState,
    workspaceId,
    caseId,
    mode: visible ? 'workbench' : 'conversation',
    visible,
    module: category === 'case' ? 'graph' : category === 'changes' ? 'changes' : 'files',
    // Until this case has said it: else the tabs would move when it does.
    graphAvailable: held.graphAvailable ?? (preferences['graphAvailable'] === false ? false : undefined),
  };
}

export function selectModule(held: WorkbenchState, module: WorkbenchModule): WorkbenchState {
  return {
    ...held,
    mode: 'workbench',
    visible: true,
    module,
    chosen: true,
    ...(isCaseTab(module) && { caseTab: module, navigationRevision: held.navigationRevision + 1 }),
  };
}

export function caseReady(
  held: WorkbenchState,
  workspaceId: string,
  { tab, graphAvailable }: { tab: CaseTab; graphAvailable: boolean },
): WorkbenchState {
  // The answer may come after the user has gone elsewhere.
  if (workspaceId !== held.workspaceId) return held;
  const caseTab = held.chosen ? held.caseTab : tab;
  return { ...held, isReady: true, caseTab, graphAvailable, module: isCaseTab(held.module) ? caseTab : held.module };
}

function remember(
  preferences: WorkbenchPreferences,
  shown: Pick<WorkbenchState, 'workspaceId' | 'caseId' | 'mode' | 'visible' | 'module' | 'graphAvailable'>,
): WorkbenchPreferences {
  const { workspaceId, caseId, mode, visible, module, graphAvailable } = shown;
  const layouts = isRecord(preferences['layouts']) ? preferences['layouts'] : {};
  const categories = isRecord(preferences['categories']) ? preferences['categories'] : {};
  return {
    ...preferences,
    lastCaseId: caseId,
    mode,
    visible,
    graphAvailable,
    layouts: { ...layouts, [caseId]: { mode, visible } },
    categories: { ...categories, [workspaceId]: isCaseTab(module) ? 'case' : module },
  };
}

function recordAt(container: unknown, key: string): Readonly<Record<string, unknown>> | undefined {
  const value = isRecord(container) ? container[key] : undefined;
  return isRecord(value) ? value : undefined;
}
