/*
 * Draws the strip of search, filters and counts over a case graph. The chosen filters aren't kept
 * here: each control copies the `filters` it was given, changes one entry and hands the whole
 * object to `onChange`, so a choice shows only when the parent passes the new object back. What
 * can be chosen, and how often it occurs, comes from the facets of the last query result. The only
 * state held here is a search text still being composed, and whether a change of filters still
 * waits for its answer.
 */
import { memo, useState } from 'react';
import type {
  CaseGraphFilters,
  CaseGraphQueryResult,
  GraphFacet,
  GraphFilterDimension,
} from '../../common/graph-records.ts';
import { useLabels } from '../ui/i18n.tsx';
import { useChange } from '../ui/use-change.ts';
import { BarList } from './bar-list.tsx';
import { toggled } from './layout.ts';
import { name, nodeNames, type Pair, reviewNames, taskNames, workCategoryNames } from './vocabulary.ts';

interface GraphFiltersPanelProps {
  filters: CaseGraphFilters;
  result: CaseGraphQueryResult | undefined;
  loading: boolean;
  onChange: (filters: CaseGraphFilters) => void;
  onExpandAll: () => void;
  onCollapseAll: () => void;
}

/**
 * `dimension` is the key both in the filters and in the facets of the result, so one entry is
 * enough to read, show and change a filter. Stages have no fixed names: with `names` empty,
 * `Choices` falls back to the title that the facet brings.
 */
const groups: readonly { dimension: GraphFilterDimension; label: Pair; names: Readonly<Record<string, Pair>> }[] = [
  { dimension: 'stageIds', label: ['办案阶段', 'Case stage'], names: {} },
  { dimension: 'workCategories', label: ['工作内容', 'Work content'], names: workCategoryNames },
  { dimension: 'executionStatuses', label: ['执行状态', 'Execution status'], names: taskNames },
  { dimension: 'reviewStatuses', label: ['复核状态', 'Review status'], names: reviewNames },
];
/**
 * Stands apart from `groups` because it is drawn inside the advanced list, which has a title of
 * its own and repeats this label as a heading.
 */
const kindGroup = { dimension: 'kinds', label: ['对象类型', 'Object type'], names: nodeNames } as const;

