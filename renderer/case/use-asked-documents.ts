import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { DocumentOperations } from './case-resource.ts';
import { useOpenCase } from './open-case.ts';

interface AskedDocumentsOptions {
  panel: RefObject<HTMLElement | null>;
  documents: RefObject<DocumentOperations | null>;
  /** None until there is a case, which the requests wait for. */
  caseId: string | undefined;
}

/**
 * Opens what the conversation and the folder tree ask for. Who works by keyboard goes from the answer along into the
 * document, and with Escape back to the place in the answer; the others go on where they were.
 */
export function useAskedDocuments({ panel, documents, caseId }: AskedDocumentsOptions): void {
  const { sourceRequest, fileRequest, consume } = useOpenCase();
  const cameFrom = useRef<HTMLElement>(undefined);
  const isOpened = useRef(false);
  const following = useRef<'passage' | 'document'>(undefined);

  // Before the panel is seen, which would ask for a file to be chosen.
  useLayoutEffect(() => {
    if (caseId === undefined || !(sourceRequest ?? fileRequest)) return;
    isOpened.current = true;
    const pressed = document.activeElement;
    if (pressed instanceof HTMLElement && pressed.matches(':focus-visible')) {
      const isInAnswer = pressed.matches('.timeline *');
      if (isInAnswer) cameFrom.current = pressed;
      // A folder tree that floats is gone by now; one that stands keeps the keyboard.
      const isFollowing = isInAnswer || !pressed.checkVisibility();
      following.current = isFollowing ? (sourceRequest ? 'passage' : 'document') : undefined;
    }
    if (fileRequest) {
      documents.current?.openPath(fileRequest.path, { pin: fileRequest.pin ?? false });
      consume(fileRequest);
    }
    if (sourceRequest) {
      documents.current?.openSource(sourceRequest.id);
      consume(sourceRequest);
    }
  }, [documents, caseId, fileRequest, sourceRequest, consume]);

  useEffect(() => {
    if (sourceRequest || fileRequest || !isOpened.current) return;
    isOpened.current = false;
    // Where the window scrolls as a whole, the document stands at its end.
    const shell = panel.current?.closest('.shell');
    shell?.scrollTo(0, shell.scrollHeight);
    if (!following.current) return;
    if (following.current === 'document' || !focusCitedPassage(panel.current)) focusShownDocument(panel.current);
    following.current = undefined;
  }, [panel, sourceRequest, fileRequest]);

  useEffect(() => {
    const area = panel.current;
    const goBack = ({ key, target }: KeyboardEvent) => {
      const reading = '.document-pane :is([role=tab], .cited-text, .sheet-scroll, .word-sheets)';
      if (key !== 'Escape' || !(target instanceof Element && target.matches(reading))) return;
      cameFrom.current?.focus();
      cameFrom.current = undefined;
    };
    area?.addEventListener('keydown', goBack);
    return () => area?.removeEventListener('keydown', goBack);
  }, [panel]);
}

/** The quotation above the document, which is spoken at once. False where there is none. */
function focusCitedPassage(panel: HTMLElement | null): boolean {
  const quotation = panel?.querySelector<HTMLElement>(
    '.document-pane.is-active:not(.is-behind) .document-panel:not([inert]) .cited-text',
  );
  quotation?.focus();
  return quotation !== undefined && quotation === document.activeElement;
}

/** By its tab, from which Tab leads into it. */
function focusShownDocument(panel: HTMLElement | null): void {
  panel?.querySelector<HTMLElement>('.document-pane.is-active [role=tab][aria-selected=true]')?.focus();
}

/** Opens documents from a list of the panel, which gives way to them: the keyboard goes along. */
export function openFromList(panel: HTMLElement | null, open: () => void): void {
  const pressed = document.activeElement;
  const byKeyboard = pressed?.matches(':focus-visible') === true && panel?.contains(pressed) === true;
  flushSync(open);
  if (byKeyboard && !pressed?.checkVisibility({ visibilityProperty: true })) focusShownDocument(panel);
}
