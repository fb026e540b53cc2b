/*
 * Builds a case for other benchmarks: generated texts in a temporary folder, a matter in a new
 * store, and a sync that reads the texts in. The sync is given only the matter's id, so
 * `projectPath` has to be set before it. Whoever opens the case must call `end`, or its folder
 * stays on the disk.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type CaseFiles, caseFiles } from '../main/case/files/case-files.ts';
import { MatterStore } from '../main/case/record/matter-store.ts';

export interface LargeCase {
  id: string;
  folder: string;
  store: MatterStore;
  files: CaseFiles;
  end: () => Promise<void>;
}

const clauses = [
  '逾期付款的，按日支付违约金',
  '押金于退租后十日内退还',
  '未经书面同意不得转租',
  '维修费用由出租人承担',
];

/** Texts of 200 lines each. */
export async function writeTexts(folder: string, count: number): Promise<void> {
  // Not recursive: the parent must exist and the folder itself must not, or this throws.
  await mkdir(folder);
  for (let number = 0; number < count; number++) {
    const lines = Array.from({ length: 200 }, (_, line) => `${number} 号文件第 ${line} 条：${clauses[line % 4]}`);
    await writeFile(join(folder, `材料 ${number}.txt`), lines.join('\n'));
  }
}

/** A case of 500 texts with 200 lines each: 100,000 passages in a record of 27 MB. */
export async function openLargeCase(): Promise<LargeCase> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const folder = join(root, 'case');
  await writeTexts(folder, 500);
  const store = new MatterStore(join(root, 'store'));
  const files = caseFiles(store);
  const { id } = await store.create({ name: 'Bench', position: 'Plaintiff', objective: 'Speed' });
  await store.mutate(id, (matter) => {
    matter.projectPath = folder;
  });
  await files.sync(id);
  return {
    id,
    folder,
    store,
    files,
    async end() {
      // Both are drained before the folder that they work in is deleted.
      await files.drain();
      await store.drain();
      await rm(root, { recursive: true, force: true });
    },
  };
}
