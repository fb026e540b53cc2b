/**
 * A controlled search input: the parent owns the query and receives each change untrimmed, and the
 * label doubles as the placeholder.
 */
interface SearchFieldProps {
  label: string;
  query: string;
  onQueryChange: (query: string) => void;
}

/** Narrows the list below it. */
export function SearchField({ label, query, onQueryChange }: SearchFieldProps) {
  return (
    <input
      type="search"
      className="field"
      aria-label={label}
      placeholder={label}
      value={query}
      onChange={(event) => onQueryChange(event.target.value)}
    />
  );
}
