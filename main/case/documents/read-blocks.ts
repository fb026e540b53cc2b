import { readFile } from 'node:fs/promises';
import { formatOf } from '../../../common/file-formats.ts';
import { remarkSign } from '../../../common/pdf-text.ts';
import type { PdfText } from './pdf.ts';
import type { Block } from './block.ts';

export interface ReadBlocks {
  blocks: Block[];
  /** The pages of a PDF that hold no text of their own. */
  missingPages: number[];
  /** How many pictures stand in the text of a Word document. */
  pictures?: number;
}

const maxCharacters = 2_000_000;
/** Each passage is a record of its own; more than these are no text that anybody cites. */
const maxBlocks = 200_000;

/** What a stored document says, as far as it can be read without recognising pictures. */
export async function readBlocks(file: string): Promise<ReadBlocks> {
  const read = await readFormat(file);
  refuseTooMuch(read.blocks);
  return read;
}

export function refuseTooMuch(blocks: readonly Block[]): void {
  // The blanks between the cells of a table are no text.
  const characters = blocks.reduce((sum, { text }) => sum + text.replace(/ {2,}/g, ' ').length, 0);
  if (characters > maxCharacters || blocks.length > maxBlocks) {
    throw new Error('材料文字超过首版处理上限，请拆分后导入。');
  }
}

async function readFormat(file: string): Promise<ReadBlocks> {
  switch (formatOf(file)) {
    case 'pdf': {
      // The readers take a while to load and much memory, so only who needs one loads it.
      const { readPdf } = await import('./pdf.ts');
      return pageBlocks(await readPdf(file));
    }
    case 'docx': {
      const { readDocx } = await import('./read-docx.ts');
      return { ...(await readDocx(await readFile(file))), missingPages: [] };
    }
    case 'txt':
    case 'md':
    case 'csv':
    case 'tsv':
      return { blocks: lineBlocks(decodeText(await readFile(file))), missingPages: [] };
    default:
      throw new Error('暂不支持此格式，请转换为 PDF、DOCX、PNG/JPEG 或 UTF-8 文本。');
  }
}

/** A blank page has no passage, and nothing is missing of it. */
function pageBlocks({ pages, attached }: PdfText): ReadBlocks {
  const blocks: Block[] = [];
  const missingPages: number[] = [];
  for (const [index, { text, isPartial, isRecognised }] of pages.entries()) {
    const page = index + 1;
    const label = `第 ${page} 页${isRecognised ? ' · OCR 待核对' : ''}`;
    if (isPartial) missingPages.push(page);
    else if (text !== '') blocks.push({ text, label, page });
  }
  for (const [index, name] of attached.entries())
    blocks.push({ text: remarkSign + name, label: `附件 ${index + 1}`, page: pages.length });
  return { blocks, missingPages };
}

/** Numbered as an editor numbers them, so blank lines count. */
export function lineBlocks(text: string): Block[] {
  return text
    .split(/\r?\n/)
    .map((line, index) => ({ text: line, label: `第 ${index + 1} 行` }))
    .filter((block) => block.text.trim() !== '');
}

/** The text of a file in UTF-8. Anything else would come out as other words than the author's. */
export function decodeText(bytes: Uint8Array): string {
  try {
    // Two bytes for each letter are no mistake in UTF-8, but no word would ever be found.
    if (bytes.includes(0)) throw new Error('The file holds a null character.');
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch (cause) {
    throw new Error('文本不是 UTF-8 编码，请另存为 UTF-8 后重新导入。', { cause });
  }
}
