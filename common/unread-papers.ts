import type { Matter } from './case.ts';
import { fileFormats, formatOf, isMaterial, knownFormat } from './file-formats.ts';

/**
 * What people send to their lawyer and no case can read: letters and tables in other formats, mails, photographs as
 * telephones take them, recordings, packed files, invoices for programs, signed ones in their envelope.
 */
const endings = new Set(
  (
    'rtf odt ods odp docm dotx dot wps et dps ofd ceb caj pages numbers key xlsm xlsb ppt pps ppsx dwg dxf htm html ' +
    'mht mhtml eml msg pst mbox vcf tif tiff bmp gif webp ' +
    'heic heif avif jfif mp3 m4a wav amr aac ogg opus wma mp4 mov avi mkv 3gp wmv webm zip rar 7z xml p7m asice xps vsdx hwp'
  ).split(' '),
);

/** Materials may have no passages either: a scan that waits to be recognised, a text in letters of another system. */
const materials = Object.keys(fileFormats).filter(isMaterial);

/** Mails are saved under names such as "[EXTERNAL] FW brackets.eml". */
const signs = String.raw`(?:[^\][\n]|\[[^\][\n]*\])`;

/** A paper whose text has no passages, with the place in it: "流水.xlsx，第 3 行". */
export const unreadPaperPattern = `${signs}+\\.(?:${[...endings, ...materials].join('|')})(?![\\w.])${signs}*`;

/**
 * What programs put beside a document: locks of office programs, notes of a Mac and of Windows, files of ours on their way. A
 * Mac keeps the picture of a folder under a name that ends in a line break.
 */
export function isLeftBeside(path: string): boolean {
  return /(^|\/)((~\$|\.~|\._|\.corvelane-)[^/]*|icon\r|thumbs\.db|desktop\.ini)$/i.test(path);
}

/**
 * Folders of what programs make, such as our own settings and skills, and of what a system keeps on each drive: deleted
 * papers, for instance.
 */
export function holdsNoPapers(folderName: string): boolean {
  return /^(\..*|node_modules|\$recycle\.bin|system volume information|lost\+found)$/i.test(folderName);
}

/** What people open with the program that their system has for it. */
export function isPaperFormat(format: string): boolean {
  return knownFormat(format) !== undefined || endings.has(format);
}

/** The new name with the ending of the old one, where it has none by which anybody could open the paper. */
export function withKnownEnding(name: string, before: string): string {
  const ending = formatOf(before);
  return isPaperFormat(ending) && !isPaperFormat(formatOf(name)) ? name + before.slice(-ending.length - 1) : name;
}

/** Whether the file is something that people write, send or keep, and no part of a program. */
export function isPaper(path: string): boolean {
  return isMaterial(formatOf(path)) || isOtherPaper(path);
}

function isOtherPaper(path: string): boolean {
  const format = formatOf(path);
  const [kind = ''] = format.split(/[^a-z\d]/);
  // "Lease signed", "lease.pdf." and "lease.pdf (1)" are papers, too; programs name their own in one plain word.
  if (kind === '') return /(^|\/)(?!\.)[^/]*[^\w/-][^/]*$/.test(path);
  return endings.has(kind) || (kind !== format && isMaterial(kind));
}

/** The papers among the files of a case folder that are none of its materials, because nothing can be read from them. */
export function unreadPapers(paths: readonly string[], { files = [] }: Pick<Matter, 'files'>): string[] {
  // Whoever added one by hand finds it among the materials, with the reason beside it.
  const listed = new Set(files.map(({ relativePath }) => relativePath));
  const isUnread = (path: string) => {
    // Git lists what lies in such folders, too.
    if (path.split('/').slice(0, -1).some(holdsNoPapers)) return false;
    // A name from another system's packed folder may hold letters that nobody can write, nor open the file by them.
    return (isOtherPaper(path) || path.includes('\ufffd')) && !listed.has(path);
  };
  return paths.filter(isUnread);
}
