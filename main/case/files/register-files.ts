import type { CaseFile, FileVersionOrigin } from '../../../common/case.ts';
import type { FilesContext } from './files-context.ts';
import { type NewVersion, registerVersions, storeOriginal } from './register-version.ts';
import { writeOwed } from './write-owed.ts';

/**
 * Taking many files into a case. While some are being read, the next ones are copied, and those that are ready are
 * registered in one save.
 */

export interface IncomingFile {
  /** Registered already, or the record of a file to be registered. */
  file: CaseFile;
  /** Where the bytes of a new version are. Without it only the file's record changes. */
  content?: { path: string; size: number; origin: FileVersionOrigin };
  /** The version is still to be written to the file's place. */
  isOrdered?: boolean;
  /** What else is to be put into the file's record. */
  note?: Partial<CaseFile>;
}

const maxGroupFiles = 16;
const maxGroupBytes = 64 * 1024 * 1024;
/** Groups that are being read while the next one comes. */
const maxGroupsAhead = 3;

/** A file that can't be taken in is told to `failed`, which must not fail itself, and the others go on. */
export async function registerFiles(
  files: FilesContext,
  id: string,
  incoming: AsyncIterable<IncomingFile>,
  failed: (file: CaseFile, error: unknown) => void,
): Promise<void> {
  const store = async (item: IncomingFile): Promise<StoredFile | undefined> => {
    try {
      return { item, ...(item.content && { version: await storeVersion(files, id, item, item.content) }) };
    } catch (error) {
      failed(item.file, error);
      return undefined;
    }
  };
  const ready = new Set<Promise<StoredFile | undefined>>();
  const begin = (item: IncomingFile) => {
    const stored = store(item);
    const read = async () => (await stored)?.version?.original.outcome;
    read().then(() => ready.add(stored), console.error);
    return stored;
  };
  const groups: Promise<StoredFile | undefined>[][] = [];
  const reads: Promise<void>[] = [];
  /** With the first group go those behind it for which nobody has to wait: a save of a large case takes its time. */
  const registerFirst = async () => {
    const stored = await Promise.all(groups.shift() ?? []);
    while (groups[0]?.every((one) => ready.has(one))) stored.push(...(await Promise.all(groups.shift()!)));
    const group = stored.filter((one) => one !== undefined);
    if (group.length > 0) reads.push((await registerGroup(files, id, group)).read);
  };

  /** The next files are copied meanwhile. */
  let registering = Promise.resolve();
  let bytes = 0;
  try {
    for await (const item of incoming) {
      const size = item.content?.size ?? 0;
      const group = groups.at(-1);
      if (group && group.length < maxGroupFiles && bytes + size <= maxGroupBytes) {
        group.push(begin(item));
        bytes += size;
      } else {
        if (groups.length > maxGroupsAhead) {
          await registering;
          registering = registerFirst();
          // A failure is told where it is waited for.
          registering.catch(() => undefined);
        }
        groups.push([begin(item)]);
        bytes = size;
      }
    }
    await registering;
    while (groups.length > 0) await registerFirst();
  } finally {
    await Promise.allSettled([registering]);
    await Promise.all(reads);
  }
}

interface StoredFile {
  item: IncomingFile;
  version?: NewVersion;
}

async function storeVersion(
  files: FilesContext,
  id: string,
  { file, isOrdered }: IncomingFile,
  { path, origin }: NonNullable<IncomingFile['content']>,
): Promise<NewVersion> {
  const original = await storeOriginal(files, id, file.name, path);
  files.versions.storeAhead(id, files.store.originalPath(id, original), original.hash);
  return { file, original, origin, options: isOrdered ? { isOrdered } : {} };
}

/** Whoever takes longer to be read is shown as being read. */
const maxReadingMs = 1000;

async function registerGroup(
  files: FilesContext,
  id: string,
  group: readonly StoredFile[],
): Promise<{ read: Promise<void> }> {
  const stored = group.flatMap(({ version }) => version ?? []);
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>((resolve) => (timer = setTimeout(() => resolve(undefined), maxReadingMs)));
  const outcomes = await Promise.all(stored.map(({ original }) => Promise.race([original.outcome, late])));
  clearTimeout(timer);

  const versions = stored.map((version, index) => ({ ...version, outcome: outcomes[index] }));
  const notes = new Map(group.map(({ item }) => [item.file.id, item.note]));
  const { read } = await registerVersions(files, id, versions, (matter) => {
    for (const file of matter.files ?? []) Object.assign(file, notes.get(file.id));
  });
  if (!group.some(({ item }) => item.isOrdered)) return { read };
  const published = read.then(async () => files.publish(await writeOwed(files.store, id)));
  published.catch(() => undefined);
  return { read: published };
}
