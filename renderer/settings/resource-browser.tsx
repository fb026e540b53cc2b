import { useState, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { RefreshIcon } from '../ui/icons.tsx';
import { SearchField } from './search-field.tsx';

/** Stands in for the whole view until a project is chosen. */
export function NoWorkspace({ caption, text }: { caption: string; text: string }) {
  const { t } = useI18n();
  return (
    <div className="empty">
      <small>{caption}</small>
      <h2>{t('Select a project')}</h2>
      <p>{text}</p>
    </div>
  );
}

interface ResourceBrowserProps<Resource> {
  title: string;
  introduction: string;
  searchLabel: string;
  /** Where the project is chosen whose resources these are. */
  project: ReactNode;
  onRefresh: () => void;
  /** Beside the refresh button. */
  action?: ReactNode;
  resources: readonly Resource[];
  idOf: (resource: Resource) => string;
  /** Where a word is looked for. */
  textsOf: (resource: Resource) => readonly string[];
  cardOf: (resource: Resource) => ResourceCardText;
  emptyList: ReactNode;
  emptyDetail: ReactNode;
  /** Everything about the chosen one. */
  children: (resource: Resource) => ReactNode;
}

/** What the agent was found to be equipped with: a list to search, and the chosen entry beside it. */
export function ResourceBrowser<Resource>(props: ResourceBrowserProps<Resource>) {
  const { resources, idOf, textsOf, cardOf } = props;
  const { t } = useI18n();
  const [query, setQuery] = useState('');
  /** Remembered while a search hides it. */
  const [picked, setPicked] = useState<string>();
  const sought = query.trim().toLowerCase();
  const found = resources.filter((resource) => textsOf(resource).some((text) => text.toLowerCase().includes(sought)));
  const shown = found.find((resource) => idOf(resource) === picked) ?? found[0];
  return (
    <div className="resource-view">
      <header className="resource-header">
        <div>
          <h1>{props.title}</h1>
          <p>{props.introduction}</p>
        </div>
        {props.project}
        <button type="button" className="button" onClick={props.onRefresh}>
          <RefreshIcon />
          {t('Refresh')}
        </button>
        {props.action}
      </header>
      <SearchField label={props.searchLabel} query={query} onQueryChange={setQuery} />
      <div className="resource-browser">
        <div className="resource-list">
          {found.map((resource) => (
            <ResourceCard
              key={idOf(resource)}
              {...cardOf(resource)}
              isShown={resource === shown}
              onSelect={() => setPicked(idOf(resource))}
            />
          ))}
          {found.length === 0 && props.emptyList}
        </div>
        <section className="card resource-detail">{shown ? props.children(shown) : props.emptyDetail}</section>
      </div>
    </div>
  );
}

interface ResourceCardText {
  title: string;
  enabled: boolean;
  description: string;
  /** Small facts; the empty ones are left out. */
  facts: readonly (string | false)[];
}

interface ResourceCardProps extends ResourceCardText {
  isShown: boolean;
  onSelect: () => void;
}

function ResourceCard({ title, enabled, description, facts, isShown, onSelect }: ResourceCardProps) {
  return (
    <button type="button" className="card resource-card" aria-pressed={isShown} onClick={onSelect}>
      <strong>{title}</strong>
      <EnabledBadge enabled={enabled} />
      <span>{description}</span>
      <small>{facts.filter(Boolean).join(' · ')}</small>
    </button>
  );
}

function EnabledBadge({ enabled }: { enabled: boolean }) {
  const { t } = useI18n();
  // Only what is unusual catches the eye.
  return <span className={enabled ? 'hint' : 'badge'}>{t(enabled ? 'Enabled' : 'Disabled')}</span>;
}

/** The heading of the chosen entry, with its state. */
export function ResourceHeading({ title, source, enabled }: { title: string; source: string; enabled: boolean }) {
  return (
    <header>
      <h2>{title}</h2>
      <EnabledBadge enabled={enabled} />
      <small>{source}</small>
    </header>
  );
}

export function DetailItem({ label, value, isPath }: { label: string; value: string; isPath?: boolean }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{isPath ? <code>{value}</code> : value}</dd>
    </div>
  );
}
