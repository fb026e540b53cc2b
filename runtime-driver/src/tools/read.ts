import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { decodeText } from '../text-encoding.ts';
import { mailText } from './mail-text.ts';
import { answer, fileProblem, placeInProject } from './tool.ts';
import type { NativeTool, NativeToolResult } from './tool.ts';

const LINE_LIMIT = 2000;
const CHARACTER_LIMIT = 40_000;
export const LARGEST_TEXT = 50_000_000;
const LARGEST_PICTURE = 30_000_000;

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
  async execute(_id, params, _signal, _onUpdate, context) {
    const {
      path,
      offset = 1,
      limit = LINE_LIMIT,
      column = 1,
    } = params as { path: string; offset?: number; limit?: number; column?: number };
    const file = await placeInProject(context.cwd, path);
    const extension = extname(file).toLowerCase();
    try {
      const stats = await stat(file);
      // Such as a device or a pipe, which may have no end.
      if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
      const { size } = stats;
      const kind = documentKinds[extension];
      if (kind) throw new Error(documentAdvice(path, kind));
      const mimeType = pictureTypes[extension];
      if (mimeType) return await readPicture(path, file, mimeType, size);
      if (otherPictures.test(extension))
        throw new Error(
          `${path} is a picture in a format that models don't take. Make a PNG copy with bash and read that.`,
        );
      if (size > LARGEST_TEXT)
        throw new Error(`${path} has ${megabytes(size)}, too much to read. Search it with grep.`);
      const bytes = await readFile(file);
      const source = decodeText(bytes);
      if (source) context.knownTexts.add(source.text);
      const decoded = extension === '.eml' ? { text: mailText(bytes) } : source;
      if (!decoded) throw new Error(`${path} is no text file (${megabytes(size)}).`);
      // A model with a small window would have no room left for its work.
      const room = Math.min(CHARACTER_LIMIT, (context.getContextUsage()?.contextWindow ?? Infinity) / 4);
      return answer(excerpt(decoded.text, { offset, limit: Math.min(limit, LINE_LIMIT), column }, room));
    } catch (error) {
      throw fileProblem(error, path);
    }
  },
};

function documentAdvice(path: string, kind: string): string {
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

/** A part of a text that fits into one answer, with a note of what is left and how to get it. */
function excerpt(text: string, from: { offset: number; limit: number; column: number }, characters: number): string {
  if (!text) return '[The file is empty.]';
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  if (lines.at(-1) === '') lines.pop();
  if (from.offset > lines.length)
    throw new Error(`The file has only ${lines.length} lines; line ${from.offset} is beyond its end.`);
  const given: string[] = [];
  let room = Math.floor(characters);
  for (let number = from.offset; number <= lines.length && given.length < from.limit; number++) {
    const start = number === from.offset ? from.column - 1 : 0;
    const line = (lines[number - 1] ?? '').slice(start);
    if (line.length <= room) {
      given.push(line);
      room -= line.length + 1;
    } else if (given.length > 0) {
      break;
    } else {
      const column = start + room + 1;
      return `${line.slice(0, room)}\n\n[Line ${number} goes on: read with offset ${number} and column ${column}. The file has ${lines.length} lines.]`;
    }
  }
  const last = from.offset + given.length - 1;
  const rest = last < lines.length ? ` Read on with offset ${last + 1}.` : '';
  const whole = from.offset === 1 && from.column === 1 && !rest;
  return whole
    ? given.join('\n')
    : `${given.join('\n')}\n\n[Lines ${from.offset} to ${last} of ${lines.length}.${rest}]`;
}

function megabytes(size: number): string {
  return size < 100_000 ? `${Math.ceil(size / 1000)} KB` : `${(size / 1_000_000).toFixed(1)} MB`;
}
