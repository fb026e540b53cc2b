import css from 'pdfjs-dist/web/pdf_viewer.css?inline';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { remarkSign } from '../../../../common/pdf-text.ts';
import { copyWithoutStyles } from '../../../ui/copied-text.ts';
import { useI18n, useLabels } from '../../../ui/i18n.tsx';
import { useStableCallback } from '../../../ui/use-stable-callback.ts';
import { followSelection, markedText } from './follow-selection.ts';
import { keepPlace } from './keep-place.ts';
import { limitWork } from './limit-work.ts';
import { createPageDrawer, type PageDrawer } from './page-drawer.ts';
import { comparable } from './passage-place.ts';
import { openPdf } from './pdf-file.ts';
import type { ViewProps } from './previewed-file.ts';
import { reasons, Unreadable } from './unreadable.ts';
import { useRoom } from './use-room.ts';

interface PdfPreviewProps extends ViewProps {
  initialPage: number | undefined;
  onPageChange: (page: number) => void;
}

/** One page of a PDF at a time, with its text to be marked. */
export function PdfPreview({ preview, position, passage, initialPage, ...host }: PdfPreviewProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const area = useRef<HTMLDivElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const width = useRoom(area);
  const [pdf, setPdf] = useState<PageDrawer>();
  const [number, setNumber] = useState(passage?.page ?? initialPage ?? 1);
  const [damaged, setDamaged] = useState<number>();
  const { data } = preview;
  const onFailure = useStableCallback(host.onFailure);
  const onPosition = useStableCallback(host.onPosition);
  const onPageChange = useStableCallback(host.onPageChange);
  const onSelection = useStableCallback((selection: Selection) =>
    host.onSelection(markedText(selection), `Page ${number}`),
  );

  // Before the page is painted: somebody waits for it.
  useLayoutEffect(() => {
    const { document, close } = openPdf(Uint8Array.fromBase64(data));
    let isCurrent = true;
    const end = () => {
      isCurrent = false;
      stopLimit();
      close();
    };
    const fail = (failure: unknown) => {
      if (isCurrent) onFailure(failure);
      end();
    };
    const stopLimit = limitWork(() => fail(new Unreadable(reasons.tooMuch)));
    document.then((opened) => {
      stopLimit();
      if (isCurrent) setPdf(createPageDrawer(opened));
    }, fail);
    return end;
  }, [data, onFailure]);

  useEffect(() => {
    onPageChange(number);
  }, [number, onPageChange]);

  const [asked, setAsked] = useState(passage);
  if (asked !== passage) {
    setAsked(passage);
    if (passage?.page !== undefined) setNumber(passage.page);
  }

  const shownPage = useRef<number>(undefined);
  const text = useRef<{ page: number; text: string; layer: HTMLElement }>(undefined);
  const lookForPassage = useStableCallback(() => {
    const page = passage?.page ?? number;
    const isBeyond = pdf !== undefined && page > pdf.numPages;
    const drawn = text.current?.page === page ? text.current : undefined;
    if (isBeyond || (drawn && !holdsPassage(drawn.text, passage?.text ?? ''))) host.onAnchorMissing();
    else if (drawn) markPassage(drawn.layer, passage?.text ?? '');
  });
  /** Puts a drawn page in the place of the last one. What is read stays in view, though the page is of another size. */
  const showDrawn = useStableCallback((place: HTMLElement, canvas: HTMLElement) => {
    const box = area.current;
    const top = box?.scrollTop ?? 0;
    const height = place.clientHeight;
    place.replaceChildren(canvas);
    if (box && shownPage.current === undefined) box.scrollTop = position;
    else if (box) box.scrollTop = shownPage.current === number ? (top * place.clientHeight) / height : 0;
    shownPage.current = number;
  });

  useLayoutEffect(() => {
    const place = sheet.current;
    if (!pdf || !place || width === 0) return;
    const page = Math.min(number, pdf.numPages);
    const { drawn, stop } = pdf.draw(page, width);
    const { signal } = stop;
    const stopLimit = limitWork(() => {
      stop.abort();
      onFailure(new Unreadable(reasons.tooMuch));
    });
    const draw = async () => {
      const { canvas, scale, left, addText } = await drawn;
      signal.throwIfAborted();
      const layer = document.createElement('div');
      layer.className = 'textLayer';
      place.style.setProperty('--total-scale-factor', String(scale));
      // Until the next page is drawn the last one stays, so that nothing flickers.
      showDrawn(place, canvas);
      if (area.current) area.current.scrollLeft = left;
      setDamaged(undefined);
      // Before it stands in the window: there, the browser would look at all words again for each size of their letters.
      const words = await addText(layer);
      signal.throwIfAborted();
      const end = document.createElement('div');
      end.className = 'endOfContent';
      layer.append(end);
      place.append(layer);
      text.current = { page, text: comparable(words), layer };
      lookForPassage();
      pdf.prepare(page + 1, width);
    };
    draw()
      .catch((failure: unknown) => {
        if (signal.aborted || pdf.isClosed()) return;
        // One damaged page is no reason to hide the others.
        if (pdf.numPages === 1)
          onFailure(failure instanceof Unreadable ? failure : new Unreadable(reasons.damaged, failure));
        else setDamaged(number);
      })
      .finally(stopLimit);
    return () => {
      stopLimit();
      stop.abort();
    };
  }, [pdf, number, width, showDrawn, lookForPassage, onFailure]);

  useEffect(() => {
    if (text.current) lookForPassage();
  }, [passage, lookForPassage]);

  useLayoutEffect(() => {
    const box = area.current;
    if (!box) return;
    const stopPlace = keepPlace({ box, scroller: box, begin: () => undefined, onPosition });
    const stopSelection = followSelection(box, onSelection);
    return () => {
      stopPlace();
      stopSelection();
    };
  }, [onPosition, onSelection]);

  const count = pdf?.numPages;
  const turn = (step: number) => setNumber((before) => before + step);
  return (
    <div
      ref={area}
      className="sheet-scroll"
      role="document"
      aria-label={preview.file.name}
      tabIndex={0}
      // The letters over a page's picture have no colour, and would have none in a letter either.
      onCopy={({ nativeEvent }) => copyWithoutStyles(nativeEvent)}
    >
      <div className="page-bar">
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Previous page')}
          disabled={number <= 1}
          onClick={() => turn(-1)}
        >
          <span className="glyph">‹</span>
        </button>
        <span>{`${number} / ${count ?? '…'}`}</span>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Next page')}
          disabled={number >= (count ?? 1)}
          onClick={() => turn(1)}
        >
          <span className="glyph">›</span>
        </button>
      </div>
      {!pdf && <p className="empty is-centred">{t('Loading preview…')}</p>}
      {damaged === number && (
        <p className="empty is-centred" role="alert">
          {l('此页已损坏，无法显示。', "This page is damaged and can't be shown.")}
        </p>
      )}
      <div className="pdf-page" hidden={!pdf || damaged === number}>
        <style>{`@scope { ${css} }`}</style>
        <div ref={sheet} onPointerDown={keepMarkInside} />
      </div>
    </div>
  );
}

