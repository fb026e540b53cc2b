import type { FileRef, Matter } from '../../../common/case.ts';

export interface TextComparisonProps {
  matter: Matter;
  left: FileRef;
  right: FileRef;
}

/** Made anew for every pair of versions. */
export function TextComparison({ left, right }: TextComparisonProps) {
  return <p className="empty">{`${left.versionId} – ${right.versionId}`}</p>;
}
