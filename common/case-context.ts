import { parseJson } from './read-json.ts';

/** What a prompt is about: exact versions of case files and, where the lawyer marked one, a passage. */
export interface CaseContext {
  files: readonly CaseContextFile[];
  quote?: string;
  location?: string;
}

export interface CaseContextFile {
  fileId: string;
  versionId: string;
  name: string;
}

const OPENING = '<corvelane_case_context>\n';
const CLOSING = '\n</corvelane_case_context>';

/** The context as it stands at the end of a prompt, where it passes unchanged through every way a text takes. */
export function caseContextBlock({ files, quote, location, ...rest }: CaseContext): string {
  const written = files.map(({ fileId, versionId, name, ...others }) => ({ fileId, versionId, name, ...others }));
  return `\n\n${OPENING}${JSON.stringify({ files: written, quote, location, ...rest })}${CLOSING}`;
}

/** Separates what a person reads from the contexts that the text carries. A block that is not valid stays readable. */
export function splitCaseContext(raw: string): { text: string; contexts: CaseContext[] } {
  const contexts: CaseContext[] = [];
  let text = '';
  let from = 0;
  // Searched by hand, because a pattern takes minutes for a megabyte of line feeds or of tags that are never closed.
  for (let tag = raw.indexOf(OPENING); tag >= 0; tag = raw.indexOf(OPENING, tag)) {
    const body = tag + OPENING.length;
    const bodyEnd = raw.indexOf(CLOSING, body);
    if (bodyEnd < 0) break;
    const context = readContext(raw.slice(body, bodyEnd));
    if (context) {
      let start = tag;
      while (start > from && raw[start - 1] === '\n') start--;
      text += raw.slice(from, start);
      from = bodyEnd + CLOSING.length;
      contexts.push(context);
    }
    tag = bodyEnd + CLOSING.length;
  }
  return { text: text + raw.slice(from), contexts };
}

/** The visible text was edited: the contexts of the old draft stay with the new one. */
export function replaceCaseContextText(raw: string, text: string): string {
  return text + splitCaseContext(raw).contexts.map(caseContextBlock).join('');
}

const LONGEST_QUOTE = 55;

/** A context in one line. */
export function describeContext({ files, quote }: CaseContext): string {
  const names = files.map(({ name }) => name).join(', ');
  return quote ? `▤ ${names} · “${quote.slice(0, LONGEST_QUOTE)}”` : `▤ ${names}`;
}

/** What a row or a title says of a prompt: its words or, where it has none, the passage that it asks about. */
export function promptLine(prompt: string): string {
  const { text, contexts } = splitCaseContext(prompt);
  return text.trim() ? text : contexts.map(describeContext).join(' ');
}

function readContext(body: string): CaseContext | undefined {
  const value = parseJson(body);
  return isCaseContext(value) ? value : undefined;
}

function isCaseContext(value: unknown): value is CaseContext {
  const files = (value as { files?: unknown } | null)?.files;
  return Array.isArray(files) && files.length > 0 && files.every(isCaseContextFile);
}

function isCaseContextFile(value: unknown): value is CaseContextFile {
  const file = value as Partial<Record<keyof CaseContextFile, unknown>> | null;
  return [file?.name, file?.fileId, file?.versionId].every((field) => typeof field === 'string');
}