/** The browser leaves what begins at the edge of the line where it is. What is pressed stays below the pointer. */
function bringReachedIntoSight({ target }: { target: Element }): void {
  // React's focus events bubble, so one handler on the strip serves every control in it. With
  // `nearest`, a control that is already in full view doesn't move.
  if (target.matches(':focus-visible')) target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** The search over the whole case, and what narrows it, with counts. */
export const GraphFiltersPanel = memo(function GraphFiltersPanel(props: GraphFiltersPanelProps) {
  // `memo` skips a render only while each prop is the identical value, so handlers built anew by
  // the parent undo it. Clearing sends `{}`, which empties the search text along with the ticked
  // choices.
  const { filters, result, loading, onChange, onExpandAll, onCollapseAll } = props;
  const { l } = useLabels();
  return (
    <div className="graph-bar is-strip" onFocus={bringReachedIntoSight}>
      <SearchField text={filters.search ?? ''} onChange={(search) => onChange({ ...filters, search })} />
      {groups.map((group) => (
        <FilterGroup key={group.dimension} {...props} {...group} />
      ))}
      <BarList
        name="graph-filters"
        title={
          <>
            {l('高级筛选', 'Advanced filters')}
            <Chosen count={filters.kinds?.length ?? 0} />
          </>
        }
        label={l(...kindGroup.label)}
      >
        <p className="menu-heading">{l(...kindGroup.label)}</p>
        <Choices {...props} {...kindGroup} />
      </BarList>
      <button type="button" className="button is-quiet is-small" onClick={() => onChange({})}>
        {l('清空筛选', 'Clear filters')}
      </button>
      <FoundCount filters={filters} total={result?.total} loading={loading} />
      <button type="button" className="button is-quiet is-small" onClick={onExpandAll}>
        {l('全部展开', 'Expand all')}
      </button>
      <button type="button" className="button is-quiet is-small" onClick={onCollapseAll}>
        {l('全部收起', 'Collapse all')}
      </button>
    </div>
  );
});

/** The count follows the case, which is read again whenever somebody saves. Only what was looked for is spoken. */
function FoundCount({
  filters,
  total,
  loading,
}: {
  filters: CaseGraphFilters;
  total: number | undefined;
  loading: boolean;
}) {
  const { l } = useLabels();
  // True from a change of the filters until the loading that answers it has ended. It tells a
  // search that was asked for from a mere rereading of the case.
  const [isAsked, setAsked] = useState(false);
  const [told, setTold] = useState('');
  // With 12 results on show, a reread leaves "12 results" standing, while a changed filter turns
  // it into "Searching…". Before the first result there is no number to keep, so any loading
  // counts as searching.
  const isSearching = loading && (isAsked || total === undefined);
  const shown = isSearching ? l('搜索中…', 'Searching…') : `${total ?? 0} ${l('项', 'results')}`;
  useChange(filters, () => setAsked(true));
  useChange(loading, () => {
    // Goes on only when loading has ended after a question. `shown` is then already the final
    // count, and storing it in `told` keeps later rereads from being announced.
    if (loading || !isAsked) return;
    setAsked(false);
    setTold(shown);
  });
  return (
    <>
      <span className="hint graph-count">{shown}</span>
      <span className="visually-hidden" role="status">
        {isAsked && loading ? shown : told}
      </span>
    </>
  );
}

function SearchField({ text, onChange }: { text: string; onChange: (text: string) => void }) {
  const { l } = useLabels();
  /** Letters that are still to become characters are nothing to look for yet. */
  const [composed, setComposed] = useState<string>();
  // The draft is dropped first, so the field shows the parent's `text` again. An empty draft is
  // still a draft, which is why the value is chosen with `??`.
  const take = (typed: string) => {
    setComposed(undefined);
    onChange(typed);
  };
  return (
    <input
      className="field"
      type="search"
      aria-label={l('搜索完整办案图', 'Search entire case graph')}
      placeholder={l('搜索任务、事实与依据…', 'Search tasks, facts and sources…')}
      value={composed ?? text}
      onChange={({ target, nativeEvent }) => {
        // While pinyin is typed, the letters stay in the draft and start no search. The last input
        // event of a composition can still be marked as composing, so the end of the composition
        // hands over the finished text.
        if ((nativeEvent as InputEvent).isComposing) setComposed(target.value);
        else take(target.value);
      }}
      onCompositionEnd={({ currentTarget }) => take(currentTarget.value)}
    />
  );
}

type GroupProps = Pick<GraphFiltersPanelProps, 'filters' | 'result' | 'onChange'> & (typeof groups)[number];

/**
 * The number in the title comes from the filters and not from the result, so two chosen stages
 * read " (2)" even before any facets have arrived.
 */
function FilterGroup(props: GroupProps) {
  const { l } = useLabels();
  return (
    <BarList
      name="graph-filters"
      title={
        <>
          {l(...props.label)}
          <Chosen count={props.filters[props.dimension]?.length ?? 0} />
        </>
      }
    >
      <Choices {...props} />
    </BarList>
  );
}

/**
 * At zero this gives `false`, which React draws as nothing.
 */
function Chosen({ count }: { count: number }) {
  return count > 0 && ` (${count})`;
}

/**
 * Lists only the values that the result has facets for. A chosen value without a facet has no
 * checkbox here, yet still counts in the title.
 */
function Choices({ filters, result, onChange, dimension, label, names }: GroupProps) {
  const { zh, l } = useLabels();
  const chosen: readonly string[] = filters[dimension] ?? [];
  // A fixed name wins over the facet's title, and the bare value comes last. `Object.hasOwn` keeps
  // a value such as "constructor" from finding something inherited by every object.
  const nameOf = ({ value, label: title }: GraphFacet) =>
    Object.hasOwn(names, value) ? name(names[value]!, zh) : (title ?? value);
  const facets = result?.facets[dimension] ?? [];
  if (facets.length === 0) return <p className="menu-row">{l('暂无可选项', 'Nothing to choose')}</p>;
  return facets.map((facet) => (
    <label key={facet.value} className="menu-row">
      <input
        type="checkbox"
        aria-label={`${l(...label)}: ${nameOf(facet)}`}
        checked={chosen.includes(facet.value)}
        onChange={() => onChange({ ...filters, [dimension]: toggled(chosen, facet.value) })}
      />
      <span className="one-line">{nameOf(facet)}</span>
      <span className="menu-end">{facet.count}</span>
    </label>
  ));
}
