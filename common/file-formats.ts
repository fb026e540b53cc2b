/** What the program does with the files of one format. */
interface FileFormat {
  /** Cases keep such files as materials. */
  isMaterial?: true;
  /** How the window draws one. Others are opened in their own program. */
  shownAs?: 'word' | 'pdf' | 'picture' | 'text';
  /** Of pictures that may go to a model. */
  mimeType?: `image/${string}`;
}

const text = { isMaterial: true, shownAs: 'text' } as const;
const picture = { shownAs: 'picture' } as const;

/** Every format that the program knows, by the ending of its files. */
export const fileFormats = {
  pdf: { isMaterial: true, shownAs: 'pdf' },
  docx: { isMaterial: true, shownAs: 'word' },
  txt: text,
  md: text,
  csv: text,
  tsv: text,
  png: { ...picture, isMaterial: true, mimeType: 'image/png' },
  jpg: { ...picture, isMaterial: true, mimeType: 'image/jpeg' },
  jpeg: { ...picture, isMaterial: true, mimeType: 'image/jpeg' },
  gif: { ...picture, mimeType: 'image/gif' },
  webp: { ...picture, mimeType: 'image/webp' },
  xlsx: { isMaterial: true },
  xls: { isMaterial: true },
  doc: { isMaterial: true },
  pptx: { isMaterial: true },
  ppt: {},
  html: {},
  htm: {},
  json: {},
  svg: {},
} as const satisfies Record<string, FileFormat>;

type FormatName = keyof typeof fileFormats;

/** Formats that are drawn from their bytes, not read as text. */
export type DrawnFormat = {
  [Name in FormatName]: (typeof fileFormats)[Name] extends { shownAs: 'word' | 'pdf' | 'picture' } ? Name : never;
}[FormatName];

/** A file's format: its ending in small letters. */
export function formatOf(name: string): string {
  return /(?<=[^/\\])\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';
}

export function knownFormat(format: string): FileFormat | undefined {
  return Object.hasOwn(fileFormats, format) ? fileFormats[format as FormatName] : undefined;
}

export function isMaterial(format: string): boolean {
  return knownFormat(format)?.isMaterial === true;
}

/** The text of such a file can be compared, and changed in the window. */
export function hasOwnText(format: string): boolean {
  const shownAs = knownFormat(format)?.shownAs;
  return shownAs === 'word' || shownAs === 'text';
}

export function isDrawn(format: string): format is DrawnFormat {
  const shownAs = knownFormat(format)?.shownAs;
  return shownAs !== undefined && shownAs !== 'text';
}
