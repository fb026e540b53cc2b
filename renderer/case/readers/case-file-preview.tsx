/** What is drawn: the whole file as base64, its name, an identity of the shown version, and the format. */
export interface PreviewedFile {
  readonly file: { readonly name: string };
  readonly version: { readonly id: string };
  readonly document: { readonly format: string };
  readonly data: string;
}

export interface CaseFilePreviewProps {
  preview: PreviewedFile;
  position: number;
  initialPage?: number;
  anchorText?: string;
  anchorPage?: number;
  anchorOrdinal?: number;
  onPosition: (position: number) => void;
  onSelection: (text: string, location: string) => void;
  onPageChange?: (page: number) => void;
  onActivate?: () => void;
  onAnchorMissing?: () => void;
}

export function CaseFilePreview({ preview }: CaseFilePreviewProps) {
  return <p className="empty">{preview.file.name}</p>;
}
