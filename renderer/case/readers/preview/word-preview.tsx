import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { rowOf } from '../../../../common/table-rows.ts';
import { useI18n } from '../../../ui/i18n.tsx';
import { useStableCallback } from '../../../ui/use-stable-callback.ts';
import { copyWithNumbers } from './copy-with-numbers.ts';
import { fitWidth } from './fit-width.ts';
import { followSelection, markedText } from './follow-selection.ts';
import { keepPlace, showInMiddle } from './keep-place.ts';
import { comparable, findPlace } from './passage-place.ts';
import type { CitedPassage, PreviewedFile, ViewProps } from './previewed-file.ts';
import { linkSourceNumbers } from './source-numbers.ts';
import { drawApart } from './word-frame.ts';
import { type DrawnParagraph, drawnParagraphs, type PassageKind, withoutNumbers } from './word-paragraphs.ts';
import { drawInTurns } from './word-turns.ts';

interface ShownDocument {
  page: Document;
  /** Reading them takes a moment in long documents, and is needed only for a citation or a mark. */
  paragraphs: () => readonly DrawnParagraph[];
}

interface WordPreviewProps extends ViewProps {
  onActivate: () => void;
  /** So many sources are named in the text by their numbers. */
  sourceCount: number;
  onSource: (number: number) => void;
}

/** A Word document in a frame of its own, in which nothing runs. */
export function WordPreview({ preview, position, passage, onActivate, sourceCount, ...host }: WordPreviewProps) {
  const { t } = useI18n();
  const { data } = preview;
  const undrawn = t('Picture in a format of Windows');
  const [html, setHtml] = useState<string>();
  const [shown, setShown] = useState<ShownDocument>();
  const frame = useRef<HTMLIFrameElement>(null);
  const onFailure = useStableCallback(host.onFailure);
  const onPosition = useStableCallback(host.onPosition);
  const tellMarked = useStableCallback((selection: Selection, paragraphs: readonly DrawnParagraph[]) =>
    host.onSelection(markedText(selection), ...placeOf(selection, paragraphs, preview)),
  );
  const activate = useStableCallback(onActivate);
  const onSource = useStableCallback(host.onSource);

  useEffect(() => {
    const stop = new AbortController();
    drawApart({ bytes: Uint8Array.fromBase64(data), undrawn }, stop.signal).then(
      setHtml,
      (failure: unknown) => !stop.signal.aborted && onFailure(failure),
    );
    return () => stop.abort();
  }, [data, undrawn, onFailure]);

  /** Goes where the reader is to be taken, and answers whether that is drawn yet. */
  const way = useRef<(isMore: boolean) => boolean>(undefined);
  const goOn = (isMore: boolean) => {
    if (way.current?.(isMore)) way.current = undefined;
  };
  const showPassage = useStableCallback(({ page, paragraphs }: ShownDocument) => {
    // The mark of the citation before doesn't stand for this one.
    for (const element of page.querySelectorAll('[data-citation]')) element.removeAttribute('data-citation');
    if (!passage?.text) return;
    const marked = markPassage(paragraphs(), preview, passage);
    const scroller = page.scrollingElement;
    if (!marked || !scroller) return host.onAnchorMissing();
    way.current = () => {
      if (marked.closest('[hidden]')) return false;
      showInMiddle(scroller, marked);
      return true;
    };
    goOn(true);
  });
  const begin = useStableCallback((document: ShownDocument, signal: AbortSignal) => {
    const scroller = document.page.scrollingElement!;
    way.current = (isMore) => {
      if (isMore && scroller.scrollHeight - scroller.clientHeight < position) return false;
      scroller.scrollTop = position;
      return true;
    };
    goOn(document.page.querySelector('[hidden]') !== null);
    showPassage(document);
    drawInTurns(document.page, signal, goOn).catch(onFailure);
  });

  useLayoutEffect(() => {
    const box = frame.current;
    const view = shown?.page.defaultView;
    const scroller = shown?.page.scrollingElement;
    if (!box || !view || !scroller) return;
    const fit = fitWidth(box, shown.page);
    fit();
    // A frame never matches `:focus-visible`, however it got the focus.
    let isPressed = false;
    const markFocus = () => {
      box.toggleAttribute('data-focused', view.document.hasFocus() && !isPressed);
      isPressed = false;
    };
    const press = () => {
      isPressed = true;
      activate();
      // The page around doesn't hear it, and its menus close when something beside them is pressed.
      box.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    };
    // Nor does it hear the keys that mean the window and not the document.
    const passOn = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' && !event.ctrlKey && !event.metaKey) return;
      if (!box.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
    };
    const events = new AbortController();
    const options = { signal: events.signal };
    view.addEventListener('resize', fit, options);
    view.addEventListener('focus', activate, options);
    view.addEventListener('focus', markFocus, options);
    view.addEventListener('blur', markFocus, options);
    shown.page.addEventListener('keydown', passOn, options);
    shown.page.addEventListener('pointerdown', press, options);
    // Who goes elsewhere meanwhile isn't taken away from there.
    for (const input of ['wheel', 'pointerdown', 'keydown']) {
      shown.page.addEventListener(input, () => (way.current = undefined), { ...options, passive: true });
    }
    const stopPlace = keepPlace({
      box,
      scroller,
      onPosition,
      begin: () => {
        fit();
        begin(shown, events.signal);
      },
    });
    copyWithNumbers(shown.page, events.signal);
    const stopSelection = followSelection(shown.page, (selection) => tellMarked(selection, shown.paragraphs()));
    return () => {
      events.abort();
      stopPlace();
      stopSelection();
    };
  }, [shown, begin, onPosition, tellMarked, activate]);

  const asked = useRef(passage);
  useEffect(() => {
    if (shown && asked.current !== passage) showPassage(shown);
    asked.current = passage;
  }, [shown, passage, showPassage]);

  if (html === undefined) return <p className="empty is-centred">{t('Loading preview…')}</p>;
  return (
    <iframe
      ref={frame}
      className="word-sheets"
      title={preview.file.name}
      sandbox="allow-same-origin"
      srcDoc={html}
      onLoad={(event) => {
        const page = event.currentTarget.contentDocument;
        let read: readonly DrawnParagraph[] | undefined;
        if (!page) return;
        linkSourceNumbers(page, sourceCount, onSource);
        setShown({ page, paragraphs: () => (read ??= drawnParagraphs(page)) });
      }}
    />
  );
}

