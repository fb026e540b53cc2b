import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { inLanguage } from '../../store/in-language.ts';
import {
  type ArtifactRecord,
  type CaseFile,
  type CaseFileRole,
  currentVersion,
  type FileRef,
  type FileVersion,
  type Matter,
  type OpenFileRef,
} from '../../../common/case.ts';
import { resultBehind } from '../../../common/paper-sources.ts';
import { formatOf } from '../../../common/file-formats.ts';
import { withKnownEnding } from '../../../common/unread-papers.ts';
import { now } from '../../../base/now.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { isInside } from '../../../base/workspace-paths.ts';
import { withNativeDialog } from '../../services/native-dialogs.ts';
import { createDocx } from '../documents/create-docx.ts';
import { fileOfArtifact } from '../files/register-records.ts';
import { nameOfTitle, portable } from '../record/file-identity.ts';
import { type CaseRequest, type CaseSide } from '../owners/case-side.ts';

/** What leaves the application as a file of the lawyer's choice. Each answers the chosen path, or null when given up. */

export async function copyFile(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  ref: OpenFileRef,
): Promise<string | null> {
  const { matter, file, document, bytes } = await owner.files.bytes(id, ref);
  const name = withKnownEnding(file.name, owner.store.originalPath(id, document));
  const path = await choosePath(side, window, matter, {
    title: inLanguage(side.application, '另存为', 'Save as'),
    name,
    // As a "Claim.pdf" nobody could open a Word file.
    extension: formatOf(name),
  });
  if (path === undefined) return null;
  await save(owner, matter, path, bytes, file.role);
  return path;
}

export async function exportHandoff(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  refs: readonly OpenFileRef[],
): Promise<string | null> {
  const { files, store } = owner;
  // What was saved in Word a moment ago is meant.
  if (refs.some(({ versionId }) => versionId === undefined)) await files.syncAnyway(id);
  const handoff = await files.handoff(id, refs);
  const path = await choosePath(side, window, await store.get(id), {
    title: inLanguage(side.application, '导出案件交接包', 'Save handoff package'),
    name: inLanguage(side.application, '案件交接.zip', 'Case handoff.zip'),
    extension: 'zip',
  });
  if (path === undefined) return null;
  await handoff.save(path);
  const matter = await store.mutate(id, (matter) => {
    (matter.handoffs ??= []).push({ id: randomUUID(), createdAt: now(), files: handoff.refs });
  });
  side.publish('onChanged', matter);
  return path;
}

export async function exportArtifact(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  artifactId: string,
  format: 'docx' | 'pdf',
): Promise<string | null> {
  if (format !== 'docx' && format !== 'pdf') throw new Error('导出格式无效');
  const matter = await owner.store.get(id);
  const artifact = matter.artifacts.find((artifact) => artifact.id === artifactId);
  if (!artifact) throw new Error('成果不存在');
  const file = fileOfArtifact(matter, artifact.id);
  const version = file?.versions.findLast(({ artifactId }) => artifactId === artifact.id);
  const path = await chooseExport(side, window, matter, { artifact, file, version, format });
  if (path === undefined) return null;
  const bytes =
    format === 'docx'
      ? await createDocx(matter, artifact)
      : await side.shell.printToPdf(await printed(matter, artifact));
  await save(owner, matter, path, bytes, file?.role === 'workpaper' ? 'workpaper' : 'document');
  return path;
}

/** A result that was changed since it was saved, as the window draws its file. */
export async function printVersion(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  ref: FileRef,
  html: string,
): Promise<string | null> {
  if (typeof html !== 'string') throw new Error('导出格式无效');
  const { matter, file, version } = await owner.files.locate(id, ref);
  const artifact = resultBehind(matter, file, version);
  if (!artifact) throw new Error('成果不存在');
  const path = await chooseExport(side, window, matter, { artifact, file, version, format: 'pdf' });
  if (path === undefined) return null;
  await save(owner, matter, path, await side.shell.printToPdf(html), file.role);
  return path;
}

interface Exported {
  artifact: ArtifactRecord;
  file: CaseFile | undefined;
  version: FileVersion | undefined;
  format: string;
}

/** An older version says so in its name: nobody means to send that to the court. */
function chooseExport(
  side: CaseSide,
  window: CaseRequest['window'],
  matter: Matter,
  { artifact, file, version, format }: Exported,
): Promise<string | undefined> {
  const isOld = file !== undefined && version !== undefined && currentVersion(file)?.hash !== version.hash;
  const number = isOld ? file.versions.indexOf(version) + 1 : 0;
  const which = isOld ? inLanguage(side.application, `（第 ${number} 版）`, ` (version ${number})`) : '';
  return choosePath(side, window, matter, {
    title: inLanguage(side.application, '导出办案成果', 'Export the result'),
    name: `${nameOfTitle(`${matter.name}-${artifact.title}`)}${which}.${format}`,
    extension: format,
  });
}

/** A paper of our own that is saved into the case's folder would be found there as evidence, and our claims with it. */
async function save(
  { files }: CaseRequest['owner'],
  { id, projectPath }: Matter,
  path: string,
  bytes: Uint8Array,
  role: CaseFileRole,
): Promise<void> {
  const entry =
    role !== 'material' && projectPath && isInside(projectPath, path) && portable(relative(projectPath, path));
  if (entry) files.agentFiles.note(id, entry, role);
  try {
    await replaceFile(path, (temporary) => writeFile(temporary, bytes));
    if (entry) await files.syncAnyway(id);
  } finally {
    if (entry) files.agentFiles.forget(id, [entry]);
  }
}

/** Begins in the case's own folder: the one that was used last may be another client's. */
function choosePath(
  { shell }: CaseSide,
  parent: CaseRequest['window'],
  { projectPath = '' }: Matter,
  { name, ...options }: { title: string; name: string; extension?: string },
): Promise<string | undefined> {
  return withNativeDialog(() => shell.chooseSavePath({ parent, defaultPath: join(projectPath, name), ...options }));
}

/** With the reader of Markdown, for which no start should wait. */
async function printed(matter: Matter, artifact: ArtifactRecord): Promise<string> {
  const { exportHtml } = await import('../documents/export-html.ts');
  return exportHtml(matter, artifact);
}
