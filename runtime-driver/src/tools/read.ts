/*
 * Turns a path into an excerpt of text, a picture as Base64, or an error whose words say how to go
 * on. `execute` resolves the path, checks what is on disk and sorts by extension before it reads
 * any content. Pictures are read here, while texts and mails go through `context.reading`, whose
 * hash is then noted in `knownTexts`.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { answer, fileProblem, placeInProject } from './tool.ts';
import type { NativeTool, NativeToolResult } from './tool.ts';

/**
 * Both the default and the ceiling: a larger `limit` is cut down to it.
 */
const LINE_LIMIT = 2000;
const CHARACTER_LIMIT = 40_000;
/**
 * Changing a text file obeys the same bound, so both move together.
 */
export const LARGEST_TEXT = 50_000_000;
const LARGEST_PICTURE = 30_000_000;

/**
 * Keys are lower case with their dot, as `execute` looks them up. The name alone decides; the
 * content isn't examined.
 */
const pictureTypes: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};

/** Pictures that no model takes. */
const otherPictures = /\.(tiff?|bmp|heic|heif|avif)$/;

/** Documents whose text is not simply their bytes. */
export const documentKinds: Record<string, string> = {
  '.pdf': 'a PDF',
  '.docx': 'a Word document',
  '.doc': 'an old Word document',
  '.rtf': 'a formatted document',
  '.xlsx': 'an Excel workbook',
  '.xls': 'an old Excel workbook',
  '.pptx': 'a presentation',
  '.ppt': 'an old presentation',
  '.odt': 'an OpenDocument text',
  '.wps': 'a WPS document',
  '.msg': 'an Outlook mail',
};

export const readTool: NativeTool = {
  name: 'read',
  label: 'Read',
  readOnly: true,
  description:
    'Read a text file (any encoding, GB18030 included), a mail (.eml) or look at a picture (PNG, JPEG, GIF, WebP). ' +
    `Gives up to ${LINE_LIMIT} lines; a longer file is read on with "offset". ` +
    'Of PDF and Word files the case tools give the text, in numbered passages to cite; take Excel files apart with bash.',
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string', description: 'File to read, relative to the project folder or absolute.' },
      offset: { type: 'integer', minimum: 1, description: 'First line to give; 1 is the first line of the file.' },
      limit: { type: 'integer', minimum: 1, description: 'How many lines to give at most.' },
      column: {
        type: 'integer',
        minimum: 1,
        description: 'First character of the first line, to go on within a very long line.',
      },
    },
    required: ['path'],
  },
  async execute(_id, params, signal, _onUpdate, context) {
    const {
      path,
      offset = 1,
      limit = LINE_LIMIT,
      column = 1,
    } = params as { path: string; offset?: number; limit?: number; column?: number };
    // Outside the `try`, so an error from here reaches the caller without passing through
    // `fileProblem`.
    const file = await placeInProject(context.cwd, path);
    const extension = extname(file).toLowerCase();
    try {
      const stats = await stat(file);
      // Such as a device or a pipe, which may have no end.
      if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
      const { size } = stats;
      // Asked before any size check: a huge PDF gets the advice on how to extract its text, not a
      // complaint about its size.
      const kind = documentKinds[extension];
      if (kind) throw new Error(documentAdvice(path, kind));
      const mimeType = pictureTypes[extension];
      // Without `await`, a failed read would slip past the `catch` below.
      if (mimeType) return await readPicture(path, file, mimeType, size);
      if (otherPictures.test(extension))
        throw new Error(
          `${path} is a picture in a format that models don't take. Make a PNG copy with bash and read that.`,
        );
      if (size > LARGEST_TEXT)
        throw new Error(`${path} has ${megabytes(size)}, too much to read. Search it with grep.`);
      // A model with a small window would have no room left for its work.
      const room = Math.min(CHARACTER_LIMIT, (context.getContextUsage()?.contextWindow ?? Infinity) / 4);
      // With a context window of 100,000, `room` is 25,000; with 200,000 or an unknown one,
      // CHARACTER_LIMIT holds. It may be a fraction, which the excerpt rounds down.
      const part = { offset, limit: Math.min(limit, LINE_LIMIT), column, room };
      const isMail = extension === '.eml';
      const { excerpt, hash } = await context.reading.readText(
        { path: file, maxBytes: LARGEST_TEXT, isMail, ...part },
        signal,
      );
      // The hash covers the whole decoded file, even where the excerpt is only a part. For a mail
      // it is taken from the source, not from the readable text, and it is missing if the source
      // can't be decoded.
      if (hash !== undefined) context.knownTexts.addHash(hash);
      if (excerpt === undefined) throw new Error(`${path} is no text file (${megabytes(size)}).`);
      return answer(excerpt);
    } catch (error) {
      // The errors thrown above come through here too, not just those of the file system.
      throw fileProblem(error, path);
    }
  },
};

function documentAdvice(path: string, kind: string): string {
  // Tested on the path as it was given, hence the `i`. An old `.doc` doesn't count and gets the
  // other advice.
  const isCaseMaterial = /\.(pdf|docx)$/i.test(path);
  return (
    `${path} is ${kind}, which can't be read as plain text. ` +
    (isCaseMaterial
      ? 'The case tools (case_search, read_case_file, read_source) give its text in numbered passages that can be ' +
        'cited. If this session has no such tools, extract the text with bash '
      : 'The case tools have no text of it either. Extract it with bash ') +
    '(pdftotext, textutil, soffice --headless, Python: whatever is there). A scan has none: turn its pages into PNG ' +
    'pictures and read those. Such copies belong into the temporary folder, not among the case files. If nothing works, ' +
    'say that this file could not be read.'
  );
}

/**
 * `path` is for the messages and `file` for the disk. The size is checked first, so that a picture
 * over the limit is never loaded.
 */
async function readPicture(path: string, file: string, mimeType: string, size: number): Promise<NativeToolResult> {
  if (size > LARGEST_PICTURE) {
    throw new Error(
      `${path} has ${megabytes(size)}; a picture to look at may have ${megabytes(LARGEST_PICTURE)} at most. Make a smaller copy with bash.`,
    );
  }
  return {
    ...answer(`The picture ${path} (${mimeType}).`),
    pictures: [{ data: await readFile(file, 'base64'), mimeType }],
  };
}

/**
 * Kilobytes are rounded up, so that one byte gives "1 KB" and not zero; from 100,000 bytes on it
 * is megabytes, beginning with "0.1 MB".
 */
function megabytes(size: number): string {
  return size < 100_000 ? `${Math.ceil(size / 1000)} KB` : `${(size / 1_000_000).toFixed(1)} MB`;
}
