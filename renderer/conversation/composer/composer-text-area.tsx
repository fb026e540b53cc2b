import { useLayoutEffect, useRef, useState, type RefObject, type TextareaHTMLAttributes } from 'react';
import { mergeDrafts } from './merge-drafts.ts';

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
  const [initialValue] = useState(value);
  const shown = useRef(value);
  const isComposing = useRef(false);

  const show = () => {
    const area = ref.current;
    if (!area || isComposing.current || area.value === value) return;
    const [start, end] = [area.selectionStart, area.selectionEnd].map((place) => placeAfter(area.value, value, place));
    area.value = value;
    shown.current = value;
    area.setSelectionRange(start!, end!);
  };
  useLayoutEffect(show);
  // A draft is gone on with at its end; a browser begins before it.
  useLayoutEffect(() => {
    const end = ref.current?.value.length ?? 0;
    ref.current?.setSelectionRange(end, end);
  }, [ref]);

  return (
    <textarea
      {...props}
      ref={ref}
      defaultValue={initialValue}
      onChange={({ target }) => {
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
  );
}

/** Where a place in the text lies after the text has changed. */
function placeAfter(before: string, after: string, place: number): number {
  const shorter = Math.min(before.length, after.length);
  let fromStart = 0;
  while (fromStart < shorter && before[fromStart] === after[fromStart]) fromStart++;
  let fromEnd = 0;
  while (fromEnd < shorter - fromStart && before.at(-1 - fromEnd) === after.at(-1 - fromEnd)) fromEnd++;
  if (place >= before.length - fromEnd) return after.length - (before.length - place);
  return place <= fromStart ? place : after.length - fromEnd;
}
