import type { FileRef } from './case.ts';
import { unreadPaperPattern } from './unread-papers.ts';

/** How texts name one exact version of a case file: `corvelane-file:<fileId>:<versionId>`. */
export const fileScheme = 'corvelane-file:';

export function fileLink({ fileId, versionId }: FileRef): string {
  return `${fileScheme}${fileId}:${versionId}`;
}

export function linkedFile(link: string): FileRef | undefined {
  const [, fileId, versionId] = /^corvelane-file:([\da-z-]+):([\da-z-]+)$/i.exec(link) ?? [];
  return fileId === undefined || versionId === undefined ? undefined : { fileId, versionId };
}

/** How texts cite a passage: `[[<passage id>]]`. */
export const citation = /\[\[([^[\]]+)\]\]/g;

/** Part of a pattern for texts that people wrote: other words in such brackets are the text's own. */
export const citationMark = String.raw`\[\[[^[\]\s]+-\d+\]\]`;

/** Part of a pattern: a paper without passages is named instead, with the place in it, as in `[[流水.xlsx，第 3 行]]`. */
export const paperMark = String.raw`\[\[${unreadPaperPattern}\]\]`;

/** The papers without passages that a text names as its sources. */
export function papersIn(text: string): string[] {
  return [...new Set(Array.from(text.matchAll(new RegExp(paperMark, 'gi')), ([found]) => found.slice(2, -2)))];
}

/** Puts what `write` says in the place of each of them. What sets itself off needs no blank before it. */
export function replacePapers(text: string, write: (name: string) => string): string {
  return text.replace(new RegExp(`( ?)(${paperMark})`, 'gi'), (_, blank: string, found: string, at: number) => {
    const written = write(found.slice(2, -2));
    // Behind the sign of a list's item the blank belongs to that.
    const isInSentence = /[\p{L}\p{N}\]”）。，；：、]/u.test(text[at - 1] ?? '');
    return /^ /.test(written) || (isInSentence && /^（/.test(written)) ? written : blank + written;
  });
}

export function cite(passageId: string): string {
  return `[[${passageId}]]`;
}

/** The passages that a text cites, each once, in the order of their first citation. */
export function citedIds(text: string): string[] {
  const named = new Set(papersIn(text));
  return [...new Set(Array.from(text.matchAll(citation), ([, id]) => id!))].filter((id) => !named.has(id));
}

/** The id of a passage: its document's id and its number there. */
export const passageId = String.raw`[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}-\d+`;
const onlyPassageId = new RegExp(`^${passageId}$`, 'i');

export function isCaseSourceId(value: unknown): value is string {
  return typeof value === 'string' && onlyPassageId.test(value);
}

/**
 * An answer that was cut off, or whose next words are still to come, may end inside of a citation: "[[…-4" could have
 * become passage 4 or 42, so it cites nothing. The blanks and the "[" that may begin one wait with it: what is shown of an
 * answer only grows, or all of it would be drawn anew.
 */
export function withoutOpenCitation(text: string): string {
  // It is asked for every word of an answer, which may be long.
  const end = text.slice(-100);
  const open = /[ \t]*(?:\[(?:\[[\da-f]{0,8}(?:-[\da-z-]*)?\]?)?…?)?\s*$/i.exec(end);
  return open ? text.slice(0, text.length - end.length + open.index) : text;
}

/** The address of a cited passage inside a message: this, then the passage's id. */
export const caseSourcePrefix = '#corvelane-source-';
/** What a pressed citation tells the page; the event's detail is the passage's id. */
export const caseSourceEvent = 'corvelane:case-source';
