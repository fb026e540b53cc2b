/*
 * Draws the search field of a conversation with its match count and its buttons for previous, next
 * and close. It keeps no search state: the query, the counts and the active match come in as
 * props, and what the reader types or presses goes out through callbacks. The one thing it does by
 * itself is move the pane it stands in by its own height, once when it appears and back when it
 * goes.
 */
import { ChevronDownIcon, ChevronUpIcon } from '../ui/icons.tsx';
import { useLayoutEffect, useRef, type KeyboardEvent, type Ref, type RefObject } from 'react';
import { useI18n } from '../ui/i18n.tsx';

interface ThreadSearchBarProps {
  query: string;
  isKnown: boolean;
  matchCount: number;
  /** Counts from 0; -1 while there is no match. */
  activeIndex: number;
  inputRef: Ref<HTMLInputElement>;
  onSearch: (text: string) => void;
  onNext: () => void;
  onPrev: () => void;
  onClose: () => void;
}

export function ThreadSearchBar(props: ThreadSearchBarProps) {
  const { query, isKnown, matchCount, activeIndex, inputRef, onSearch, onNext, onPrev, onClose } = props;
  const { t } = useI18n();
  const bar = useRef<HTMLDivElement>(null);
  useRoomInPane(bar);
  // The index counts from 0 and the reader from 1, so index 0 of 12 matches shows as 1 / 12.
  const found = matchCount > 0 ? `${activeIndex + 1} / ${matchCount}` : t('0 results');

  const handleKey = (event: KeyboardEvent) => {
    // An input method uses the same keys to choose characters.
    if (event.key === 'Enter') (event.shiftKey ? onPrev : onNext)();
    else if (event.key === 'Escape') onClose();
    else return;
    // Reached for Enter and Escape alone; other keys have returned above and still type into the
    // field.
    event.preventDefault();
  };

  return (
    <div ref={bar} className="thread-search" role="search">
      <input
        ref={inputRef}
        type="text"
        className="field"
        placeholder={t('Search conversation…')}
        aria-label={t('Search conversation…')}
        value={query}
        onChange={(event) => onSearch(event.target.value)}
        onKeyDown={handleKey}
      />
      <span className="thread-search-count" role="status">
        {query && isKnown && found}
      </span>
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('Previous match')}
        disabled={matchCount === 0}
        onClick={onPrev}
      >
        <ChevronUpIcon />
      </button>
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('Next match')}
        disabled={matchCount === 0}
        onClick={onNext}
      >
        <ChevronDownIcon />
      </button>
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('Close search')}
        onClick={onClose}
      >
        ✕
      </button>
    </div>
  );
}

/** The bar takes room above the rows. What is being read stays where it is. */
function useRoomInPane(bar: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = bar.current!;
    const pane = element.parentElement!;
    // offsetHeight leaves margins out, so the lower one is added: 40 px and a margin of 8px make
    // 48.
    const room = element.offsetHeight + parseFloat(getComputedStyle(element).marginBottom);
    // At the very top nothing has been scrolled past, so the pane stays there.
    if (pane.scrollTop > 0) pane.scrollBy(0, room);
    return () => pane.scrollBy(0, -room);
  }, [bar]);
}
