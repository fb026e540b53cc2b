/** What the workbench can show, in the order of its tabs. */
export const workbenchModules = [
  { id: 'graph', label: 'Case graph' },
  { id: 'materials', label: 'Materials' },
  { id: 'results', label: 'Results' },
  { id: 'files', label: 'Files' },
  { id: 'changes', label: 'Changes' },
] as const;

export type WorkbenchModule = (typeof workbenchModules)[number]['id'];
export type CaseTab = Exclude<WorkbenchModule, 'files' | 'changes'>;

export function isCaseTab(module: WorkbenchModule): module is CaseTab {
  return module !== 'files' && module !== 'changes';
}