/** Without it, marking over a gap between two lines jumps to the beginning of the page. */
function keepMarkInside({ currentTarget }: { currentTarget: HTMLElement }) {
  const layer = currentTarget.querySelector('.textLayer');
  layer?.classList.add('selecting');
  window.addEventListener('pointerup', () => layer?.classList.remove('selecting'), { once: true });
}

/** A passage of a PDF is a page: its words are marked, and neither what others stamped on it nor its pictures. */
function markPassage(layer: HTMLElement, passage: string): void {
  const words = comparable(passage);
  for (const span of layer.querySelectorAll('span')) {
    const own = comparable(span.textContent);
    span.toggleAttribute('data-citation', own !== '' && words.includes(own));
  }
}

/**
 * Whether a page is the one that a passage was read from. What was filled into a form stands in the passage and not in
 * the page's own text, so any whole line of it will do.
 */
function holdsPassage(page: string, passage: string): boolean {
  if (passage.startsWith(remarkSign)) return true;
  const beginning = comparable(passage).slice(0, 60);
  // The numbers of lines may lie elsewhere in the page's text.
  const lines = passage.split('\n').map((line) => comparable(line.replace(/^\d+ {3,}/, '')));
  return page.includes(beginning) || lines.some((line) => line.length > 3 && page.includes(line));
}