/** Marks the passage and no other, of a table its whole row; answers where it begins. */
function markPassage(
  paragraphs: readonly DrawnParagraph[],
  { document: { anchors } }: PreviewedFile,
  { text, ordinal }: CitedPassage,
): HTMLElement | undefined {
  const numbered = ordinal === undefined ? undefined : anchors?.[ordinal - 1];
  const cited = numbered?.text === text ? numbered : undefined;
  const kind = cited ? kindOf(cited.label) : 'text';
  const candidates = paragraphs.filter((paragraph) => paragraph.kind === kind);
  const passages = cited ? (anchors ?? []).filter(({ label }) => kindOf(label) === kind) : [{ text }];
  const drawn = candidates.map((candidate) => candidate.text);
  const texts = passages.map((one) => (kind === 'edge' ? withoutNumbers(comparable(one.text)) : comparable(one.text)));
  const row: readonly unknown[] = cited ? rowOf(anchors ?? [], ordinal! - 1) : passages;
  const places = row.map((one) => (passages as readonly unknown[]).indexOf(one));
  // A cell with nothing but a box to be ticked is found by those beside it.
  const worded = places.filter((place) => texts[place] !== '');
  const [first, last] = [worded[0], worded.at(-1)].map((place) => findPlace(drawn, texts, place ?? -1));
  if (!first || !last) return undefined;
  const marked = candidates.slice(first.first, last.last + 1).filter((candidate) => candidate.text !== '');
  for (const { element } of marked) element.setAttribute('data-citation', 'true');
  return marked[0]?.element;
}

function kindOf(label: string): PassageKind {
  if (label.startsWith('批注 ')) return 'remark';
  if (/^(页眉|页脚) /.test(label)) return 'edge';
  return /^(脚注|尾注) /.test(label) ? 'note' : 'text';
}

/** In English in both languages, since it is said to the agent; and numbered as the agent's own passages are. */
function placeOf(
  selection: Selection,
  paragraphs: readonly DrawnParagraph[],
  { document: { anchors } }: PreviewedFile,
): [location: string, ordinal?: number] {
  const start = selection.rangeCount > 0 ? selection.getRangeAt(0).startContainer : null;
  const written = paragraphs.filter(({ text, kind }) => text !== '' && kind === 'text');
  const index = written.findLastIndex(({ element }) => element.contains(start));
  if (index < 0) return ['Selected text'];
  const location = `Paragraph ${index + 1}`;
  // An edit relies on it, so it must be beyond doubt.
  return comparable(anchors?.[index]?.text ?? '') === written[index]!.text ? [location, index + 1] : [location];
}
