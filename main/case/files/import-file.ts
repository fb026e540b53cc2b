import { availablePath } from './available-path.ts';
import { registerDocuments } from './register-records.ts';
import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, posix, relative } from 'node:path';
import { currentVersion, type CaseFile, type Matter, ordersOf } from '../../../common/case.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import type { FilesContext } from './files-context.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { maxFileBytes, observationOf, portable, safeName } from '../record/file-identity.ts';
import { takeBack } from './folder-entries.ts';
import { fileStamp } from '../record/json-file-cache.ts';
import { type IncomingFile, registerFiles } from './register-files.ts';
import { folderOfRole } from './own-papers.ts';
import { filesByPath } from './registered-files.ts';
import { copyIntoFolder } from './working-copies.ts';

export interface ImportSource {
  path: string;
  /** Its path below a folder that the user chose, beginning with that folder's name. */
  nestedPath?: string;
}

/** Of files that the lawyer didn't bring: an answer names them, and the scan had left them out. */
export const referenceBatch = 'Conversation reference';

export interface ImportFailure {
  path: string;
  error: unknown;
}

/**
 * Takes files into the case: where they lie, when that is in the case folder, else as copies among the materials there.
 * What can't be taken in is answered, and the others are there all the same.
 */
export async function receiveFiles(
  files: FilesContext,
  id: string,
  sources: readonly ImportSource[],
  batch: string,
): Promise<ImportFailure[]> {
  const failures: ImportFailure[] = [];
  const matter = (await registerDocuments(files, id)).matter;
  const intake: Intake = { files, matter, batch, promised: orderedPaths(matter), copies: new Map() };
  const pathOf = new Map<string, string>();
  const taken = new Set<string | undefined>();
  async function* incoming(): AsyncGenerator<IncomingFile> {
    for (const source of sources) {
      try {
        const item = await incomingFrom(intake, source);
        const { relativePath } = item.file;
        if (relativePath !== undefined && taken.has(relativePath)) continue;
        taken.add(relativePath);
        pathOf.set(item.file.id, source.path);
        yield item;
      } catch (error) {
        failures.push({ path: source.path, error });
      }
    }
  }
  try {
    await registerFiles(files, id, incoming(), ({ id }, error) => failures.push({ path: pathOf.get(id)!, error }));
  } finally {
    await takeBackCopies(intake);
  }
  return failures;
}

interface Intake {
  files: FilesContext;
  matter: Matter;
  batch: string;
  /** Where the case graph has yet to write a file, in small letters: some systems know no others. */
  promised: Set<string>;
  /** What was copied into the case folder, and how it looked then, by the path there. */
  copies: Map<string, { path: string; stamp: string | undefined }>;
}

function orderedPaths(matter: Matter): Set<string> {
  return new Set(ordersOf(matter).map(({ relativePath }) => relativePath.toLowerCase()));
}

/**
 * A copy that couldn't be registered would be found by the next scan, and again beside it by the next try: the same paper
 * twice among the evidence.
 */
async function takeBackCopies({ files, matter, copies }: Intake): Promise<void> {
  if (copies.size === 0) return;
  const byPath = filesByPath((await files.store.get(matter.id)).files);
  for (const [relativePath, { path, stamp }] of copies) {
    if (byPath.get(relativePath)?.observed === undefined) await takeBack(path, stamp);
  }
}

async function incomingFrom(intake: Intake, source: ImportSource): Promise<IncomingFile> {
  const { matter, batch } = intake;
  const place = await placeFor(intake, source);
  const { path, relativePath, isOrdered } = place;
  const observed = observationOf(await stat(path));
  const registered = filesByPath(matter.files).get(relativePath ?? '');
  const isKnown = registered && currentVersion(registered)?.hash === (await documentJobs.hash(path));
  const file: CaseFile = registered ?? {
    id: randomUUID(),
    importedFrom: source.path,
    name: basename(relativePath ?? path),
    ...(relativePath !== undefined && { relativePath }),
    batch,
    role: 'material',
    currentVersionId: '',
    versions: [],
  };
  // The next scan needn't read again what lies in the case folder now.
  const isInFolder = relativePath !== undefined && !isOrdered;
  return {
    file,
    ...(!isKnown && { content: { path, size: observed.size, origin: 'received' } }),
    ...(isOrdered && { isOrdered }),
    note: { batch, ...(isInFolder && { observed }) },
  };
}

interface Place {
  /** Where the bytes are read from. */
  path: string;
  relativePath?: string;
  /** The case graph puts the file there. */
  isOrdered?: boolean;
}

async function placeFor(intake: Intake, { path, nestedPath }: ImportSource): Promise<Place> {
  const { files, matter, promised, copies } = intake;
  // Before anything is copied: a file that is too large would stay in the case folder and be complained of for ever.
  const stats = await stat(path);
  if (!stats.isFile()) throw new Error('每份材料须为不超过 50 MB 的文件');
  if (stats.size > maxFileBytes) throw new Error('每份材料须不超过 50 MB');
  if (matter.projectPath === undefined) return { path };

  const inside = await findInside(matter.projectPath, path);
  if (inside) return inside;
  const folder = posix.join(folderOfRole.material, nestedPath === undefined ? '' : posix.dirname(portable(nestedPath)));
  const isPromised = (relativePath: string) => promised.has(relativePath.toLowerCase());
  const destination = await availablePath(files.store, matter, posix.join(folder, safeName(path)), isPromised);
  const { relativePath } = destination;
  if (files.store.graph) {
    promised.add(relativePath.toLowerCase());
    return { path, relativePath, isOrdered: true };
  }
  await copyIntoFolder(path, destination.path);
  copies.set(relativePath, { path: destination.path, stamp: await fileStamp(destination.path) });
  return { path: destination.path, relativePath };
}

/** The file in the case folder itself, however the path leads there. */
async function findInside(root: string, sourcePath: string): Promise<Place | undefined> {
  try {
    const realRoot = await realpath(root);
    const path = await resolveExistingWorkspacePath(realRoot, await realpath(sourcePath));
    return { path, relativePath: portable(relative(realRoot, path)) };
  } catch {
    return undefined;
  }
}
