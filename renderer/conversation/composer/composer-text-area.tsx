import { useId, useLayoutEffect, useRef, type RefObject, type TextareaHTMLAttributes } from 'react';
import { mergeDrafts } from '../../../common/merge-drafts.ts';

interface ComposerTextAreaProps extends Omit<
  TextareaHTMLAttributes<HTMLTextAreaElement>,
  'value' | 'defaultValue' | 'onChange'
> {
  ref: RefObject<HTMLTextAreaElement | null>;
  value: string;
  onEdit: (text: string) => void;
}

/**
 * A text area whose text may change under the user's hands: from another window, a menu or the main process. The caret
 * stays with the words it stands in, and an input method finishes what it composes before anything else is written.
 */
export function ComposerTextArea({ ref, value, onEdit, ...props }: ComposerTextAreaProps) {
  const shown = useRef('');
  const isComposing = useRef(false);
  const isShowing = useRef(false);

  const show = () => {
    const area = ref.current;
    if (!area || isComposing.current || area.value === value) return;
    const change = changeBetween(area.value, value);
    const [start, end] = [area.selectionStart, area.selectionEnd].map((place) => placeAfter(change, place));
    shown.current = value;
    isShowing.current = true;
    // Assigning the value would empty the browser's undo list. What was sent is not to come back by it.
    if (value === '' || document.activeElement !== area || !typeChange(area, change)) area.value = value;
    isShowing.current = false;
    area.setSelectionRange(start!, end!);
  };
  useLayoutEffect(show);
  // A draft is gone on with at its end; a browser begins before it.
  useLayoutEffect(() => {
    const end = ref.current?.value.length ?? 0;
    ref.current?.setSelectionRange(end, end);
  }, [ref]);

  const formId = useId();

  return (
    <>
      {/* A field without a form is looked for among all fields of the page at each key. */}
      <form id={formId} hidden />
      <textarea
        {...props}
        form={formId}
        ref={ref}
        // Never the draft: at each key React writes a default that has changed into the element, and the page is styled anew.
        defaultValue=""
        onChange={({ target }) => {
          if (isShowing.current) return;
          const before = shown.current;
          shown.current = target.value;
          // What has come meanwhile isn't in the text area yet, and must not be taken for deleted.
          onEdit(value === before ? target.value : mergeDrafts(before, target.value, value));
        }}
        onCompositionStart={() => {
          isComposing.current = true;
        }}
        onCompositionEnd={() => {
          isComposing.current = false;
          show();
        }}
      />
    </>
  );
}

interface Change {
  /** What lies between these two is replaced. */
  start: number;
  end: number;
  inserted: string;
}

function changeBetween(before: string, after: string): Change {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let same = 0;
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { start, end: before.length - same, inserted: after.slice(start, after.length - same) };
}

/** Where a place in the text lies after the text has changed. */
function placeAfter({ start, end, inserted }: Change, place: number): number {
  if (place >= end) return place - (end - start) + inserted.length;
  return place <= start ? place : start + inserted.length;
}

/** The browser types line by line, and takes longer for each the more there are: a long draft would stop the window. */
const MOST_TYPED_LINES = 40;

/** As if the user had typed it, so that the user can take it back. False when it is too long for that. */
function typeChange(area: HTMLTextAreaElement, { start, end, inserted }: Change): boolean {
  if (inserted.split('\n', MOST_TYPED_LINES + 1).length > MOST_TYPED_LINES) return false;
  area.setSelectionRange(start, end);
  return inserted ? document.execCommand('insertText', false, inserted) : document.execCommand('delete');
}
