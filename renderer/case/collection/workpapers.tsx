import type { Matter } from '../../../common/case.ts';

export interface WorkpapersProps {
  matter: Matter;
  onUpdate: (matter: Matter) => void;
  onSource: (anchorId: string) => void;
  onError: (reason: unknown) => void;
}

export function Workpapers(_props: WorkpapersProps) {
  return null;
}
