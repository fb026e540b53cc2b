import type { Anchor } from '../../../common/case.ts';

/** A part of a document that can be cited on its own. */
export interface Block {
  text: string;
  /** Where it stands, in words for the reader. */
  label: string;
  page?: number;
  cell?: NonNullable<Anchor['cell']>;
  redline?: string;
}
