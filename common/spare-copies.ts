import { type CaseFile, currentVersion } from './case.ts';

/**
 * The files without those that were deleted while the same paper lies in the folder all the same: nothing of them is missed,
 * and whoever has copied a folder and deleted the old one would find each of its papers twice.
 */
export function withoutSpareCopies(files: readonly CaseFile[]): readonly CaseFile[] {
  const hashOf = (file: CaseFile) => currentVersion(file)?.hash;
  const there = new Set(files.filter(({ role, missing }) => role === 'material' && !missing).map(hashOf));
  const isSpare = (file: CaseFile) =>
    file.missing && file.role === 'material' && file.versions.length === 1 && there.has(hashOf(file));
  return files.filter((file) => !isSpare(file));
}

/**
 * By which of its names a paper is called that lies twice in the folder: "Corrosion report, final.pdf" rather than
 * "Report (1).pdf", and "Invoice.pdf" rather than "Copy of Invoice.pdf". Of equal ones the first counts.
 */
export function tellsMore(name: string, first: string): boolean {
  const more = wordsIn(name) - wordsIn(first);
  return more > 0 || (more === 0 && name.length < first.length);
}

/** What people and machines call any paper. */
const emptyWords =
  /(?<!\p{L})(copy( of)?|final|scan|img|image|document|doc|new)(?!\p{L})|副本|复件|复印件|最终版?|终稿|扫描件?|\.\w+$/giu;

/** How much a name tells, in letters; a Chinese one stands for some three of another script. */
function wordsIn(name: string): number {
  const words = name.replace(emptyWords, '');
  return Array.from(words.matchAll(/\p{L}/gu)).length + 2 * Array.from(words.matchAll(/\p{Script=Han}/gu)).length;
}
