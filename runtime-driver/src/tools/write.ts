/*
 * Replaces or creates a whole text file for the model, but overwrites existing text only if the
 * session already knows it. The old file is read first, its text is checked against
 * `context.knownTexts`, and the written text joins that set, so a later write can replace it.
 */
import { existsSync } from 'node:fs';
import { newTextFile, readTextFile, refuseDocument, unifiedDiff, writeTextFile } from './file-change.ts';
import { answer, fileProblem, placeInProject } from './tool.ts';
import type { NativeTool } from './tool.ts';

const UNKNOWN_TEXT =
  'holds a text that you have not read, or that somebody has changed since. Nothing was written. Read it with "read", and keep ' +
  'what others wrote; to change a part of it use edit.';

export const writeTool: NativeTool = {
  name: 'write',
  label: 'Write',
  readOnly: false,
  description:
    'Write a text file as a whole: a new one, or in place of an existing one, whose encoding is kept. ' +
    'Missing folders are made. To change part of a file use edit. Word and PDF documents are made with the case tools.',
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string', description: 'File to write, relative to the project folder or absolute.' },
      content: { type: 'string', description: 'The whole text of the file.' },
    },
    required: ['path', 'content'],
  },
  // Content that equals the old text passes even when unknown, since nobody's changes are lost.
  // Line ends become "\n" before that comparison; "a\r\nb\n" splits into three parts and counts as
  // 2 lines, because the final break opens no new one.
  async execute(_id, params, _signal, _onUpdate, context) {
    const { path, content } = params as { path: string; content: string };
    refuseDocument(path);
    const file = await placeInProject(context.cwd, path);
    try {
      const old = existsSync(file) ? readTextFile(file, path) : undefined;
      const text = content.replaceAll('\r\n', '\n');
      if (old && old.text !== text && !context.knownTexts.has(old.text)) throw new Error(`${path} ${UNKNOWN_TEXT}`);
      writeTextFile(file, { ...(old ?? newTextFile), text });
      context.knownTexts.add(text);
      const lines = text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
      return answer(`${old ? 'Replaced' : 'Wrote'} ${path} (${lines} ${lines === 1 ? 'line' : 'lines'}).`, {
        diff: await unifiedDiff(path, old?.text, text),
      });
    } catch (error) {
      // The refusal thrown above for unknown text passes through here too.
      throw fileProblem(error, path);
    }
  },
};
