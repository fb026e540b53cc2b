import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { CaseFile, Matter } from '../../../common/case.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { folderIdentities, folderIdentity } from './available-path.ts';

/** A copy that somebody goes on with, or a backup that was put back, holds so many of the case's papers. */
const leastShare = 3 / 4;

/**
 * The case, in the folder that it has now. Many rename the folder of a new client and copy their template to the old name
 * again: what stands there is another client's, who must get none of this case.
 */
export async function followFolder(store: MatterStore, matter: Matter): Promise<Matter> {
  const { id, projectPath, files = [] } = matter;
  const identity = projectPath === undefined ? undefined : await folderIdentity(projectPath);
  if (projectPath === undefined || identity === undefined || identity === matter.folderId) return matter;
  // Of a case that an earlier version has made, only the list knows it.
  const folderId = matter.folderId ?? (await store.entries()).find((entry) => entry.id === id)?.folderId;
  if (folderId === undefined || folderId === identity) return matter;
  const papers = files.filter(({ relativePath, missing }) => relativePath !== undefined && !missing);
  const lie = await Promise.all(papers.map((paper) => liesIn(projectPath, paper)));
  if (papers.length > 0 && lie.filter(Boolean).length >= papers.length * leastShare) return matter;
  const folder = await findNearby(projectPath, folderId);
  if (folder === undefined || (await store.caseOfFolder(folder)) !== undefined) return matter;
  return moveInto(store, { name: basename(folder), folder }, id);
}

/** Under another name beside its former place, or in a folder there, such as one for closed matters. */
async function findNearby(path: string, identity: string): Promise<string | undefined> {
  const beside = (await foldersIn(dirname(path))).filter((folder) => folder !== path);
  const find = async (folders: readonly string[]) =>
    [...(await folderIdentities(folders))].find(([, known]) => known === identity)?.[0];
  return (await find(beside)) ?? find((await Promise.all(beside.map(foldersIn))).flat());
}

async function foldersIn(parent: string): Promise<string[]> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(parent, name));
}

/** Makes a folder that of another case. The one that it had stays as a case without a folder. */
export async function moveInto(
  store: MatterStore,
  { name, folder }: { name: string; folder: string },
  id: string,
  present?: Pick<Matter, 'id'>,
): Promise<Matter> {
  if (present) await store.mutate(present.id, (matter) => delete matter.projectPath);
  return store.mutate(id, (matter) => {
    const { formerFolders = [], projectPath = folder } = matter;
    matter.formerFolders = [...new Set([...formerFolders, projectPath])].filter((former) => former !== folder);
    matter.projectPath = folder;
    matter.name = name;
  });
}

/** Memory sticks keep the time of a file to two seconds. */
const leastStepMs = 2000;

/** Whether a paper of a case lies in another folder as it was last seen. */
export async function liesIn(folder: string, { relativePath = '', observed }: CaseFile): Promise<boolean> {
  const there = await stat(join(folder, relativePath)).catch(() => undefined);
  if (!there || !observed) return false;
  return there.size === observed.size && Math.abs(there.mtimeMs - observed.mtimeMs) <= leastStepMs;
}
