/*
 * Folds a list behind a summary with a count and builds the search field and the rows only while
 * it is open.
 */
import { useState, type ReactNode } from 'react';
import { SearchField } from './search-field.tsx';

interface InventoryPanelProps<Item> {
  summary: string;
  searchLabel: string;
  items: readonly Item[];
  filter: (items: readonly Item[], query: string) => readonly Item[];
  /**
   * The rows go straight into an array, so the element returned here needs its own key.
   */
  children: (item: Item) => ReactNode;
}

/** A long list that stays folded until it is wanted, with a search field of its own. */
export function InventoryPanel<Item>({ summary, searchLabel, items, filter, children }: InventoryPanelProps<Item>) {
  const [isOpen, setIsOpen] = useState(false);
  const [query, setQuery] = useState('');
  // Filtered even while folded, because the summary shows the number of matches.
  const found = filter(items, query);
  return (
    <details className="disclosure settings-inventory" onToggle={(event) => setIsOpen(event.currentTarget.open)}>
      <summary>
        {summary} <span className="row-end">{found.length}</span>
      </summary>
      {isOpen && (
        <>
          <SearchField label={searchLabel} query={query} onQueryChange={setQuery} />
          {found.map(children)}
        </>
      )}
    </details>
  );
}
