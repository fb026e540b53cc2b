import { posix } from 'node:path';
import { type CaseFile, currentVersion, type Observation } from '../../../common/case.ts';
import { groupBy } from '../../../base/group-by.ts';
import { filesByPath } from './registered-files.ts';

/**
 * Which file of the folder is which paper of the record, answered for all of them at once. People rename, copy, replace and
 * delete papers while nobody looks. Whoever asks gathers the signs first and carries out the answers afterwards.
 */

/** A paper of the record. */
export interface KnownPaper {
  file: CaseFile;
  /** The hashes that it has while nobody has changed it. */
  texts: ReadonlySet<string>;
  /** What office programs keep of a Word document that this program began. */
  beginning?: string | undefined;
}

/** A file of the folder. What isn't known of it is no sign. */
export interface FoundFile {
  path: string;
  /** Nobody has written to it since the paper at its place was last seen. */
  isAsSeen?: boolean;
  observed?: Observation;
  hash?: string | undefined;
  beginning?: string | undefined;
}

export interface Answer {
  /** The paper that it is. Without one it is new. */
  file?: CaseFile;
  /** The paper has another text now. */
  isChanged: boolean;
  /** A new file that looks like another one that is there. */
  isCopy?: boolean;
}

/** A paper that lies nowhere in the folder. */
export interface Gone {
  file: CaseFile;
  /** The paper that still has its text. */
  copy?: CaseFile;
}

export interface Recognised {
  /** By the paths of the files, in their order. */
  answers: ReadonlyMap<string, Answer>;
  gone: readonly Gone[];
}

export function recognisePapers(papers: readonly KnownPaper[], found: readonly FoundFile[]): Recognised {
  const here = new Map<FoundFile, KnownPaper>();
  const byFile = new Map(papers.map((paper) => [paper.file, paper]));
  const byPath = filesByPath(papers.map(({ file }) => file));
  // Office programs save by writing a new file and putting it where the old one was: only its place stays the same.
  for (const file of found) {
    const known = byPath.get(file.path);
    if (known) here.set(file, byFile.get(known)!);
  }
  const atPlace = new Set(here.values());
  const away = papers.filter((paper) => paper.file.relativePath !== undefined && !atPlace.has(paper));
  if (away.length > 0) findMoved(here, away, found);

  const answers = new Map<string, Answer>();
  const looksLike = looksSeen(papers, new Set(here.values()));
  for (const file of found) {
    const paper = here.get(file);
    const isSame = file.isAsSeen || (file.hash !== undefined && paper?.texts.has(file.hash));
    answers.set(file.path, paper ? { file: paper.file, isChanged: !isSame } : { isChanged: false, ...looksLike(file) });
  }
  return { answers, gone: goneFrom(papers, here) };
}

/** Of the surest sign first. Each is asked of all papers before the next one, so that no answer hangs on their order. */
function findMoved(here: Map<FoundFile, KnownPaper>, away: readonly KnownPaper[], found: readonly FoundFile[]): void {
  // Of equal ones, the one that was there at the last look is likelier than one that went long ago.
  const papers = new Set(
    away.toSorted((one, other) => Number(one.file.missing ?? 0) - Number(other.file.missing ?? 0)),
  );
  const files = new Set(found.filter((file) => !here.has(file)));
  const settle = (paper: KnownPaper, file: FoundFile) => {
    here.set(file, paper);
    papers.delete(paper);
    files.delete(file);
  };
  const folders = foldersOf(found);
  const isAway = ({ file: { missing } }: KnownPaper) => !missing;
  const isOwn = (paper: KnownPaper) => isAway(paper) && paper.file.role !== 'material';
  const hasLeftFolder = (paper: KnownPaper) => !folders.has(posix.dirname(paper.file.relativePath!));

  const signs: Sign[] = [
    // Tells a paper from its copy, and knows it also when it was changed.
    { ofPaper: ({ file }) => [file.observed?.identity], ofFile: ({ observed }) => observed?.identity, isSure: true },
    {
      ofPaper: ({ file, texts }) => Array.from(texts, (text) => file.observed && `${file.observed.mtimeMs} ${text}`),
      ofFile: ({ hash, observed }) => hash && observed && `${observed.mtimeMs} ${hash}`,
      isSure: true,
    },
    { ofPaper: ({ texts }) => [...texts], ofFile: ({ hash }) => hash, isSure: true },
    { ofPaper: (paper) => (isOwn(paper) ? [paper.beginning] : []), ofFile: ({ beginning }) => beginning },
    // A guess. As new ones our own documents would pass for evidence.
    {
      ofPaper: (paper) => (isOwn(paper) && hasLeftFolder(paper) ? [posix.basename(paper.file.relativePath!)] : []),
      ofFile: ({ path }) => posix.basename(path),
    },
  ];
  for (const sign of signs) settleBy(sign, papers, files, settle);

  const moves = movesOf(here, folders);
  const byPath = new Map(Array.from(files, (file) => [file.path, file]));
  for (const paper of [...papers].filter(isAway)) {
    const places = new Set(moves.flatMap((move) => placeAfter(move, paper.file.relativePath!) ?? []));
    const [file, ...others] = Array.from(places, (path) => byPath.get(path)).filter((file) => file !== undefined);
    if (file && others.length === 0 && files.has(file)) settle(paper, file);
  }
}

