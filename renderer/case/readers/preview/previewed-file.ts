import { knownFormat } from '../../../../common/file-formats.ts';
import type { Anchor } from '../../../../common/case.ts';

/** What is drawn: a whole file as base64, its name, an identity of the shown version, its format and, if read, its passages. */
export interface PreviewedFile {
  readonly file: { readonly name: string };
  readonly version: { readonly id: string };
  readonly document: { readonly format: string; readonly anchors?: readonly Pick<Anchor, 'text' | 'label'>[] };
  readonly data: string;
}

/** The passage that a citation names. Another object asks for it again, though it be the same passage. */
export interface CitedPassage {
  /** Nothing where only the page is to be shown. */
  readonly text: string;
  /** Of a PDF, from 1. */
  readonly page: number | undefined;
  /** Among the document's passages, from 1. */
  readonly ordinal: number | undefined;
}

export interface ViewProps {
  preview: PreviewedFile;
  position: number;
  passage: CitedPassage | undefined;
  onPosition: (position: number) => void;
  /** With the number of the passage in which it begins, where that reads as it is drawn. */
  onSelection: (text: string, location: string, ordinal?: number) => void;
  onAnchorMissing: () => void;
  onFailure: (failure: unknown) => void;
}

/** How a format is drawn. Of any other nothing is shown, so its bytes needn't be fetched. */
export function previewKind(format: string) {
  return knownFormat(format)?.shownAs;
}
