/*
 * Replaces a passage in a text file for the model and answers with where it changed and a diff.
 * The path is resolved and the file read, then the new text is worked out purely in memory, so a
 * refusal leaves the file as it was. The search tries the passage as given, then with the other
 * line ends, then with typographic characters made plain. Matches travel as offsets into the
 * original text, from which both the line numbers and the result are built.
 */
import { limitTime } from '../limit-time.ts';
import { readTextFile, refuseDocument, unifiedDiff, writeTextFile } from './file-change.ts';
import { answer, fileProblem, placeInProject } from './tool.ts';
import type { NativeTool } from './tool.ts';

export const editTool: NativeTool = {
  name: 'edit',
  label: 'Edit',
  readOnly: false,
  description:
    'Change part of a text file: "old_text" is replaced by "new_text". "old_text" must be copied exactly from the file ' +
    'and stand there only once, unless "replace_all" is true. Encoding and line ends of the file are kept.',
  promptGuidelines: ['Read a file before you edit it.'],
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string', description: 'File to change, relative to the project folder or absolute.' },
      old_text: { type: 'string', minLength: 1, description: 'The passage as it stands in the file.' },
      new_text: { type: 'string', description: 'What takes its place; empty to remove the passage.' },
      replace_all: { type: 'boolean', description: 'Replace every occurrence.' },
    },
    required: ['path', 'old_text', 'new_text'],
  },
  async execute(_id, params, _signal, _onUpdate, context) {
    const {
      path,
      old_text: oldText,
      new_text: newText,
      replace_all: all,
    } = params as {
      path: string;
      old_text: string;
      new_text: string;
      replace_all?: boolean;
    };
    refuseDocument(path);
    const file = await placeInProject(context.cwd, path);
    try {
      const current = readTextFile(file, path);
      if (current.damaged)
        throw new Error(
          `${path} holds bytes that are no text, which a change would destroy. Write the changed text to a new file.`,
        );
      // The model's line ends are brought to a bare line feed first, because the retry with the
      // other kind in replacePassage is skipped for a passage that holds a carriage return.
      const [old, fresh] = [oldText, newText].map((text) => text.replaceAll('\r\n', '\n')) as [string, string];
      const change = limitTime(() => replacePassage(current.text, old, fresh, all === true), current.text.length);
      // A string is a refusal, thrown before anything is written.
      if (typeof change === 'string') throw new Error(`${path}: ${change}`);
      writeTextFile(file, { ...current, text: change.text });
      // The new text counts as known only if the text it came from did.
      if (context.knownTexts.has(current.text)) context.knownTexts.add(change.text);
      const where =
        change.lines.length === 1
          ? `line ${change.lines[0]}`
          : `${change.lines.length} places (${linesNamed(change.lines)})`;
      return answer(`Changed ${path} at ${where}.`, { diff: await unifiedDiff(path, current.text, change.text) });
    } catch (error) {
      throw fileProblem(error, path);
    }
  },
};

/** The changed text with the lines where it changed, or a sentence that tells the model what to do instead. */
function replacePassage(
  text: string,
  oldText: string,
  newText: string,
  all: boolean,
): { text: string; lines: number[] } | string {
  if (oldText === newText) return 'old_text and new_text are the same; nothing was changed.';
  let places = placesOf(text, oldText);
  // In a file with both kinds of line ends the passage may stand between the other kind.
  if (places.length === 0 && text.includes('\r\n') && oldText.includes('\n') && !oldText.includes('\r'))
    return replacePassage(text, oldText.replaceAll('\n', '\r\n'), newText.replaceAll('\n', '\r\n'), all);
  // Models tend to write plain quotation marks, dashes and spaces where the document has typographic ones.
  if (places.length === 0) places = placesOf(plain(text), plain(oldText));
  if (places.length === 0)
    return 'old_text was not found. Read the file again and copy the passage exactly as it stands there.';
  const lines = linesOf(text, places);
  if (places.length > 1 && !all) {
    return `old_text stands there ${places.length} times (${linesNamed(lines)}). Add neighbouring text until it is unique, or set replace_all.`;
  }
  let changed = '';
  let from = 0;
  // Offsets may come from the plain copy, but the slices are cut from the original, so typographic
  // characters outside the matches survive. With "a-b-a", "a" and "xy", the places 0 and 4 give
  // "xy", then "-b-xy".
  for (const place of places) {
    changed += text.slice(from, place) + newText;
    from = place + oldText.length;
  }
  return { text: changed + text.slice(from), lines };
}

/**
 * Matches don't overlap: "aa" in "aaaa" gives 0 and 2. The passage must not be empty, or the
 * search would never move on.
 */
function placesOf(text: string, passage: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(passage); at >= 0; at = text.indexOf(passage, at + passage.length)) places.push(at);
  return places;
}

function linesOf(text: string, places: readonly number[]): number[] {
  let line = 1;
  let end = text.indexOf('\n');
  return places.map((place) => {
    for (; end >= 0 && end < place; end = text.indexOf('\n', end + 1)) line++;
    return line;
  });
}

const MOST_LINES = 20;

function linesNamed(lines: readonly number[]): string {
  const more = lines.length > MOST_LINES ? ' and others' : '';
  return `lines ${lines.slice(0, MOST_LINES).join(', ')}${more}`;
}

/** One character for one, so that a place in the result is the same place in the text. */
function plain(text: string): string {
  // Swapping one character for several, such as an ellipsis for three dots, would shift all later
  // offsets.
  return text
    .replace(/[“”„‟＂]/g, '"')
    .replace(/[‘’‚‛＇]/g, "'")
    .replace(/[‐‑‒–—―]/g, '-')
    .replace(/[\u00A0\u2002-\u200A\u202F\u3000]/g, ' ');
}
