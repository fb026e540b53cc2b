/*
 * Turns a stored document into numbered anchors, or reports that text recognition is needed first.
 * A picture goes to the recogniser as a single page; other formats are read by documentJobs, and
 * the pages it lists as missing are recognised and merged in. Blocks from either path go through
 * readyWith, which numbers them in batches. Without a recogniser, a picture or a missing page
 * gives needs-ocr and no anchors, while failures are thrown.
 */
import { readFile } from 'node:fs/promises';
import type { Anchor } from '../../../common/case.ts';
import { anchors } from './anchors.ts';
import { formatOf, knownFormat } from '../../../common/file-formats.ts';
import { documentJobs } from './document-jobs.ts';
import { refuseTooMuch } from './refuse-too-much.ts';
import type { Block } from './block.ts';
import { RecognitionError, type Recognise, recognisePages, type TellPage } from './recognise-pages.ts';
import { isNothingReadable } from './recognised-text.ts';

export type ParseResult =
  | { status: 'ready'; anchors: Anchor[]; pictures?: number }
  | { status: 'needs-ocr'; anchors: Anchor[]; error: string };

/** The passages of a stored document that can be cited: all of them or none. */
export async function parseDocument(
  file: string,
  documentId: string,
  recognise?: Recognise,
  tell?: TellPage,
  take?: (count: number) => void,
): Promise<ParseResult> {
  const format = formatOf(file);
  const isPicture = knownFormat(format)?.shownAs === 'picture';
  if (isPicture && !recognise) return needsRecognition('图片需要识别，登录服务后重试。');
  if (isPicture && recognise) {
    await tell?.({ page: 1, left: 0 });
    return readyWith(documentId, [await recognisePicture(file, format, recognise)]);
  }

  const { blocks, missingPages, pictures = 0 } = await documentJobs.read(file, take);
  if (missingPages.length > 0 && !recognise) {
    return needsRecognition(`${missingPages.length} 页需要识别，登录服务后重试。当前材料尚未完整解析。`);
  }
  const recognised = recognise && (await recognisePages(file, missingPages, recognise, tell));
  // Must come before readyWith, which throws when there are no blocks: an empty text file is ready
  // with nothing to cite.
  const isBlankText = blocks.length === 0 && knownFormat(format)?.shownAs === 'text';
  if (isBlankText) return { status: 'ready', anchors: [] };
  const pages = [...blocks, ...(recognised?.blocks ?? [])];
  const result = await readyWith(
    documentId,
    pages.sort((one, other) => (one.page ?? 0) - (other.page ?? 0)),
  );
  // Reached only once the anchors exist, since a throw in readyWith skips it.
  await recognised?.forget();
  return pictures > 0 ? { ...result, pictures } : result;
}

/** A page of a PDF as a data address. */
export async function renderPdfPage(file: string, page: number): Promise<string> {
  const { png } = await documentJobs.drawPage(file, page);
  return `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
}

async function recognisePicture(file: string, format: string, recognise: Recognise): Promise<Block> {
  const image = (await readFile(file)).toString('base64');
  const text = await recognise(image, format === 'png' ? 'image/png' : 'image/jpeg').catch((cause: unknown) => {
    // Only recognition errors are reworded with their model; others pass unchanged.
    if (!(cause instanceof RecognitionError)) throw cause;
    throw new Error(`图片识别失败（${cause.model}）：${cause.message}`, { cause });
  });
  if (isNothingReadable(text)) throw new Error('图片无法识别，请提供清晰材料');
  return { text, label: '原图 · OCR 待核对', page: 1 };
}

const maxBlocksAtOnce = 2000;

async function readyWith(documentId: string, blocks: Block[]): Promise<ParseResult & { status: 'ready' }> {
  if (blocks.length === 0) throw new Error('材料中未提取到文字，请检查文件。');
  refuseTooMuch(blocks);
  const numbered: Anchor[] = [];
  for (let start = 0; start < blocks.length; start += maxBlocksAtOnce) {
    // A large table takes half a second, in which nothing else could happen.
    if (start > 0) await new Promise(setImmediate);
    // The count so far lets numbering go on across batches: 4500 blocks run as 2000, 2000 and 500,
    // starting from 0, 2000 and 4000 if each block gives one anchor.
    numbered.push(...anchors(documentId, blocks.slice(start, start + maxBlocksAtOnce), numbered.length));
  }
  return { status: 'ready', anchors: numbered };
}

function needsRecognition(error: string): ParseResult {
  return { status: 'needs-ocr', anchors: [], error };
}
