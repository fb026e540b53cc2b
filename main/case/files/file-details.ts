/*
 * Records what is known about a case's files: role and notes on a file, review and delivery marks
 * on a version. updateFile and reviewFile write inside store.mutate, while shareNotes alters a
 * matter that its caller already holds. Both updateFile and shareNotes hand their notes to note,
 * which keeps the category of a file and of its documents equal.
 */
import { locate } from './file-references.ts';
import {
  type CaseFile,
  type CaseFileRole,
  currentVersion,
  type FileDetails,
  fileNotes,
  type FileNotes,
  type FileRef,
  type Matter,
  type OpenFileRef,
  versionMarks,
} from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { isMaterialCategory } from '../record/case-documents.ts';
import type { FilesContext } from './files-context.ts';

/** What the lawyer notes about a file and its versions. */

const roles: readonly unknown[] = ['material', 'workpaper', 'document'] satisfies CaseFileRole[];

export async function updateFile(files: FilesContext, id: string, fileId: string, input: FileDetails): Promise<Matter> {
  return files.store.mutate(id, (matter) => {
    const file = matter.files?.find((file) => file.id === fileId);
    if (!file) throw new Error('文件不存在');
    const { role } = input;
    if (role && !roles.includes(role)) throw new Error('文件用途无效');
    // Checked before the role is set, so refused notes leave the role untouched.
    const notes = checkedNotes(input);
    if (role) file.role = role;
    note(matter, file, notes);
    // A given category raises the revision even when it equals the old one; a role or another note
    // alone doesn't. A version reviewed at revision 4 then stands against revision 5.
    if (notes.category) matter.revision++;
  });
}

/** What is known of them, and nothing else that somebody may send. */
function checkedNotes(input: FileDetails): FileNotes {
  // An empty category counts as not given, so it can't clear one. Another note may be empty and
  // then overwrites what was there.
  const given = fileNotes.filter((name) => input[name] !== undefined && !(name === 'category' && !input.category));
  for (const name of given) {
    const value: unknown = input[name];
    if (name === 'category') {
      if (!isMaterialCategory(value)) throw new Error('材料用途无效');
    } else if (typeof value !== 'string' || value.length > 300) throw new Error('来源或批次过长');
  }
  return Object.fromEntries(given.map((name) => [name, input[name]]));
}

/** The documents of a file bear its category, too. */
function note(matter: Matter, file: CaseFile, notes: FileNotes): void {
  Object.assign(file, notes);
  if (!notes.category) return;
  const versions = new Set(file.versions.map(({ documentId }) => documentId));
  for (const document of matter.documents) if (versions.has(document.id)) document.category = notes.category;
}

/** What was noted of either of two equal papers holds for both. Where both say something, that of the first counts. */
export function shareNotes(matter: Matter, one: CaseFile, other: CaseFile): void {
  // The later spread wins, so the first file goes last. Empty strings are left out beforehand: if
  // the first says '' and the other 'A', both get 'A'.
  const notes = { ...saidIn(other, fileNotes), ...saidIn(one, fileNotes) };
  for (const file of [one, other]) note(matter, file, notes);
  // Both files must have a current version. Older versions keep their own marks.
  const [first, second] = [currentVersion(one)!, currentVersion(other)!];
  const marks = { ...saidIn(second, versionMarks), ...saidIn(first, versionMarks) };
  for (const version of [first, second]) Object.assign(version, marks);
}

function saidIn<Item, Name extends keyof Item>(item: Item, names: readonly Name[]): Partial<Pick<Item, Name>> {
  const said = names.filter((name) => item[name] !== undefined && item[name] !== '');
  return Object.fromEntries(said.map((name) => [name, item[name]])) as Partial<Pick<Item, Name>>;
}

export async function reviewFile(
  files: FilesContext,
  id: string,
  ref: OpenFileRef,
  action: 'review' | 'deliver',
): Promise<Matter> {
  // A reference without a version is pinned here to the one current now. The matter is looked up
  // again by these ids inside mutate, so a version that becomes current in between doesn't get the
  // mark.
  const located = await locate(files, id, ref);
  const exact: FileRef = { fileId: located.file.id, versionId: located.version.id };
  if (action !== 'review' && action !== 'deliver') throw new Error('操作无效');
  return files.store.mutate(id, (matter) => {
    const file = matter.files?.find((file) => file.id === exact.fileId);
    const version = file?.versions.find((version) => version.id === exact.versionId);
    if (!version) throw new Error('文件版本不属于当前案件');
    if (action === 'deliver') {
      version.deliveredAt = now();
      return;
    }
    version.reviewedAt = now();
    version.reviewedRevision = matter.revision;
  });
}
