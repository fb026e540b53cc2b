import { createHash, type Hash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable, Writable } from 'node:stream';
import type { FileRef, OpenFileRef } from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { locate, storedCopy } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { safeName } from '../record/file-identity.ts';

/** The last entry of a package tells what the others are. */
export interface HandoffManifest {
  createdAt: string;
  files: {
    name: string;
    fileId: string;
    versionId: string;
    sha256: string;
    source?: string;
    reviewedAt?: string;
  }[];
}

export interface Handoff {
  refs: FileRef[];
  /** Writes the package, which may be larger than the memory, to a file. */
  save: (path: string) => Promise<void>;
}

async function* readAlong(path: string, digest: Hash): AsyncGenerator<Buffer> {
  for await (const part of createReadStream(path, { highWaterMark: 1024 * 1024 }) as AsyncIterable<Buffer>) {
    digest.update(part);
    yield part;
  }
}

/** A package of chosen versions, exactly as they are registered. Fails at once when one of them isn't there. */
export async function prepareHandoff(files: FilesContext, id: string, refs: readonly OpenFileRef[]): Promise<Handoff> {
  if (!Array.isArray(refs) || refs.length < 1 || refs.length > 500) throw new Error('请选择需要交接的文件版本');
  const parts: { path: string; size: number; entry: HandoffManifest['files'][number] }[] = [];
  for (const [index, ref] of refs.entries()) {
    const located = await locate(files, id, ref);
    const { file, version } = located;
    const path = await storedCopy(files, located);
    const entry = {
      name: `${String(index + 1).padStart(3, '0')}-${safeName(file.name)}`,
      fileId: file.id,
      versionId: version.id,
      sha256: version.hash,
      ...(file.source !== undefined && { source: file.source }),
      ...(version.reviewedAt !== undefined && { reviewedAt: version.reviewedAt }),
    };
    parts.push({ path, size: (await stat(path)).size, entry });
  }
  const manifest: HandoffManifest = { createdAt: now(), files: parts.map(({ entry }) => entry) };

  return {
    refs: manifest.files.map(({ fileId, versionId }) => ({ fileId, versionId })),
    async save(target) {
      await replaceFile(target, async (temporary) => {
        const output = createWriteStream(temporary, { flags: 'wx' });
        try {
          // Loaded when it is needed: every start would wait for it.
          const { configure, TextReader, ZipWriter } = await import('@zip.js/zip.js');
          configure({ useWebWorkers: false });
          // These formats are packed already.
          const writer = new ZipWriter(Writable.toWeb(output), { level: 0 });
          for (const { path, size, entry } of parts) {
            const digest = createHash('sha256');
            const bytes = Readable.toWeb(Readable.from(readAlong(path, digest)));
            await writer.add(entry.name, bytes as ReadableStream, { uncompressedSize: size });
            // The list vouches for what the package holds.
            if (digest.digest('hex') !== entry.sha256)
              throw new Error(`保存的副本已被改动，未生成交接包：${entry.name}`);
          }
          await writer.add('交接清单.json', new TextReader(JSON.stringify(manifest, undefined, 2)));
          await writer.close();
        } finally {
          // A package that was broken off is still open, and some systems delete no open file.
          output.destroy();
        }
      });
    },
  };
}
