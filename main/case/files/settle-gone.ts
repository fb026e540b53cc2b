import { type CaseFile, currentVersion, type Matter } from '../../../common/case.ts';
import { tellsMore } from '../../../common/spare-copies.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { shareNotes } from './file-details.ts';
import type { Recognised } from './recognise-papers.ts';
import { isOwed } from './write-owed.ts';

/** What becomes of the papers that a look through the folder didn't find, and of those that are back. */
export async function settleGone(store: MatterStore, id: string, { answers, gone }: Recognised): Promise<void> {
  const present = new Set(Array.from(answers.values(), ({ file }) => file?.id));
  const copies = new Map(gone.map(({ file, copy }) => [file.id, copy?.id]));
  // What the folder is still to get isn't missed there.
  const isBack = (matter: Matter, file: CaseFile) => file.missing && (present.has(file.id) || isOwed(matter, file));
  const isGone = (matter: Matter, file: CaseFile) => !file.missing && copies.has(file.id) && !isOwed(matter, file);
  const matter = await store.get(id);
  if (!matter.files?.some((file) => isBack(matter, file) || isGone(matter, file))) return;
  await store.mutate(id, (matter) => {
    const { files = [] } = matter;
    const newlyGone = files.filter((file) => isGone(matter, file));
    for (const file of files) if (isBack(matter, file)) delete file.missing;
    const cited = citedDocuments(matter);
    /** The records that went on at the places of others. */
    const heirs = new Map<string | undefined, CaseFile>();
    for (const file of newlyGone) {
      const copyId = copies.get(file.id);
      const copy = heirs.get(copyId) ?? files.find(({ id }) => id === copyId);
      // Its text may be another one since, or couldn't be registered.
      const left = copy && currentVersion(copy)?.hash === currentVersion(file)?.hash ? copy : undefined;
      if (left) shareNotes(matter, left, file);
      if (left && goesOn(files, cited, file, left)) {
        swapPlaces(file, left);
        heirs.set(copyId, file);
      } else file.missing = true;
    }
  });
}

/**
 * Many copy a folder before they delete the old one, and tidy up second copies. What is cited goes on at the place that is
 * left, and the other record goes with the file that was deleted. One with several versions has a story of its own.
 */
function goesOn(files: readonly CaseFile[], cited: ReadonlySet<string>, gone: CaseFile, left: CaseFile): boolean {
  if (left.versions.length > 1) return false;
  const isCited = ({ versions }: CaseFile) => versions.some(({ documentId }) => cited.has(documentId));
  if (isCited(gone) !== isCited(left)) return isCited(gone);
  // Of two equal ones agents cite the one that tells more, else the first.
  const isFirst = files.indexOf(gone) < files.indexOf(left);
  return isFirst ? !tellsMore(left.name, gone.name) : tellsMore(gone.name, left.name);
}

/** The documents on which anything in the case rests. */
function citedDocuments({ files = [], facts, workpapers = [] }: Matter): ReadonlySet<string> {
  const citing = [...files.flatMap(({ versions }) => versions), ...facts, ...workpapers];
  return new Set(citing.flatMap(({ sources = [] }) => sources.map((id) => id.slice(0, id.lastIndexOf('-')))));
}

function swapPlaces(gone: CaseFile, left: CaseFile): void {
  const placeOf = ({ name, relativePath, observed }: CaseFile) => ({
    name,
    relativePath: relativePath!,
    ...(observed && { observed }),
  });
  const [there, deleted] = [placeOf(left), placeOf(gone)];
  Object.assign(gone, there);
  Object.assign(left, deleted, { missing: true });
}
