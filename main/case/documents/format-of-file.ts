import { open } from 'node:fs/promises';
import { formatOf } from '../../../common/file-formats.ts';

/** Office programs list the parts of a document at its end, the last ones there. */
const listBytes = 64 * 1024;
const partsOfFormats = { word: 'docx', xl: 'xlsx', ppt: 'pptx' } as const;

/**
 * In which format a file is: PDFs and office documents say so themselves, whatever somebody has called them. Of others only
 * the ending of their name tells it. `content` is the bytes, or the path of a file that holds them.
 */
export async function formatOfFile(content: Uint8Array | string, name: string): Promise<string> {
  const [start, end] = typeof content === 'string' ? await readEnds(content) : [content, content.subarray(-listBytes)];
  const textOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1');
  if (textOf(start.subarray(0, 5)) === '%PDF-') return 'pdf';
  if (textOf(start.subarray(0, 4)) === 'PK\u0003\u0004') {
    const [, folder] = /PK[^]{44}(word|xl|ppt)\//.exec(textOf(end)) ?? [];
    if (folder) return partsOfFormats[folder as keyof typeof partsOfFormats];
  }
  return formatOf(name) || 'txt';
}

async function readEnds(path: string): Promise<[Uint8Array, Uint8Array]> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const read = async (position: number, length: number) => {
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
      return buffer.subarray(0, bytesRead);
    };
    return [await read(0, 5), await read(Math.max(0, size - listBytes), listBytes)];
  } finally {
    await file.close();
  }
}
