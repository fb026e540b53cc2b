import { resolve } from 'node:path';
import { isUntouched, type Matter, type MatterSummary } from '../../../common/case.ts';
import { goneFolders } from '../files/available-path.ts';
import { moveInto } from '../files/renamed-folder.ts';
import { requireText } from '../record/required.ts';
import type { CaseRequest, CaseSide } from '../owners/case-side.ts';
import type { OwnerCaseContext } from '../owners/owner-context.ts';
import { findWorkspace } from '../owners/project-bindings.ts';

/** All cases, and which of them a project can take over. */
export async function listCases({ store }: Pick<OwnerCaseContext, 'store'>): Promise<MatterSummary[]> {
  const entries = await store.entries();
  const gone = await goneFolders(entries.flatMap(({ projectPath }) => projectPath ?? []));
  return entries.map(({ summary, projectPath, isUntouched }) => {
    // One that nobody worked on was left when its project took over another.
    const isFree = projectPath === undefined ? !isUntouched : gone.has(projectPath);
    return isFree ? { ...summary, isFree } : summary;
  });
}

/** The case of a project, made when the project has none. */
export function caseOfProject(side: CaseSide, owner: OwnerCaseContext, workspaceId: string): Promise<Matter> {
  return side.bindings.caseOf(owner, findWorkspace(side.application, workspaceId));
}

/** Makes a project's folder that of another case. */
export async function linkProject(
  side: CaseSide,
  { owner }: CaseRequest,
  workspaceId: string,
  matterId: string,
): Promise<Matter> {
  const { store } = owner;
  const { name, path } = findWorkspace(side.application, workspaceId);
  const folder = resolve(path);
  const chosen = await store.get(matterId);
  // A folder that was renamed or moved leaves its case behind.
  const { projectPath = folder } = chosen;
  const isTaken = projectPath !== folder && !(await goneFolders([projectPath])).has(projectPath);
  if (isTaken) throw new Error('此案件已关联其他项目');
  const present = await caseOfProject(side, owner, workspaceId);
  const isAnother = present.id !== chosen.id;
  const isWorkedOn = isAnother && (!isUntouched(present) || (await hasPlan(owner, present.id)));
  if (isWorkedOn) throw new Error('当前项目已有案件材料，请建立新项目后关联');
  const linked = await moveInto(store, { name, folder }, chosen.id, isAnother ? present : undefined);
  side.publish('onChanged', linked);
  return linked;
}

/** What a lawyer drew in the case's graph stands nowhere else. */
async function hasPlan({ graph }: OwnerCaseContext, id: string): Promise<boolean> {
  const { nodes = [] } = (await graph?.snapshot(id)) ?? {};
  return nodes.some(({ kind }) => kind !== 'case' && kind !== 'material' && kind !== 'source');
}

interface ProjectDetails {
  /** The case that the lawyer had in view. */
  matterId?: string;
  parties?: string;
  position: string;
  objective: string;
}

export async function updateProject(
  side: CaseSide,
  { owner }: CaseRequest,
  workspaceId: string,
  input: ProjectDetails,
): Promise<Matter> {
  const { id } = await caseOfProject(side, owner, workspaceId);
  if (input.matterId && input.matterId !== id) throw new Error('案件或账号已切换，请重试。');
  const matter = await owner.store.mutate(id, (matter) => {
    const { parties } = input;
    if (parties !== undefined) {
      if (typeof parties !== 'string' || parties.length > 4000) throw new Error('当事人信息过长或无效');
      matter.parties = parties.trim();
    }
    matter.position = requireText(input.position, '代理立场', 300);
    matter.objective = requireText(input.objective, '办案目标', 4000);
    matter.revision++;
  });
  side.publish('onChanged', matter);
  return matter;
}
