import type { Anchor, DocumentRecord } from '../../../common/case.ts';
import { lowerNumbers } from '../../../common/raised-numbers.ts';
import { applyOutcome, type ParseOutcome, parseOutcome } from './case-documents.ts';
import type { CaseRecords, ReportMatter } from './case-records.ts';
import { readingWasEnded } from '../documents/document-jobs.ts';
import { parseDocument } from '../documents/parse-document.ts';
import { isNothingReadable } from '../documents/recognised-text.ts';

/** To be raised when papers are read better than before: then those that it concerns are read again, once in every case. */
export const reader = 6;

/** Once in every run: a paper may itself be what ends the process. */
const triedAgain = new Set<string>();

/** Papers that the program couldn't read because the process for it was ended or couldn't start. */
export async function readInterrupted(store: CaseRecords, id: string): Promise<void> {
  const { documents } = await store.get(id);
  const interrupted = documents.filter(
    (document) => document.error === readingWasEnded && !triedAgain.has(document.id),
  );
  if (interrupted.length === 0) return;
  const outcomes = new Map<string, ParseOutcome>();
  const read = async (document: DocumentRecord) => {
    triedAgain.add(document.id);
    outcomes.set(document.id, await parseOutcome(() => parseDocument(store.originalPath(id, document), document.id)));
  };
  await Promise.all(interrupted.map(read));
  await store.mutate(id, (matter) => {
    for (const document of matter.documents) {
      const outcome = outcomes.get(document.id);
      // The lawyer may have had it read meanwhile.
      if (outcome && document.error === readingWasEnded) applyOutcome(document, outcome);
    }
    matter.revision++;
  });
}

/** The cases whose papers are being read again. */
const readingAgain = new Set<string>();

/**
 * Papers that an earlier reader has read, or couldn't read, get what this one makes of them. That may take minutes, in which
 * the case is worked with as it is: nobody waits for it, and papers that come meanwhile are read at once.
 */
export async function readAgain(store: CaseRecords, id: string, report: ReportMatter): Promise<void> {
  const { documents, reader: before = 0 } = await store.get(id);
  if (before >= reader || readingAgain.has(id)) return;
  readingAgain.add(id);
  try {
    const fresh = new Map<string, ParseOutcome>();
    for (const document of documents) {
      const outcome = await readBetter(store, id, document);
      if (outcome) fresh.set(document.id, outcome);
    }
    const statusOf = new Map(documents.map(({ id, status }) => [id, status]));
    const matter = await store.mutate(id, (matter) => {
      for (const document of matter.documents) {
        const outcome = fresh.get(document.id);
        // The lawyer may have had it read meanwhile.
        if (outcome && document.status === statusOf.get(document.id)) applyOutcome(document, outcome);
      }
      matter.reader = reader;
    });
    report(matter);
  } finally {
    readingAgain.delete(id);
  }
}

/** Nothing for a paper that keeps the text it has. */
async function readBetter(store: CaseRecords, id: string, document: DocumentRecord): Promise<ParseOutcome | undefined> {
  const { status, format, anchors: known } = document;
  const isRefused = status === 'ready' && isOnlyRefusal(document);
  const isUnread = format === 'pdf' && (status === 'needs-ocr' || status === 'failed');
  const isRead = status === 'ready' && (format === 'docx' || format === 'pdf');
  if (!isRefused && !isUnread && !isRead) return undefined;
  const outcome = await parseOutcome(() => parseDocument(store.originalPath(id, document), document.id));
  // What was cited of a refusal keeps its place: there the text will stand.
  if (isRefused) return { ...outcome, anchors: known };
  const isBetter = isUnread ? outcome.status === 'ready' : keepsPlaces(outcome.anchors, known);
  return isBetter ? outcome : undefined;
}

/** A model that wouldn't read a scan was once taken at its word. The lawyer can have such a paper recognised again. */
function isOnlyRefusal({ anchors }: DocumentRecord): boolean {
  return anchors.length > 0 && anchors.every(({ label, text }) => label.includes('OCR') && isNothingReadable(text));
}

/**
 * A file of whose text this reader makes other passages stays as it is: every citation would open another place. Behind
 * those that are known there may be more, and within one signs may have come or gone: 1/365 was 1365.
 */
function keepsPlaces(fresh: readonly Anchor[], known: readonly Anchor[]): boolean {
  return known.every((passage, index) => {
    const [text, now] = [passage, fresh[index]].map((one) => one && signsOf(one.text));
    return now !== undefined && (text === now || hasAllOf(now, text!) || hasAllOf(text!, now));
  });
}

/** In a PDF no sign may stand for a blank, and a number for a letter without a name. */
// oxlint-disable-next-line no-control-regex -- these are such numbers
const signsOf = (text: string) => lowerNumbers(text).replace(/[\s\0-\x1f\ufffd]+/g, '');

/** Whether a text has the signs of another one in their order, and some besides. */
function hasAllOf(text: string, other: string): boolean {
  let found = 0;
  for (const sign of text) if (other.startsWith(sign, found)) found += sign.length;
  return found === other.length;
}
