import { posix } from 'node:path';
import type { CaseFileRole } from '../../../common/case.ts';
import { formatOf } from '../../../common/file-formats.ts';

/** How papers of our own are known in a case folder. */

/** Where the program puts its files, by what they are. */
export const folderOfRole = {
  material: '材料',
  document: '文书',
  workpaper: '工作底稿',
} as const satisfies Record<CaseFileRole, string>;

const endings = { zh: '工作稿', en: 'working copy' } as const;

/** The name of the document that an edited material becomes. */
export function workingCopyOf(name: string, language: keyof typeof endings): string {
  const extension = posix.extname(name);
  return `${name.slice(0, name.length - extension.length)}-${endings[language]}${extension}`;
}

const workingCopy = new RegExp(String.raw`-(${Object.values(endings).join('|')})( \(\d+\))?(\.[^.]*)?$`);

/** By the innermost folder of ours in which it lies. */
function roleOfPlace(entry: string): CaseFileRole {
  const roles = Object.keys(folderOfRole) as CaseFileRole[];
  const folders = posix.dirname(entry).split('/');
  const place = folders.findLast((name) => roles.some((role) => folderOfRole[role] === name));
  return roles.find((role) => folderOfRole[role] === place) ?? 'material';
}

/** What an agent writes is no evidence, wherever it lies. */
export function roleOfWritten(entry: string): CaseFileRole {
  return roleOfPlace(entry) === 'workpaper' ? 'workpaper' : 'document';
}

/**
 * What a paper is to a case that doesn't know it yet. Our own are no evidence, though the case hasn't written them: its folder
 * was copied for the appeal, a colleague works in it too, or the record is of yesterday or of another computer. `beginning`
 * is asked of Word documents, and tells something only of those that this program has begun.
 */
export async function roleOfFound(entry: string, beginning: () => Promise<string | undefined>): Promise<CaseFileRole> {
  const role = roleOfPlace(entry);
  if (role === 'material') return role;
  const isOwn = workingCopy.test(entry) || (formatOf(entry) === 'docx' && (await beginning()) !== undefined);
  return isOwn ? role : 'material';
}
