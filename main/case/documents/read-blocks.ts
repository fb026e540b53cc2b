import { readFile } from 'node:fs/promises';
import { formatOf } from '../../../common/file-formats.ts';
import { remarkSign } from '../../../common/pdf-text.ts';
import type { PdfText } from './pdf.ts';
import type { Block } from './block.ts';
import { refuseTooMuch } from './refuse-too-much.ts';
import { decodeText } from './utf8-text.ts';

export interface ReadBlocks {
  blocks: Block[];
  /** The pages of a PDF that hold no text of their own. */
  missingPages: number[];
  /** How many pictures stand in the text of a Word document. */
  pictures?: number;
}

/** What a stored document says, as far as it can be read without recognising pictures. */
export async function readBlocks(file: string): Promise<ReadBlocks> {
  const read = await readFormat(file);
  refuseTooMuch(read.blocks);
  return read;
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
