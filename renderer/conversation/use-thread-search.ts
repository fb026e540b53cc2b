import { useEffect, useMemo, useRef, useState, type RefObject } from 'react';
import { returnFocus } from '../ui/dialog-focus.tsx';
import { noMatches, ThreadFinder, type FoundMatches } from './thread-finder.ts';

export interface ThreadSearch extends FoundMatches {
  isOpen: boolean;
  query: string;
  inputRef: RefObject<HTMLInputElement | null>;
  open: () => void;
  close: () => void;
  search: (text: string) => void;
  goToMatch: (direction: 1 | -1) => void;
}

/**
 * The state of find in thread. `onNavigate` is called before the pane moves to a match: the rules of scrolling would
 * take it for a movement that nobody wanted, and undo it.
 */
export function useThreadSearch(paneRef: RefObject<HTMLElement | null>, onNavigate: () => void): ThreadSearch {
  const [isOpen, setIsOpen] = useState(false);
  const [query, setQuery] = useState('');
  const [found, setFound] = useState(noMatches);
  const inputRef = useRef<HTMLInputElement>(null);
  const opener = useRef<Element>(null);
  const [finder] = useState(() => new ThreadFinder(setFound));
  useEffect(() => finder.workIn({ pane: paneRef, onNavigate }), [finder, paneRef, onNavigate]);
  useEffect(() => () => finder.clear(), [finder]);

  const operations = useMemo(
    () => ({
      open: () => {
        opener.current = document.activeElement;
        setIsOpen(true);
        // The field is there once the page has been drawn.
        setTimeout(() => inputRef.current?.focus());
      },
      close: () => {
        if (inputRef.current?.parentElement?.contains(document.activeElement)) returnFocus(opener.current);
        setIsOpen(false);
        setQuery('');
        finder.clear();
      },
      search: (text: string) => {
        setQuery(text);
        finder.search(text);
      },
      goToMatch: (direction: 1 | -1) => finder.go(direction),
    }),
    [finder],
  );
  return useMemo(() => ({ isOpen, query, ...found, inputRef, ...operations }), [isOpen, query, found, operations]);
}
