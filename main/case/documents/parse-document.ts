import { readFile } from 'node:fs/promises';
import type { Anchor } from '../../../common/case.ts';
import { anchors } from './anchors.ts';
import { formatOf, knownFormat } from '../../../common/file-formats.ts';
import { documentJobs } from './document-jobs.ts';
import { refuseTooMuch } from './read-blocks.ts';
import type { Block } from './block.ts';

export type ParseResult =
  | { status: 'ready'; anchors: Anchor[] }
  | { status: 'needs-ocr'; anchors: Anchor[]; error: string };

/** Gives the text of a picture, in Base64. */
export type Recognise = (image: string, mimeType: 'image/png' | 'image/jpeg') => Promise<string>;

/** The passages of a stored document that can be cited: all of them or none. */
export async function parseDocument(file: string, documentId: string, recognise?: Recognise): Promise<ParseResult> {
  const format = formatOf(file);
  const isPicture = knownFormat(format)?.shownAs === 'picture';
  if (isPicture && !recognise) return needsRecognition('图片需要识别，登录服务后重试。');
  if (isPicture && recognise) return readyWith(documentId, [await recognisePicture(file, format, recognise)]);

  const { blocks, missingPages } = await documentJobs.read(file);
  if (missingPages.length > 0 && !recognise) {
    return needsRecognition(`${missingPages.length} 页需要识别，登录服务后重试。当前材料尚未完整解析。`);
  }
  const recognised: Block[] = [];
  for (const page of missingPages) {
    const { png, isBlank } = await documentJobs.drawPage(file, page);
    const text = await recognise!(Buffer.from(png).toString('base64'), 'image/png');
    if (!text.trim() && isBlank) continue;
    if (!text.trim()) throw new Error(`第 ${page} 页无法识别，请提供清晰材料`);
    recognised.push({ text, label: `第 ${page} 页 · OCR 待核对`, page });
  }
  const isBlankText = blocks.length === 0 && knownFormat(format)?.shownAs === 'text';
  if (isBlankText) return { status: 'ready', anchors: [] };
  return readyWith(
    documentId,
    [...blocks, ...recognised].sort((one, other) => (one.page ?? 0) - (other.page ?? 0)),
  );
}

/** A page of a PDF as a data address. */
export async function renderPdfPage(file: string, page: number): Promise<string> {
  const { png } = await documentJobs.drawPage(file, page);
  return `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
}

async function recognisePicture(file: string, format: string, recognise: Recognise): Promise<Block> {
  const image = (await readFile(file)).toString('base64');
  const text = await recognise(image, format === 'png' ? 'image/png' : 'image/jpeg');
  if (!text.trim()) throw new Error('图片无法识别，请提供清晰材料');
  return { text, label: '原图 · OCR 待核对', page: 1 };
}

const maxBlocksAtOnce = 2000;

async function readyWith(documentId: string, blocks: Block[]): Promise<ParseResult> {
  if (blocks.length === 0) throw new Error('材料中未提取到文字，请检查文件。');
  refuseTooMuch(blocks);
  const numbered: Anchor[] = [];
  for (let start = 0; start < blocks.length; start += maxBlocksAtOnce) {
    // A large table takes half a second, in which nothing else could happen.
    if (start > 0) await new Promise(setImmediate);
    numbered.push(...anchors(documentId, blocks.slice(start, start + maxBlocksAtOnce), numbered.length));
  }
  return { status: 'ready', anchors: numbered };
}

function needsRecognition(error: string): ParseResult {
  return { status: 'needs-ocr', anchors: [], error };
}
