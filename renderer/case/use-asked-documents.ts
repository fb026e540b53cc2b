import { useEffect, useRef, type RefObject } from 'react';
import { useCaseDesk } from './case-desk.ts';
import type { DocumentOperations } from './case-resource.ts';

interface AskedDocumentsOptions {
  panel: RefObject<HTMLElement | null>;
  documents: RefObject<DocumentOperations | null>;
  /** None until there is a case, which the requests wait for. */
  caseId: string | undefined;
}

/** Opens what the conversation and the folder tree ask for. */
export function useAskedDocuments({ panel, documents, caseId }: AskedDocumentsOptions): void {
  const { sourceRequest, fileRequest, consumeFile, consumeSource } = useCaseDesk();
  const followsKeyboard = useRef(false);

  useEffect(() => {
    if (caseId === undefined || !fileRequest) return;
    documents.current?.openPath(fileRequest.path, { pin: fileRequest.pin ?? false });
    consumeFile(fileRequest);
  }, [documents, caseId, fileRequest, consumeFile]);

  useEffect(() => {
    if (caseId === undefined || !sourceRequest) return;
    // Who works by keyboard goes along; the others go on where they were.
    followsKeyboard.current = document.activeElement?.matches('.citation:focus-visible') ?? false;
    documents.current?.openSource(sourceRequest.id);
    consumeSource(sourceRequest);
  }, [documents, caseId, sourceRequest, consumeSource]);

  useEffect(() => {
    if (sourceRequest || !followsKeyboard.current) return;
    followsKeyboard.current = false;
    panel.current?.querySelector<HTMLElement>('.document-pane.is-active [role=tab][aria-selected=true]')?.focus();
  }, [panel, sourceRequest]);
}
