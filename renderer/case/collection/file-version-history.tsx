import type { FileRef, Matter } from '../../../common/case.ts';

export interface FileVersionHistoryProps {
  matter: Matter;
  /** Without it the history of all files. */
  fileId?: string;
  onOpen: (ref: FileRef) => void;
  /** The older one first. */
  onCompare: (left: FileRef, right: FileRef) => void;
  onMatter: (matter: Matter) => void;
}

/** Made anew for each case and file. */
export function FileVersionHistory(_props: FileVersionHistoryProps) {
  return null;
}
