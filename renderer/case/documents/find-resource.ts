import type { Anchor, CaseFile, HistoricalReference, Matter, OpenFileRef } from '../../../common/case.ts';
import { findPassage } from '../../../common/find-passage.ts';
import type { CaseResource, FileResource } from '../case-resource.ts';

/** A version of this case, the current one when none is named; undefined when the case doesn't list it. */
export function fileResource(matter: Matter, ref: OpenFileRef, source?: Anchor): FileResource | undefined {
  const file = matter.files?.find((one) => one.id === ref.fileId);
  const versionId = ref.versionId ?? file?.currentVersionId;
  if (!file || versionId === undefined || !file.versions.some((version) => version.id === versionId)) return undefined;
  return { kind: 'file', ref: { fileId: file.id, versionId }, title: file.name, ...(source && { source }) };
}

/** The passage in the version it was cited from, as the held case has it. */
export function sourceResource(matter: Matter, anchorId: string): FileResource | undefined {
  const found = findPassage(matter, anchorId);
  if (!found) return undefined;
  const { document, anchor } = found;
  for (const file of matter.files ?? []) {
    const version = file.versions.find((one) => one.documentId === document.id);
    // A copy, so that pressing the same number again shows the passage again.
    if (version) return fileResource(matter, { fileId: file.id, versionId: version.id }, { ...anchor });
  }
  return undefined;
}

/** What a path of the project folder, or one from where a file was imported, stands for. */
export function pathResource(matter: Matter, workspaceId: string, path: string): CaseResource | undefined {
  const relative = pathInProject(matter.projectPath, path);
  const isThisFile = (file: CaseFile) =>
    file.relativePath?.replaceAll('\\', '/') === relative || file.importedFrom === path;
  const file = matter.files?.find(isThisFile);
  if (file) return fileResource(matter, { fileId: file.id });
  return { kind: 'workspace-file', workspaceId, path: relative, title: lastPart(relative) };
}

/** The path from the project folder on; whole when it leads elsewhere. */
export function pathInProject(folder: string | undefined, path: string): string {
  const plain = path.replaceAll('\\', '/');
  const root = folder?.replaceAll('\\', '/').replace(/\/$/, '');
  return root && plain.startsWith(`${root}/`) ? plain.slice(root.length + 1) : plain;
}

/** Whether such a path leads out of the project folder. */
export const isFromElsewhere = (path: string) => /^(\/|[a-z]:\/)/i.test(path);

/** A version that another case may hold; then the tab says which. */
export function historicalResource(matter: Matter, found: HistoricalReference, unnamed: string): FileResource {
  const { matterId, matterName, fileName, ref, anchor } = found;
  const isOwn = matterId === matter.id;
  const known = isOwn ? matter.files?.find(({ id }) => id === ref.fileId)?.name : undefined;
  return {
    kind: 'file',
    ref,
    title: fileName || known || unnamed,
    ...(anchor && { source: anchor }),
    ...(!isOwn && { ownerMatterId: matterId, ownerMatterName: matterName }),
  };
}

export function lastPart(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
