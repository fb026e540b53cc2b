import { readFile, rm, writeFile } from 'node:fs/promises';
import { replaceFile } from '../../../base/replace-file.ts';
import type { Block } from './block.ts';
import { documentJobs } from './document-jobs.ts';
import { isNothingReadable } from './recognised-text.ts';

/** Gives the text of a picture, in Base64. */
export type Recognise = (image: string, mimeType: 'image/png' | 'image/jpeg') => Promise<string>;

/** Why a model gave no text. */
export class RecognitionError extends Error {
  readonly model: string;

  constructor(model: string, cause: unknown) {
    super(cause instanceof Error ? cause.message : String(cause), { cause });
    this.model = model;
  }
}

/** Hears of each page that a model is about to read, and how many come after it. */
export type TellPage = (place: { page: number; left: number }) => Promise<void>;

/** What was read of each page so far; of a blank one nothing. */
type ReadPages = Record<number, string>;

/**
 * The text of scanned pages, one after the other. What was recognised before one fails lies beside the stored document
 * until all of it is read: a model takes seconds for a page, and somebody pays for each.
 */
export async function recognisePages(
  file: string,
  numbers: readonly number[],
  recognise: Recognise,
  tell?: TellPage,
): Promise<{ blocks: Block[]; forget: () => Promise<void> }> {
  const kept = `${file}.pages`;
  const pages = await readKept(kept);
  const missing = numbers.filter((page) => pages[page] === undefined);
  for (const [index, page] of missing.entries()) {
    await tell?.({ page, left: missing.length - 1 - index });
    pages[page] = await recognisePage(file, page, recognise);
    await replaceFile(kept, (path) => writeFile(path, JSON.stringify(pages)));
  }
  const blocks = numbers
    .map((page) => ({ text: pages[page] ?? '', label: `第 ${page} 页 · OCR 待核对`, page }))
    .filter(({ text }) => text !== '');
  return { blocks, forget: () => rm(kept, { force: true }) };
}

async function recognisePage(file: string, page: number, recognise: Recognise): Promise<string> {
  const { png, isBlank } = await documentJobs.drawPage(file, page);
  // The back of a sheet: models answer with an apology, or with what shines through.
  if (isBlank) return '';
  const text = await recognise(Buffer.from(png).toString('base64'), 'image/png').catch((cause: unknown) => {
    if (!(cause instanceof RecognitionError)) throw cause;
    throw new Error(`第 ${page} 页识别失败（${cause.model}）：${cause.message}`, { cause });
  });
  if (isNothingReadable(text)) throw new Error(`第 ${page} 页无法识别，请提供清晰材料`);
  return text;
}

async function readKept(path: string): Promise<ReadPages> {
  try {
    return JSON.parse(await readFile(path, 'utf8')) as ReadPages;
  } catch {
    // None yet, or a damaged one: then the pages are read again.
    return {};
  }
}
