import { resolve } from 'node:path';
import { isUntouched, type Matter, unnamedObjective, unnamedPosition } from '../../../common/case.ts';
import type { WorkspaceRecord } from '../../../common/state.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import { folderIdentity, goneFolders } from '../files/available-path.ts';
import { followFolder, moveInto } from '../files/renamed-folder.ts';
import type { CaseEntry } from '../record/case-entry.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { caseOfMovedFolder } from './moved-folder.ts';
import type { OwnerCaseContext } from './owner-context.ts';

type Workspace = Pick<WorkspaceRecord, 'name' | 'path'>;

export function findWorkspace({ state }: DesktopAppStore, id: string): WorkspaceRecord {
  const workspace = state.workspaces.find((workspace) => workspace.id === id);
  if (!workspace) throw new Error('项目不存在');
  return workspace;
}

/** Finds the case of a project's folder, and makes it when there is none. */
export class ProjectBindings {
  private readonly underWay = new Map<string, Promise<Matter>>();

  /** Those who ask at the same time share one search, or the folder would get two cases. */
  caseOf({ ownerId, store, policy }: OwnerCaseContext, workspace: Workspace): Promise<Matter> {
    const key = `${ownerId}:${resolve(workspace.path)}`;
    const known = this.underWay.get(key);
    if (known) return known;
    const binding = bind(store, workspace)
      .then((matter) => policy.takeOver(matter))
      .finally(() => {
        if (this.underWay.get(key) === binding) this.underWay.delete(key);
      });
    this.underWay.set(key, binding);
    return binding;
  }

  clear(): void {
    this.underWay.clear();
  }
}

async function bind(store: MatterStore, { name, path }: Workspace): Promise<Matter> {
  const folder = resolve(path);
  const known = await store.caseOfFolder(folder);
  const followed = known === undefined ? undefined : await followFolder(store, await store.get(known));
  const present = followed?.projectPath === folder ? followed : undefined;
  const moved = present && !isUntouched(present) ? undefined : await caseThatCameAlong(store, folder);
  if (moved !== undefined) return moveInto(store, { name, folder }, moved, present);
  if (!present) await refuseFormerFolder(store, folder);
  const matter = present ?? (await createFor(store, name, folder));
  if (matter.name === name) return matter;
  return store.mutate(matter.id, (matter) => void (matter.name = name));
}

/**
 * The case of this very folder from when it had another name or lay elsewhere. Though nobody has worked on one yet, there may
 * be a plan in its graph, and what the agent may do.
 */
async function caseThatCameAlong(store: MatterStore, folder: string): Promise<string | undefined> {
  const identity = await folderIdentity(folder);
  const entries = identity === undefined ? [] : await store.entries();
  const found: CaseEntry[] = [];
  for (const entry of entries) {
    const { folderId, projectPath } = entry;
    if (folderId !== identity || projectPath === undefined || projectPath === folder) continue;
    // Two paths may lead to one folder, each with a project of its own.
    if ((await folderIdentity(projectPath)) !== identity) found.push(entry);
  }
  return (found.find(({ isUntouched }) => !isUntouched) ?? found[0])?.id ?? caseOfMovedFolder(store, folder);
}

/**
 * A project stays in the list when its folder is renamed, and so do its conversations. What is asked and written there would
 * go into an empty case that nobody looks at.
 */
async function refuseFormerFolder(store: MatterStore, folder: string): Promise<void> {
  const moved = (await store.entries()).find(({ formerFolders }) => formerFolders?.includes(folder));
  if (moved?.projectPath === undefined || !(await goneFolders([folder])).has(folder)) return;
  throw new Error(`此案件的文件夹现在位于 ${moved.projectPath}。请打开该项目，并把原有对话拖到其中继续。`);
}

async function createFor(store: MatterStore, name: string, folder: string): Promise<Matter> {
  const created = await store.create({ name, position: unnamedPosition, objective: unnamedObjective });
  return store.mutate(created.id, (matter) => void (matter.projectPath = folder));
}
