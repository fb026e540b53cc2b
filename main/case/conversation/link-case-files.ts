import { stat } from 'node:fs/promises';
import { isAbsolute, relative, resolve } from 'node:path';
import type { CaseFile, Matter } from '../../../common/case.ts';
import { fileFormats, isMaterial } from '../../../common/file-formats.ts';
import { fileLink } from '../../../common/links.ts';
import { portable } from '../record/file-identity.ts';
import { referenceBatch } from '../files/import-file.ts';
import { filesByPath } from '../files/registered-files.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';

/** Files that a case keeps, those too that open in their own program: a calculation of the agent's is no evidence. */
const endings = Object.keys(fileFormats).filter(isMaterial);
/** A name may hold one pair of brackets, as every second copy does: "起诉状 (1).docx". */
const written = new RegExp(
  String.raw`\[([^\]]{1,300})\]\(<?((?:[^()<>\r\n]|\([^()\r\n]{0,100}\)){1,400}?\.(?:${endings.join('|')}))>?\)`,
  'gi',
);

/**
 * Turns links to files of the case folder into links to the exact version that lies there now, which the window can
 * open years later. What the agent wrote in this turn becomes a document of the case.
 */
export async function linkCaseFiles<Text extends string | undefined>(
  texts: readonly Text[],
  project: ProjectCaseContext,
  folder: string,
): Promise<readonly (Text | string)[]> {
  const links = new Map<string, { label: string; target: string }>();
  for (const text of texts) {
    for (const [link, label, target] of (text ?? '').matchAll(written)) {
      if (!isAddress(target!)) links.set(link, { label: label!, target: target! });
    }
  }
  if (links.size === 0) return texts;
  const { files, snapshot } = project;
  const { matter } = await files.syncAnyway(snapshot.id);
  const replacements = new Map<string, string>();
  for (const [link, { label, target }] of links) {
    // A link that leads to nothing stays as it was written.
    const file = await findLinked(project, matter, folder, target).catch(() => undefined);
    if (!file) continue;
    replacements.set(link, `[${label}](${fileLink({ fileId: file.id, versionId: file.currentVersionId })})`);
    // What was there before is what it was, and so is what the lawyer has added in the window since.
    const isAdded = file.batch !== undefined && file.batch !== referenceBatch;
    if (isAdded || snapshot.files?.some(({ id }) => id === file.id)) continue;
    project.publish(await files.update(matter.id, file.id, { role: 'document' }));
  }
  return texts.map((text) => text?.replace(written, (link) => replacements.get(link) ?? link) as Text);
}

/** A web address, not the path of a drive. */
function isAddress(target: string): boolean {
  return /^[a-z]+:/i.test(target) && !/^[a-z]:[/\\]/i.test(target);
}

async function findLinked(
  { files }: ProjectCaseContext,
  matter: Matter,
  folder: string,
  target: string,
): Promise<CaseFile | undefined> {
  for (const path of spellings(target)) {
    const inFolder = portable(relative(folder, resolve(folder, path)));
    if (inFolder.startsWith('../') || isAbsolute(inFolder)) continue;
    const known = filesByPath(matter.files).get(inFolder);
    if (known) return known;
    // The scan leaves out what git ignores, and more than a case may hold.
    if (!(await isFile(resolve(folder, path)))) continue;
    const ref = await files.resolveFile(matter.id, inFolder);
    return (await files.locate(matter.id, ref)).file;
  }
  return undefined;
}

async function isFile(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() === true;
}

/** Models write blanks as they stand in addresses, though the file's name may really hold a "%20". */
function spellings(target: string): string[] {
  try {
    return [...new Set([target, decodeURIComponent(target)])];
  } catch {
    return [target];
  }
}
