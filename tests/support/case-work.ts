import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import type { CaseFile } from '../../common/case.ts';
import { type CaseFiles, caseFiles } from '../../main/case/files/case-files.ts';
import { writeAllOwed } from '../../main/case/files/write-owed.ts';
import { MatterStore } from '../../main/case/record/matter-store.ts';
import { CaseGraphService } from '../../main/case/graph/case-graph-service.ts';

/** A reproducible sequence of numbers below 1. */
export function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

/** Every text ends with this, so that one written by half is found out. */
export const ending = '（完）';

export interface KeptVersion {
  fileId: string;
  versionId: string;
  hash: string;
}

/** The cases as the program opens them when it starts, with or without a graph. */
export async function openCases(root: string, withGraph: boolean) {
  const folder = join(root, 'store');
  const graph = withGraph ? new CaseGraphService(folder, 'local') : undefined;
  const store = new MatterStore(folder, graph);
  await store.initialize();
  await writeAllOwed(store);
  const files = caseFiles(store);
  return {
    graph,
    store,
    files,
    close: async () => {
      await files.drain();
      await store.drain();
      await graph?.close();
    },
  };
}

/**
 * A program that works on a case until it is killed: it imports, edits, organises, restores and moves files at random.
 * `kept` hears of each version once the program may rely on it.
 */
export async function workOnCase(
  root: string,
  withGraph: boolean,
  id: string,
  seed: number,
  kept: (version: KeptVersion) => void,
): Promise<void> {
  const { store, files } = await openCases(root, withGraph);
  const random = randomNumbers(seed);
  const told = new Set<string>();
  await files.sync(id);
  for (;;) {
    // Somebody else saves in the same folder, so any of these may be refused; nothing may be lost by that.
    await workStep(files, root, id, random).catch(() => undefined);
    for (const file of (await store.get(id)).files ?? []) {
      for (const { id: versionId, hash } of file.versions) {
        if (!told.has(versionId)) kept({ fileId: file.id, versionId, hash });
        told.add(versionId);
      }
    }
  }
}

/** One thing that a lawyer or an agent does to the files of a case. */
export async function workStep(files: CaseFiles, root: string, id: string, random: () => number): Promise<unknown> {
  const matter = await files.store.get(id);
  const registered = (matter.files ?? []).filter((file) => !file.missing && file.relativePath !== undefined);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const folder = () => pick(['证据', '证据/合同', '往来', '文书'])!;
  const file: CaseFile | undefined = pick(registered);
  const kind = registered.length < 4 ? 0 : Math.floor(random() * 7);
  if (kind === 0 || !file) {
    const source = join(root, 'sources', `材料 ${Math.floor(random() * 1e6)}.txt`);
    await mkdir(join(root, 'sources'), { recursive: true });
    await writeFile(source, `第 0 稿\n${'租金五千元。'.repeat(Math.floor(random() * 20_000))}${randomUUID()}${ending}`);
    return files.receive(id, source, '导入');
  }
  switch (kind) {
    case 1: {
      const { bytes, version } = await files.bytes(id, { fileId: file.id });
      const [quote = ''] = /^第 \d+ 稿/.exec(bytes.toString()) ?? [];
      const ref = { fileId: file.id, versionId: version.id };
      return files.edit(id, ref, `${quote}\n`, `第 ${Math.floor(random() * 1e6)} 稿\n`);
    }
    case 2: {
      const chosen = [...new Set([file, pick(registered)!, pick(registered)!])];
      const moves = chosen.map(({ id, name }) => ({ fileId: id, toPath: `${folder()}/${name}` }));
      return files.organize(id, moves, { commandId: randomUUID(), title: '归档' });
    }
    case 3: {
      const preview = await files.previewRestore(id, { fileId: file.id, versionId: pick(file.versions)!.id });
      return files.applyRestore(id, preview.token);
    }
    case 4: {
      const from = pick([file.relativePath!, posix.dirname(file.relativePath!)])!;
      const toPath = `${Math.floor(random() * 1e6)} ${posix.basename(from)}`;
      return files.mutateProjectEntry(id, { operation: 'move', path: from, toPath }, async () => undefined);
    }
    case 5:
      await files.store.mutate(id, (matter) => {
        const text = {
          title: `意见 ${Math.floor(random() * 1e6)}`,
          body: '应当付款。',
          createdAt: new Date().toISOString(),
        };
        const parent = pick(matter.artifacts.filter(() => random() < 0.5));
        const version = parent ? { fileId: parent.fileId!, parentId: parent.id } : { fileId: randomUUID() };
        const rest = { kind: 'draft', status: 'draft', basedOnRevision: 0 } as const;
        matter.artifacts.push({ id: randomUUID(), ...version, ...text, ...rest });
      });
      return files.sync(id);
    default:
      return files.update(id, file.id, { role: 'document' });
  }
}
