import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, posix, relative } from 'node:path';
import type { CaseFile, Matter } from '../../../common/case.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import type { CaseFiles } from './case-files.ts';
import { documentJobs } from './documents/document-jobs.ts';
import { maxFileBytes, observationOf, portable, safeName } from './file-identity.ts';
import { type IncomingFile, registerFiles } from './register-files.ts';
import { currentVersion, filesByPath } from './registered-files.ts';
import { copyIntoFolder } from './working-copies.ts';

export interface ImportSource {
  path: string;
  /** Its path below a folder that the user chose, beginning with that folder's name. */
  nestedPath?: string;
}

export interface ImportFailure {
  path: string;
  error: unknown;
}

/**
 * Takes files into the case: where they lie, when that is in the case folder, else as copies among the materials there.
 * What can't be taken in is answered, and the others are there all the same.
 */
export async function receiveFiles(
  files: CaseFiles,
  id: string,
  sources: readonly ImportSource[],
  batch: string,
): Promise<ImportFailure[]> {
  const failures: ImportFailure[] = [];
  // The case graph writes each file only after its registration, so the next one's name can't be chosen before.
  const rounds = files.store.graph ? sources.map((source) => [source]) : [sources];
  for (const round of rounds) {
    const matter = await files.migrate(id);
    const pathOf = new Map<string, string>();
    const taken = new Set<string | undefined>();
    async function* incoming(): AsyncGenerator<IncomingFile> {
      for (const source of round) {
        try {
          const item = await incomingFrom(files, matter, source, batch);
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
    await registerFiles(files, id, incoming(), ({ id }, error) => failures.push({ path: pathOf.get(id)!, error }));
  }
  return failures;
}

async function incomingFrom(
  files: CaseFiles,
  matter: Matter,
  source: ImportSource,
  batch: string,
): Promise<IncomingFile> {
  const place = await placeFor(files, matter, source);
  const { path, relativePath, isOrdered } = place;
  const { size, ...times } = observationOf(await stat(path));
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
    ...(!isKnown && { content: { path, size, origin: 'received' } }),
    ...(isOrdered && { isOrdered }),
    note: { batch, ...(isInFolder && { observed: { size, ...times } }) },
  };
}

interface Place {
  /** Where the bytes are read from. */
  path: string;
  relativePath?: string;
  /** The case graph puts the file there. */
  isOrdered?: boolean;
}

async function placeFor(files: CaseFiles, matter: Matter, { path, nestedPath }: ImportSource): Promise<Place> {
  // Before anything is copied: a file that is too large would stay in the case folder and be complained of for ever.
  const stats = await stat(path);
  if (!stats.isFile()) throw new Error('每份材料须为不超过 50 MB 的文件');
  if (stats.size > maxFileBytes) throw new Error('每份材料须不超过 50 MB');
  if (matter.projectPath === undefined) return { path };

  const inside = await findInside(matter.projectPath, path);
  if (inside) return inside;
  const folder = posix.join('材料', nestedPath === undefined ? '' : posix.dirname(portable(nestedPath)));
  const destination = await files.availablePath(matter, posix.join(folder, safeName(path)));
  const { relativePath } = destination;
  if (files.store.graph) return { path, relativePath, isOrdered: true };
  await copyIntoFolder(path, destination.path);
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
