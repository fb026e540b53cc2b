import { copyFile, lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { pathTo, readName } from '../../../base/file-names.ts';
import { hasCode } from '../../../base/has-code.ts';
import { isLeftBeside } from '../../../common/unread-papers.ts';
import { inLanguage } from '../../store/in-language.ts';
import type { Matter } from '../../../common/case.ts';
import { withNativeDialog } from '../../services/native-dialogs.ts';
import type { ImportSource } from '../files/import-file.ts';
import { writeFailure } from '../files/write-failure.ts';
import { type CaseRequest, type CaseSide } from '../owners/case-side.ts';
import { isPassedOver } from '../../threads/workspace-files.ts';

const mostFiles = 500;
const deepestFolder = 12;

/** Takes files and folders into the case. What can't be read is told at the end; the others are there all the same. */
export async function importFiles(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  paths?: readonly string[],
  folder = false,
): Promise<Matter> {
  const { files, store } = owner;
  const matter = await store.get(id);
  const chosen = paths ?? (await choosePaths(side, window, folder));
  if (!chosen) return matter;
  if (!Array.isArray(chosen) || chosen.length > mostFiles || chosen.some((path) => typeof path !== 'string')) {
    throw new Error('材料列表无效，单次最多导入 500 份材料');
  }
  return whileImporting(side, async () => {
    const batch = new Date().toLocaleString('zh-CN', { hour12: false });
    const spare: string[] = [];
    const makeSpare = async () => {
      const folder = await mkdtemp(join(tmpdir(), 'corvelane-import-'));
      spare.push(folder);
      return folder;
    };
    try {
      const sources = await collectSources(chosen, makeSpare);
      if (sources.length === 0) return matter;
      const imported = await files.receiveAll(id, sources, batch);
      side.publish('onChanged', imported.matter);
      if (imported.failures.length > 0) {
        const lines = imported.failures.map(({ path, error }) => `${basename(path)}：${messageOf(error)}`);
        throw new Error(lines.join('\n'));
      }
      return imported.matter;
    } finally {
      for (const folder of spare) await rm(folder, { recursive: true, force: true });
    }
  });
}

/** Counts the reading of materials, with which neither a change of the account nor a restart may interfere. */
export async function whileImporting<Result>(side: CaseSide, operation: () => Promise<Result>): Promise<Result> {
  side.importCount++;
  try {
    return await operation();
  } finally {
    side.importCount--;
  }
}

async function choosePaths(
  side: CaseSide,
  parent: CaseRequest['window'],
  folder: boolean,
): Promise<readonly string[] | undefined> {
  const { shell } = side;
  if (folder) {
    const title = inLanguage(side.application, '选择案件材料文件夹', 'Choose a folder of case materials');
    const path = await withNativeDialog(() => shell.chooseFolder({ title, parent }));
    return path === undefined ? undefined : [path];
  }
  const title = inLanguage(side.application, '导入案件材料', 'Import case materials');
  const paths = await withNativeDialog(() => shell.chooseFiles({ title, parent, multiple: true }));
  return paths.length > 0 ? paths : undefined;
}

/**
 * Every file first: what refuses the whole import must be found before the case changes. A file whose path can't be told as
 * text is copied into `spare`, under the name that was meant.
 */
async function collectSources(paths: readonly string[], spare: () => Promise<string>): Promise<ImportSource[]> {
  const sources: ImportSource[] = [];
  /** The copy keeps the structure of the chosen folder, whose own name comes first in `nestedPath`. */
  async function collect(path: string | Buffer, depth: number, nestedPath: string): Promise<void> {
    if (depth > deepestFolder || sources.length >= mostFiles) {
      throw new Error('文件夹层级或文件数量超过限制，请分批导入');
    }
    const stats = await lstat(path);
    if (stats.isSymbolicLink()) throw new Error(`请导入实际文件，暂不接受符号链接：${basename(nestedPath)}`);
    if (stats.isFile()) {
      const source = { path: typeof path === 'string' ? path : join(await spare(), basename(nestedPath)) };
      if (typeof path !== 'string') await copyFile(path, source.path);
      sources.push(depth === 0 ? source : { ...source, nestedPath });
    } else if (stats.isDirectory()) {
      for (const bytes of await readdir(path, { encoding: 'buffer' })) {
        const name = readName(bytes);
        if (!isPassedOver(name, join(String(path), name)) && !isLeftBeside(name))
          await collect(pathTo(path, bytes), depth + 1, join(nestedPath, name));
      }
    }
  }
  for (const path of paths) await collect(path, 0, basename(path));
  return sources;
}

function messageOf(error: unknown): string {
  if (hasCode(error, 'ENOSPC', 'EDQUOT')) return writeFailure(error);
  return (error instanceof Error && error.message) || '导入失败';
}
