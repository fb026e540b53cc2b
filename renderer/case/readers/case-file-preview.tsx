import { useCallback, useMemo, useState } from 'react';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { PdfPreview } from './preview/pdf-preview.tsx';
import { PicturePreview } from './preview/picture-preview.tsx';
import { type CitedPassage, previewKind, type PreviewedFile } from './preview/previewed-file.ts';
import { TextPreview } from './preview/text-preview.tsx';
import { reasons, Unreadable } from './preview/unreadable.ts';
import { WordPreview } from './preview/word-preview.tsx';

export interface CaseFilePreviewProps {
  preview: PreviewedFile;
  position: number;
  initialPage?: number | undefined;
  /** The cited passage; without its text only its page is shown. */
  anchorText?: string | undefined;
  anchorPage?: number | undefined;
  anchorOrdinal?: number | undefined;
  /** Another object asks for the passage again, when somebody has read on and presses its number once more. */
  anchorRequest?: object | undefined;
  onPosition: (position: number) => void;
  onSelection: (text: string, location: string, ordinal?: number) => void;
  onPageChange?: ((page: number) => void) | undefined;
  onActivate?: (() => void) | undefined;
  onAnchorMissing?: (() => void) | undefined;
  /** So many sources are named in the text by their numbers, and one is pressed. */
  sourceCount?: number | undefined;
  onSource?: ((number: number) => void) | undefined;
}

/** Draws the bytes of one file, and finds the cited passage in it. Loaded when the first document is opened. */
export function CaseFilePreview(props: CaseFilePreviewProps) {
  // Each version is drawn anew.
  return <VersionPreview key={props.preview.version.id} {...props} />;
}

const ignore = () => undefined;

function VersionPreview({
  preview,
  anchorText,
  anchorPage,
  anchorOrdinal,
  anchorRequest,
  ...props
}: CaseFilePreviewProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const [failure, setFailure] = useState<unknown>();
  const passage = useMemo<CitedPassage | undefined>(() => {
    const isCited = anchorRequest ?? anchorText ?? anchorPage;
    return isCited === undefined ? undefined : { text: anchorText ?? '', page: anchorPage, ordinal: anchorOrdinal };
  }, [anchorText, anchorPage, anchorOrdinal, anchorRequest]);
  const onFailure = useCallback((reason: unknown) => setFailure(reason), []);

  const openOutside = t('Use Open with to inspect the original file.');
  if (failure !== undefined) {
    const told = failure instanceof Unreadable ? failure.reason : undefined;
    const reason = told ? l(...told) : t(failureMessage(failure));
    return (
      <div className="empty is-centred" role="alert">
        <p>{reason}</p>
        {told?.[1] !== reasons.tooMuchMemory[1] && <p>{openOutside}</p>}
      </div>
    );
  }

  const { position, onPosition, onSelection, onAnchorMissing = ignore } = props;
  const view = { preview, position, passage, onPosition, onSelection, onAnchorMissing, onFailure };
  switch (previewKind(preview.document.format)) {
    case 'word':
      return (
        <WordPreview
          {...view}
          onActivate={props.onActivate ?? ignore}
          sourceCount={props.sourceCount ?? 0}
          onSource={props.onSource ?? ignore}
        />
      );
    case 'pdf':
      return <PdfPreview {...view} initialPage={props.initialPage} onPageChange={props.onPageChange ?? ignore} />;
    case 'picture':
      return <PicturePreview {...view} />;
    case 'text':
      return <TextPreview {...view} />;
    case undefined:
      return <p className="empty is-centred">{openOutside}</p>;
  }
}
