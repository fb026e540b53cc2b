import type {
  ArtifactRecord,
  CaseFile,
  DocumentRecord,
  FilePreview,
  FileVersion,
  Matter,
} from '../../../common/case.ts';
import { findPassage } from '../../../common/find-passage.ts';
import type { Labels, Translate } from '../../ui/i18n.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import type { FileResource } from '../case-resource.ts';

/** What is known of the version that a tab shows. */
export interface ShownVersion {
  /** The case that holds it. */
  owner: string;
  /** It belongs to another case, so that nothing can be changed here. */
  isReadOnly: boolean;
  file: CaseFile | undefined;
  version: FileVersion | undefined;
  document: DocumentRecord | undefined;
  /** The saved result that the version is. */
  result: ArtifactRecord | undefined;
  /** The passages it cites, by their ids. */
  sources: readonly string[];
}

/**
 * The live case comes first, since marks and passages may change while the bytes stay. Only a version of another case is
 * known from its preview alone.
 */
export function shownVersion(matter: Matter, resource: FileResource, preview: FilePreview | undefined): ShownVersion {
  const { fileId, versionId } = resource.ref;
  const owner = resource.ownerMatterId ?? matter.id;
  const isReadOnly = owner !== matter.id;
  const isThis = (version: FileVersion) => version.id === versionId;
  const own = isReadOnly ? undefined : matter.files?.find((one) => one.id === fileId && one.versions.some(isThis));
  const file = own ?? preview?.file;
  const version = file?.versions.find(isThis) ?? preview?.version;
  const result = isReadOnly ? undefined : matter.artifacts.find(({ id }) => id === version?.artifactId);
  const live = isReadOnly ? undefined : matter.documents.find(({ id }) => id === version?.documentId);
  return {
    owner,
    isReadOnly,
    file,
    version,
    document: live ?? preview?.document,
    result,
    sources: version?.sources ?? citedIn(result?.body ?? ''),
  };
}

/** A result writes a citation as `[[…]]`. */
function citedIn(body: string): string[] {
  return [...new Set(Array.from(body.matchAll(/\[\[([^[\]]+)\]\]/g), ([, id]) => id!))];
}

/** From 1, in the order in which the versions were saved. */
export function versionNumber(file: CaseFile | undefined, versionId: string | undefined): number {
  return (file?.versions.findIndex(({ id }) => id === versionId) ?? -1) + 1;
}

/** How a cited passage is named: its document, its place and its version. */
export function citationLabel(
  matter: Matter,
  id: string,
  place: { index: number; isReadOnly: boolean },
  { t, l }: { t: Translate; l: Labels['l'] },
): string {
  const numbered = `${t('Source')} ${place.index + 1}`;
  if (place.isReadOnly) return numbered;
  const found = findPassage(matter, id);
  if (!found) return `${numbered} · ${l('无法定位', 'Unavailable')}`;
  const { document, anchor } = found;
  const file = matter.files?.find(({ versions }) => versions.some((one) => one.documentId === document.id));
  const version = file?.versions.findIndex((one) => one.documentId === document.id) ?? 0;
  return `${document.name} · ${sourceLabel(anchor, t)} · ${t('Version')} ${version + 1}`;
}
