import { hasOwnText } from '../../../common/file-formats.ts';
import type { FileRef, Matter } from '../../../common/case.ts';

export interface VersionText {
  title: string;
  /** From 1, in the order in which the versions were saved. */
  version: number;
  text: string;
}

/** The text of a version, for comparing it; nothing where it has none or isn't read yet. */
export function versionText(matter: Matter, { fileId, versionId }: FileRef): VersionText | undefined {
  const file = matter.files?.find(({ id }) => id === fileId);
  const index = file?.versions.findIndex(({ id }) => id === versionId) ?? -1;
  const version = file?.versions[index];
  const document = matter.documents.find(({ id }) => id === version?.documentId);
  if (!file || !version || !document || !hasOwnText(document.format)) return undefined;
  const result = matter.artifacts.find(({ id }) => id === version.artifactId);
  const passages = document.anchors.toSorted((one, other) => one.ordinal - other.ordinal);
  if (passages.length === 0 && !result && document.status !== 'ready') return undefined;
  const text = passages.length > 0 ? passages.map((passage) => passage.text).join('\n') : (result?.body ?? '');
  return { title: file.name, version: index + 1, text };
}