interface Sign {
  ofPaper: (paper: KnownPaper) => readonly (string | undefined)[];
  ofFile: (file: FoundFile) => string | undefined;
  /** Who has it is the paper. Of several, any will do; else nobody knows which of them it is. */
  isSure?: true;
}

/** Of those that share a sign, first the ones whose paths have the most names in common at their ends. */
function settleBy(
  { ofPaper, ofFile, isSure }: Sign,
  papers: ReadonlySet<KnownPaper>,
  files: ReadonlySet<FoundFile>,
  settle: (paper: KnownPaper, file: FoundFile) => void,
): void {
  const signed = [...papers].flatMap((paper) => ofPaper(paper).flatMap((sign) => (sign ? { sign, paper } : [])));
  const wanted = new Set(signed.map(({ sign }) => sign));
  const alike = [...files].flatMap((file) => {
    const sign = ofFile(file);
    return sign && wanted.has(sign) ? { sign, file } : [];
  });
  if (alike.length === 0) return;
  const depth = Math.max(...signed.map(({ paper }) => paper.file.relativePath!.split('/').length));
  for (let shared = depth; shared >= 0; shared--) {
    const keyOf = (sign: string, path: string) => `${sign}\n${endOf(path, shared)}`;
    const loose = alike.filter(({ file }) => files.has(file));
    const byKey = groupBy(loose, ({ sign, file }) => keyOf(sign, file.path));
    const candidates = groupBy(
      signed.filter(({ paper }) => papers.has(paper)),
      ({ sign, paper }) => keyOf(sign, paper.file.relativePath!),
    );
    for (const [key, group] of candidates) {
      const fits = byKey.get(key) ?? [];
      if (!isSure && (group.length > 1 || fits.length > 1)) continue;
      for (const { paper } of group) {
        const fit = papers.has(paper) && fits.find(({ file }) => files.has(file));
        if (fit) settle(paper, fit.file);
      }
    }
  }
}

/** The last names of a path; of a shorter one, what no other path ends with. */
function endOf(path: string, count: number): string {
  const names = path.split('/');
  return names.length < count ? `/${path}` : names.slice(names.length - count).join('/');
}

/** Every folder that holds a file, however deep. */
function foldersOf(found: readonly FoundFile[]): ReadonlySet<string> {
  const folders = new Set<string>();
  for (const { path } of found) {
    let folder = posix.dirname(path);
    while (!folders.has(folder)) {
      folders.add(folder);
      folder = posix.dirname(folder);
    }
  }
  return folders;
}

type Move = readonly [from: string, to: string];

/** The folders that were moved or renamed, as the papers tell that were found elsewhere under their own names. */
function movesOf(here: ReadonlyMap<FoundFile, KnownPaper>, folders: ReadonlySet<string>): Move[] {
  const moves = new Map<string, Move>();
  for (const [{ path }, { file }] of here) {
    let [from, to] = [file.relativePath!, path];
    while (from !== to && from !== '.' && posix.basename(from) === posix.basename(to)) {
      [from, to] = [posix.dirname(from), posix.dirname(to)];
      if (!folders.has(from)) moves.set(`${from}\n${to}`, [from, to]);
    }
  }
  return [...moves.values()];
}

function placeAfter([from, to]: Move, path: string): string | undefined {
  return path.startsWith(`${from}/`) ? posix.join(to, path.slice(from.length + 1)) : undefined;
}

/**
 * Whether a new file looks like one that is there. Only its name and size tell that: nobody has read it, and where not all
 * papers find room, none is left out for a second copy of another. Whole sticks are copied twice.
 */
function looksSeen(
  papers: readonly KnownPaper[],
  present: ReadonlySet<KnownPaper>,
): (file: FoundFile) => Pick<Answer, 'isCopy'> {
  const looksOf = (path = '', observed?: Observation) => `${observed?.size} ${posix.basename(path)}`;
  const seen = new Set<string>();
  for (const paper of papers) {
    if (present.has(paper)) seen.add(looksOf(paper.file.relativePath, paper.file.observed));
  }
  return ({ path, observed }) => {
    const looks = looksOf(path, observed);
    if (seen.has(looks)) return { isCopy: true };
    seen.add(looks);
    return {};
  };
}

function goneFrom(papers: readonly KnownPaper[], here: ReadonlyMap<FoundFile, KnownPaper>): Gone[] {
  const present = new Set(here.values());
  const gone = papers.filter((paper) => paper.file.relativePath !== undefined && !present.has(paper));
  if (gone.length === 0) return [];
  const lying = groupBy(here, ([{ isAsSeen, hash }, { file }]) => (isAsSeen ? textOf(file) : hash) ?? '');
  return gone.map(({ file }) => {
    const text = textOf(file);
    const copies = (text && lying.get(text)?.filter(([, copy]) => copy.file.role === file.role)) || [];
    const nearness = ([{ path }]: (typeof copies)[number]) => sharedNames(path, file.relativePath!);
    const [nearest] = copies.toSorted((one, other) => nearness(other) - nearness(one));
    return { file, ...(nearest && { copy: nearest[1].file }) };
  });
}

const textOf = (file: CaseFile) => currentVersion(file)?.hash;

/** How many names two paths have in common at their ends. */
function sharedNames(one: string, other: string): number {
  const [names, others] = [one, other].map((path) => path.split('/').toReversed());
  const first = names!.findIndex((name, index) => name !== others![index]);
  return first === -1 ? names!.length : first;
}
