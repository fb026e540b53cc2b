import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFile, mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { timeOf } from './time-of.ts';
import { CaseFiles } from '../main/case/files/case-files.ts';
import { MatterStore } from '../main/case/record/matter-store.ts';
import { CaseGraphService } from '../main/case/graph/case-graph-service.ts';
import { writeCaseDocuments } from './case-documents.ts';

export interface ImportTimes {
  /** Copying the same files, hashing the copies and reading the PDF files with `pdftotext`. */
  plain: number;
  /** Importing them into a case, until their versions are kept, read and recorded. */
  first: number;
  /** Looking through the folder again when nothing changed. */
  again: number;
}

let measured: Promise<ImportTimes> | undefined;

/** The shortest times of three rounds, taken once for all figures that need them. */
export function importTimes(): Promise<ImportTimes> {
  return (measured ??= measureRounds());
}

export interface GraphImportTimes {
  /** Importing into a case without a graph. */
  plain: number;
  withGraph: number;
}

/** The shortest times of three rounds. */
export async function graphImportTimes(): Promise<GraphImportTimes> {
  const rounds = await inRounds(async (folder, paths) => ({
    plain: (await importInto(join(folder, 'plain'), paths)).first,
    withGraph: (await importInto(join(folder, 'graph'), paths, true)).first,
  }));
  return {
    plain: Math.min(...rounds.map(({ plain }) => plain)),
    withGraph: Math.min(...rounds.map(({ withGraph }) => withGraph)),
  };
}

async function measureRounds(): Promise<ImportTimes> {
  const rounds = await inRounds(async (folder, paths) => ({
    plain: await copyPlainly(paths, join(folder, 'plain')),
    ...(await importInto(folder, paths)),
  }));
  const shortest = (part: keyof ImportTimes) => Math.min(...rounds.map((times) => times[part]));
  return { plain: shortest('plain'), first: shortest('first'), again: shortest('again') };
}

async function inRounds<Times>(
  measure: (folder: string, paths: readonly string[]) => Promise<Times>,
): Promise<Times[]> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  try {
    const sources = join(root, 'sources');
    await writeCaseDocuments(sources);
    const paths = (await readdir(sources)).map((name) => join(sources, name));
    const rounds: Times[] = [];
    // Nothing is deleted before the end: a disk is busy with that for seconds, while the next import is measured.
    for (const round of [1, 2, 3]) rounds.push(await measure(join(root, String(round)), paths));
    return rounds;
  } finally {
    await rm(root, { recursive: true, force: true });
  }
}

async function copyPlainly(paths: readonly string[], folder: string): Promise<number> {
  await mkdir(folder, { recursive: true });
  return timeOf(async () => {
    for (const [index, path] of paths.entries()) {
      const copy = join(folder, String(index));
      await copyFile(path, copy);
      createHash('sha256')
        .update(await readFile(copy))
        .digest('hex');
      if (path.endsWith('.pdf')) await promisify(execFile)('pdftotext', [copy, '-'], { maxBuffer: 1e8 });
    }
  });
}

export async function importInto(
  folder: string,
  paths: readonly string[],
  withGraph = false,
): Promise<Omit<ImportTimes, 'plain'>> {
  const projectPath = join(folder, 'case');
  await mkdir(projectPath, { recursive: true });
  const root = join(folder, 'store');
  const graph = withGraph ? new CaseGraphService(root, 'local') : undefined;
  const store = new MatterStore(root, graph);
  const files = new CaseFiles(store);
  const { id } = await store.create({ name: 'Bench', position: 'Plaintiff', objective: 'Speed' });
  await store.mutate(id, (matter) => {
    matter.projectPath = projectPath;
  });
  const sources = paths.map((path) => ({ path }));
  const first = await timeOf(async () => {
    const { matter, failures } = await files.receiveAll(id, sources, '');
    const open = matter.documents.filter(({ status }) => status !== 'ready' && status !== 'needs-ocr');
    if (failures.length + open.length > 0) throw new Error('Not every document could be imported.');
  });
  const again = await timeOf(() => files.sync(id));
  await graph?.close();
  return { first, again };
}
