import { currentVersion, type Matter } from '../../../../common/case.ts';
import type { FoundPassage } from '../../../../common/find-passage.ts';

export interface Replacement {
  fileId: string;
  versionId: string;
  /** The passage of the new version with the same words, if there is one. */
  id?: string;
}

/** What has taken the place of the paper that a passage stands in; nothing while it is current. */
export function replacementOf(matter: Matter, { document, anchor }: FoundPassage): Replacement | undefined {
  const file = matter.files?.find(({ versions }) => versions.some(({ documentId }) => documentId === document.id));
  const current = file && currentVersion(file);
  if (!file || !current || current.documentId === document.id) return undefined;
  const anchors = matter.documents.find(({ id }) => id === current.documentId)?.anchors ?? [];
  const isSame = ({ text }: typeof anchor) => text === anchor.text;
  // A short text, such as "5,000", may stand in other places, too.
  const same = [anchors[anchor.ordinal - 1], ...anchors].find((one) => one !== undefined && isSame(one));
  return { fileId: file.id, versionId: current.id, ...(same && { id: same.id }) };
}
