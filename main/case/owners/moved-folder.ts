import { stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { goneFolders } from '../files/available-path.ts';
import { liesIn } from '../files/renamed-folder.ts';
import type { MatterStore } from '../record/matter-store.ts';

/**
 * The case of a folder that came here from another drive or another computer, where it is another folder: it has the same
 * name and the same papers, and the old one is gone.
 */
export async function caseOfMovedFolder(store: MatterStore, folder: string): Promise<string | undefined> {
  for (const { id, projectPath, isUntouched } of await store.entries()) {
    if (isUntouched || projectPath === undefined || basename(projectPath) !== basename(folder)) continue;
    // First of all: a drive that doesn't answer would hold up the looks that follow.
    if (!(await goneFolders([projectPath])).has(projectPath) || !(await hasLeft(projectPath, folder))) continue;
    // One whose record can't be read keeps no other from being found.
    const { files = [] } = (await store.get(id).catch(() => undefined)) ?? {};
    const papers = files.filter(({ relativePath, missing }) => relativePath !== undefined && !missing);
    const lie = await Promise.all(papers.map((paper) => liesIn(folder, paper)));
    if (papers.length > 0 && lie.every(Boolean)) return id;
  }
  return undefined;
}

/** Where systems show the drives that are connected. */
const placesOfDrives = /^\/(Volumes|media(\/[^/]+)?|run\/media(\/[^/]+)?|mnt|net)?$/;

/**
 * Whether a folder that is gone has left its place for good. On the same drive it would be known as itself. A drive that isn't
 * connected takes all folders around it away.
 */
async function hasLeft(before: string, folder: string): Promise<boolean> {
  const parent = dirname(before);
  const drive = await driveOf(parent);
  if (drive !== undefined) return drive !== (await driveOf(folder));
  let nearest = parent;
  while (dirname(nearest) !== nearest && (await driveOf(nearest)) === undefined) nearest = dirname(nearest);
  return (await driveOf(nearest)) !== undefined && !placesOfDrives.test(nearest);
}

async function driveOf(folder: string): Promise<number | undefined> {
  return (await stat(folder).catch(() => undefined))?.dev;
}
