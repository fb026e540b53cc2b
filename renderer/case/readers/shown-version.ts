import type {
  Anchor,
  ArtifactRecord,
  CaseFile,
  DocumentRecord,
  FilePreview,
  FileVersion,
  Matter,
} from '../../../common/case.ts';
import { citedIn, type CitedSentence } from '../../../common/cited-sentences.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { sentencesOf } from '../../../common/paper-sentences.ts';
import { replacedSources, resultBehind, startOfQuotations } from '../../../common/paper-sources.ts';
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
  /** The passages that its text names by numbers, the first one as "[1]". */
  numbered: readonly string[];
  /** Those of them whose papers say something else by now, each with the version that does. */
  replaced: ReadonlyMap<string, FileVersion>;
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
  const document = live ?? preview?.document;
  const hasNumbers = startOfQuotations(document?.anchors ?? []) >= 0;
  return {
    owner,
    isReadOnly,
    file,
    version,
    document,
    result,
    sources: version?.sources ?? citedIn(result?.body ?? ''),
    numbered: own && version && hasNumbers ? citedIn(resultBehind(matter, own, version)?.body ?? '') : [],
    replaced: own && version ? replacedSources(matter, own, version) : new Map(),
  };
}

/**
 * Which sentence of the shown text rests on what. What somebody has changed in an office program stands there no more, and
 * its sources are listed by themselves.
 */
export function shownSentences(
  matter: Matter,
  file: CaseFile,
  version: FileVersion,
  anchors: readonly Anchor[] = [],
): readonly CitedSentence[] {
  const sentences = sentencesOf(matter, file, version);
  const text = comparable(anchors.map((anchor) => anchor.text).join(''));
  const isThere = (sentence: CitedSentence) =>
    sentence.text.split(' · ').every((part) => text.includes(comparable(part)));
  return text === '' ? sentences : sentences.filter(isThere);
}

const comparable = (text: string) => text.replace(/\s+|\[\d+\]/g, '');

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
  const { document, anchor, name } = found;
  const file = matter.files?.find(({ versions }) => versions.some((one) => one.documentId === document.id));
  const version = file?.versions.findIndex((one) => one.documentId === document.id) ?? 0;
  return `${name} · ${sourceLabel(anchor, t)} · ${t('Version')} ${version + 1}`;
}
