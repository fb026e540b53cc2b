import type { Anchor, DocumentRecord } from '../../../common/case.ts';
import { lowerNumbers } from '../../../common/raised-numbers.ts';
import { applyOutcome, type ParseOutcome, parseOutcome } from './case-documents.ts';
import type { CaseRecords } from './case-records.ts';
import { readingWasEnded } from '../documents/document-jobs.ts';
import { parseDocument } from '../documents/parse-document.ts';
import { isNothingReadable } from '../documents/recognised-text.ts';

/** To be raised when papers are read better than before: then those that it concerns are read again, once in every case. */
export const reader = 5;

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

/** Papers that an earlier reader has read get what this one would have made of them. */
export async function readAgain(store: CaseRecords, id: string): Promise<void> {
  const matter = await store.get(id);
  const { reader: before = 0 } = matter;
  if (before >= reader) return;
  const fresh = new Map<string, Partial<ParseOutcome>>();
  const read = async (document: DocumentRecord) => {
    if (document.status !== 'ready') return;
    const isRefused = isOnlyRefusal(document);
    if (!isRefused && document.format !== 'docx') return;
    const { anchors, ...rest } = await parseOutcome(() => parseDocument(store.originalPath(id, document), document.id));
    // What was cited of a refusal keeps its place: there the text will stand.
    if (isRefused) fresh.set(document.id, rest);
    else if (keepsPlaces(anchors, document.anchors)) fresh.set(document.id, { ...rest, anchors });
  };
  await Promise.all(matter.documents.map(read));
  await store.mutate(id, (matter) => {
    for (const document of matter.documents) Object.assign(document, fresh.get(document.id));
    matter.reader = reader;
  });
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
    const [text, now] = [passage, fresh[index]].map((one) => one && lowerNumbers(one.text));
    return now !== undefined && (text === now || hasAllOf(now, text!) || hasAllOf(text!, now));
  });
}

/** Whether a text has the signs of another one in their order, and some besides. */
function hasAllOf(text: string, other: string): boolean {
  let found = 0;
  for (const sign of text) if (other.startsWith(sign, found)) found += sign.length;
  return found === other.length;
}
