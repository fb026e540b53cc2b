/*
 * Draws the search field of the settings with its results, and lets the keyboard go through both.
 * The parent holds the query: typing, clearing and choosing all report to it, and the results are
 * worked out again at each drawing. One key handler on the surrounding element serves the field
 * and the buttons, and tells them apart by the target of the event.
 */
import { CloseIcon, SearchIcon } from '../ui/icons.tsx';
import { useId, useRef, type KeyboardEvent } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { resultSection, searchSettings, type SettingsSearchEntry } from './settings-search-index.ts';

interface SettingsSearchProps {
  query: string;
  onQueryChange: (query: string) => void;
  managed: boolean;
  onSelect: (entry: SettingsSearchEntry) => void;
}

export function SettingsSearch({ query, onQueryChange, managed, onSelect }: SettingsSearchProps) {
  const { t } = useI18n();
  const input = useRef<HTMLInputElement>(null);
  const resultsId = useId();
  const isSearching = query.trim() !== '';
  const results = searchSettings(query, managed);

  const clear = () => {
    onQueryChange('');
    input.current?.focus();
  };
  const choose = (entry: SettingsSearchEntry) => {
    // Emptying the query takes the list of results away once one is chosen.
    onQueryChange('');
    onSelect(entry);
  };

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape') {
      // Handlers further out must not see this Escape, so that it clears the search and does
      // nothing else.
      event.stopPropagation();
      clear();
    } else if (event.target === input.current) {
      const first = results[0];
      if (!first || (event.key !== 'ArrowDown' && event.key !== 'Enter')) return;
      if (event.key === 'Enter') choose(first);
      else resultButtons(event.currentTarget)[0]?.focus();
    } else {
      const buttons = resultButtons(event.currentTarget);
      const at = buttons.indexOf(event.target as HTMLButtonElement);
      // The index is -1 for the button that clears the field, which keeps its usual keys. Enter on
      // a result also returns here, before the default is prevented, so the browser still turns it
      // into a click.
      if (at < 0 || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return;
      // Down goes round: with 3 results, index 2 leads to (2 + 1) % 3 = 0. Up from index 0 looks
      // for button -1, finds none and returns to the field.
      if (event.key === 'ArrowDown') buttons[(at + 1) % buttons.length]?.focus();
      else (buttons[at - 1] ?? input.current)?.focus();
    }
    event.preventDefault();
  };

  return (
    <div className="settings-search" role="search" aria-label={t('Search settings')} onKeyDown={handleKey}>
      <div className="settings-search-field">
        <SearchIcon />
        <input
          ref={input}
          type="search"
          className="field"
          aria-label={t('Search settings')}
          aria-controls={isSearching ? resultsId : undefined}
          placeholder={t('Search settings…')}
          value={query}
          onChange={(event) => onQueryChange(event.target.value)}
        />
        {query && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('Clear settings search')}
            onClick={clear}
          >
            <CloseIcon />
          </button>
        )}
      </div>
      <p className="hint">{t('Search in Chinese or English')}</p>
      {isSearching && (
        <div id={resultsId} className="settings-search-results">
          <p className="hint" role="status">
            {results.length > 0 ? t('{count} settings found', { count: results.length }) : t('No matching settings')}
          </p>
          {results.map((entry) => (
            <button key={entry.title} type="button" className="row" onClick={() => choose(entry)}>
              <strong className="one-line">{t(entry.title)}</strong>
              <span className="row-end">{resultSection(entry, t)}</span>
            </button>
          ))}
          {results.length === 0 && <p className="hint">{t('Try language, account, theme, or notifications.')}</p>}
        </div>
      )}
    </div>
  );
}

function resultButtons(region: HTMLElement): HTMLButtonElement[] {
  return [...region.querySelectorAll<HTMLButtonElement>('.settings-search-results button')];
}
