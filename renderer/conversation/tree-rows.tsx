/*
 * Draws the entries of a session tree as rows of two buttons and keeps the wanted part of the list
 * in view. Selection and folding are not held here: they come in as props, and clicks go back out
 * through callbacks. `TreeRows` builds each row's text itself and hands it down as a string, which
 * the memoized row can compare by value. Two scroll rules share the list element, and `staysAtEnd`
 * decides which of them acts.
 */
import { memo, useLayoutEffect, type RefObject } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronDownIcon, ChevronRightIcon } from '../ui/icons.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { buildTreeRowLine, type TreeDisplayRow } from './session-tree-rows.ts';

interface TreeRowActions {
  onSelect: (id: string) => void;
  onToggle: (id: string) => void;
  /** Goes on with an entry at once. */
  onOpen: (id: string) => void;
}

interface TreeRowsProps extends TreeRowActions {
  ref: RefObject<HTMLDivElement | null>;
  rows: readonly TreeDisplayRow[];
  leafId: string | undefined;
  selectedId: string;
  isSearching: boolean;
  staysAtEnd: boolean;
}

export function TreeRows({ ref, rows, leafId, selectedId, isSearching, staysAtEnd, ...actions }: TreeRowsProps) {
  const { t } = useI18n();
  useStayAtEnd(ref, rows, staysAtEnd);
  useLayoutEffect(() => {
    // `rows` is among the dependencies because the selected row can move while its id stays the
    // same. With 'nearest', a row already in full view causes no scrolling.
    if (!staysAtEnd) ref.current?.querySelector('.is-selected')?.scrollIntoView({ block: 'nearest' });
  }, [ref, rows, selectedId, staysAtEnd]);
  // A thread has thousands of entries; a key press draws the two that change.
  const onSelect = useStableCallback(actions.onSelect);
  const onToggle = useStableCallback(actions.onToggle);
  const onOpen = useStableCallback(actions.onOpen);
  return (
    <div ref={ref} className="session-tree">
      {rows.map((row) => (
        <TreeRow
          key={row.node.id}
          row={row}
          line={buildTreeRowLine(row, leafId, t)}
          isSelected={row.node.id === selectedId}
          isCurrent={row.node.id === leafId}
          isSearching={isSearching}
          onSelect={onSelect}
          onToggle={onToggle}
          onOpen={onOpen}
        />
      ))}
      {rows.length === 0 && <p className="empty">{t('No matching nodes.')}</p>}
    </div>
  );
}

interface TreeRowProps extends TreeRowActions {
  row: TreeDisplayRow;
  line: string;
  isSelected: boolean;
  isCurrent: boolean;
  isSearching: boolean;
}

/**
 * The memo compares props by identity, so an entry is skipped only if its `row` object is the same
 * one as before. Moving the selection from A to B then flips `isSelected` for those two rows
 * alone.
 */
const TreeRow = memo(function TreeRow(props: TreeRowProps) {
  const { row, line, isSelected, isCurrent, isSearching, onSelect, onToggle, onOpen } = props;
  const { t } = useI18n();
  const { id } = row.node;
  return (
    <div className={isSelected ? 'session-tree-row is-selected' : 'session-tree-row'}>
      <button
        type="button"
        tabIndex={-1}
        className={row.hasChildren ? undefined : 'is-unused'}
        disabled={!row.hasChildren || isSearching}
        aria-label={row.expanded ? t('Collapse branch') : t('Expand branch')}
        onClick={() => onToggle(id)}
      >
        {row.expanded ? <ChevronDownIcon /> : <ChevronRightIcon />}
      </button>
      <button
        type="button"
        title={line}
        aria-pressed={isSelected}
        aria-current={isCurrent ? 'step' : undefined}
        onClick={() => onSelect(id)}
        onDoubleClick={() => onOpen(id)}
      >
        {line}
      </button>
    </div>
  );
});

const TRIES = 8;
const TRY_EVERY_MS = 30;

/** Scrolls to the latest entries. Long lists take several tries, since their rows get true heights only in view. */
function useStayAtEnd(list: RefObject<HTMLElement | null>, rows: readonly TreeDisplayRow[], isActive: boolean): void {
  useLayoutEffect(() => {
    if (!isActive) return undefined;
    const toEnd = () => list.current?.scrollTo({ top: list.current.scrollHeight });
    toEnd();
    const frame = requestAnimationFrame(toEnd);
    let tries = 0;
    const timer = setInterval(() => {
      toEnd();
      // Counted after the scroll, so the eighth tick still scrolls before it ends the timer, about
      // 8 × 30 = 240 ms after the start.
      if (++tries === TRIES) clearInterval(timer);
    }, TRY_EVERY_MS);
    // New rows start the sequence over. Without this cleanup, ticks left from the last run would
    // go on pulling the list down after `isActive` has turned false.
    return () => {
      cancelAnimationFrame(frame);
      clearInterval(timer);
    };
  }, [list, rows, isActive]);
}
