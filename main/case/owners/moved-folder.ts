import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { CaseFile } from '../../../common/case.ts';
import { goneFolders } from '../files/available-path.ts';
import type { MatterStore } from '../record/matter-store.ts';

/**
 * The case of a folder that was moved here from another drive, where it is another folder: it has the same name and the same
 * papers, and the old one is gone. A drive that isn't connected takes the folder around it away, too; then nothing was moved.
 */
export async function caseOfMovedFolder(store: MatterStore, folder: string): Promise<string | undefined> {
  for (const { id, projectPath, isUntouched } of await store.entries()) {
    if (isUntouched || projectPath === undefined || basename(projectPath) !== basename(folder)) continue;
    // First of all: a drive that doesn't answer would hold up the looks that follow.
    if (!(await goneFolders([projectPath])).has(projectPath)) continue;
    const [before, now] = await Promise.all([driveOf(dirname(projectPath)), driveOf(folder)]);
    if (before === undefined || before === now) continue;
    // One whose record can't be read keeps no other from being found.
    const { files = [] } = (await store.get(id).catch(() => undefined)) ?? {};
    const papers = files.filter(({ relativePath, missing }) => relativePath !== undefined && !missing);
    const lie = await Promise.all(papers.map((paper) => liesIn(folder, paper)));
    if (papers.length > 0 && lie.every(Boolean)) return id;
  }
  return undefined;
}

async function driveOf(folder: string): Promise<number | undefined> {
  return (await stat(folder).catch(() => undefined))?.dev;
}

/** Memory sticks keep the time of a file to two seconds. */
const leastStepMs = 2000;

async function liesIn(folder: string, { relativePath = '', observed }: CaseFile): Promise<boolean> {
  const there = await stat(join(folder, relativePath)).catch(() => undefined);
  if (!there || !observed) return false;
  return there.size === observed.size && Math.abs(there.mtimeMs - observed.mtimeMs) <= leastStepMs;
}
