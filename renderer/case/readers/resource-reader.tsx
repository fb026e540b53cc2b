import { useEffect, useState } from 'react';
import type { FilePreview, Matter, OpenFileRef } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import type { FileResource, OpenFileOptions, ReadingState } from '../case-resource.ts';

export interface ResourceReaderProps {
  matter: Matter;
  resource: FileResource;
  reading: ReadingState;
  /** The tab is seen, and its pane is the active one. */
  active: boolean;
  /** Merged into what is held, field by field. The function stays the same for the life of the tab. */
  onReading: (changes: ReadingState) => void;
  onOpen: (ref: OpenFileRef, options?: OpenFileOptions) => void;
  onSource: (anchorId: string) => void;
  onPrompt: (text: string) => void;
  onMatter: (matter: Matter) => void;
  /** Something inside was pressed that the page around can't hear. */
  onActivate: () => void;
}

/** So far: the passage, and the text of plain files. */
export function ResourceReader({ matter, resource }: ResourceReaderProps) {
  const { legal } = useRequests();
  const [preview, setPreview] = useState<FilePreview>();
  const [error, setError] = useState('');
  const owner = resource.ownerMatterId ?? matter.id;
  const { fileId, versionId } = resource.ref;
  useEffect(() => {
    let isShown = true;
    legal.previewFile(owner, { fileId, versionId }).then(
      (answer) => isShown && setPreview(answer),
      (reason: unknown) => isShown && setError(failureMessage(reason)),
    );
    return () => {
      isShown = false;
    };
  }, [legal, owner, fileId, versionId]);
  return (
    <div className="reader">
      {error && <p role="alert">{error}</p>}
      {resource.source && <blockquote className="cited">{resource.source.text}</blockquote>}
      <div className="sheet-scroll">
        {preview?.document.anchors.map((anchor) => (
          <p key={anchor.id}>{anchor.text}</p>
        ))}
      </div>
    </div>
  );
}
