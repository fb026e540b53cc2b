import type { Matter } from '../../../common/case.ts';

export interface HandoffDialogProps {
  matter: Matter;
  /** The files chosen when it opened, in the order of their choice. */
  initial: readonly string[];
  onClose: () => void;
  onSaved: () => void;
}

export function HandoffDialog(_props: HandoffDialogProps) {
  return null;
}
