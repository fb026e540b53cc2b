/*
 * Opens a case for a test on real files: the store and the case folder lie side by side in one
 * temporary folder, and a file service over the store records each matter it publishes. `openCase`
 * creates all this once, and `openStored` wraps it into the object that tests use. Reopening goes
 * through the same wrapper with a new store over the same root. The temporary folder is removed at
 * the end of the test, so a case can be opened only while a test runs.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { CaseFile, Matter } from '../../../common/case.ts';
import type { CaseGraph } from '../record/case-graph.ts';
import { type CaseFiles, caseFiles } from '../files/case-files.ts';
import { MatterStore } from '../record/matter-store.ts';

/** A folder that is gone after the test. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-case-'));
  // Registered right after the folder is made, so that it is removed even if the rest of the
  // set-up fails. The retries help where a file is still held open for a moment.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

export interface OpenCase {
  id: string;
  store: MatterStore;
  files: CaseFiles;
  /** The case folder. */
  folder: string;
  /** What the windows were told, in order. */
  published: Matter[];
  write: (path: string, contents: string | Uint8Array) => Promise<void>;
  read: (path: string) => Promise<string>;
  /** The registered file at a path of the case folder. */
  file: (path: string) => Promise<CaseFile>;
  /** The same case after a start of the program. */
  reopen: () => Promise<OpenCase>;
}

/**
 * Asked once for each `openCase` that is given no graph; one that is given wins, and this isn't
 * called.
 */
let makeGraph: () => Promise<CaseGraph | undefined> = async () => undefined;

/** Has every case of this test file open with a graph. */
export function openCasesWith(make: typeof makeGraph): void {
  makeGraph = make;
}

export async function openCase(given?: CaseGraph): Promise<OpenCase> {
  const graph = given ?? (await makeGraph());
  const root = await temporaryFolder();
  const folder = join(root, '张某诉王某');
  await mkdir(folder);
  const store = new MatterStore(join(root, 'store'), graph);
  const { id } = await store.create({ name: '张某诉王某', position: '原告', objective: '收回租金' });
  // The case is created without a folder; this links it to the one made above.
  await store.mutate(id, (matter) => {
    matter.projectPath = folder;
  });
  return openStored(store, id, folder, graph);
}

/**
 * `published` starts empty for each opening, so a reopened case doesn't carry on the earlier list.
 */
function openStored(store: MatterStore, id: string, folder: string, graph?: CaseGraph): OpenCase {
  const published: Matter[] = [];
  const files = caseFiles(store, (matter) => published.push(matter));
  return {
    id,
    store,
    files,
    folder,
    published,
    async write(path, contents) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), contents);
    },
    read: (path) => readFile(join(folder, path), 'utf8'),
    async file(path) {
      const matter = await store.get(id);
      const file = matter.files?.find(({ relativePath }) => relativePath === path);
      if (!file) throw new Error(`No file is registered at ${path}.`);
      return file;
    },
    async reopen() {
      // Only the store and the file service are new. The graph object is carried over, with
      // whatever it holds in memory.
      const reopened = new MatterStore(store.root, graph);
      await reopened.initialize();
      return openStored(reopened, id, folder, graph);
    },
  };
}
