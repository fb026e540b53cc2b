/*
 * Turns the pages of a graph query and lists the matches on the drawn page, to jump to them.
 * Nothing is fetched here: the buttons write `queryOffset` into the panel's state, while the range
 * on show is worked out from the `query` passed in.
 */
import { memo } from 'react';
import type { CaseGraphQueryResult, CaseGraphSnapshot } from '../../common/graph-records.ts';
import { nodeTitle } from '../case/node-title.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { BarList } from './bar-list.tsx';
import { type GraphPanel, nodeIn } from './panel.ts';
import { selectNode } from './select-node.ts';
import { nodeIcons } from './vocabulary.ts';

interface ResultsBarProps {
  panel: GraphPanel;
  /** The drawn page. */
  snapshot: CaseGraphSnapshot;
  query: CaseGraphQueryResult;
  isLoading: boolean;
}

/** Which of the matches are shown, and the way to the others. */
export const ResultsBar = memo(function ResultsBar({ panel, snapshot, query, isLoading }: ResultsBarProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { total, offset, limit, filtering, matchedNodeIds } = query;
  // Without a filter, and with everything on one page, there is nothing to turn. A filter keeps
  // the bar even when nothing matches, and it then reads 0–0.
  if (!filtering && total <= limit) return null;
  // With a limit of 50 and 120 matches the offsets go 0, 50, 100; the last page reads 101–120, and
  // as 100 + 50 reaches 120, the next button is disabled. Each turn also asks the canvas to show
  // all its cards.
  const go = (queryOffset: number) => panel.set({ queryOffset, initialFit: true });
  return (
    <div className="graph-bar results-bar">
      <span>
        {l('匹配', 'Matches')}: {total} · {l('显示', 'Showing')} {total === 0 ? 0 : offset + 1}–
        {Math.min(offset + limit, total)}
      </span>
      <button
        type="button"
        className="button is-small"
        disabled={isLoading || offset === 0}
        onClick={() => go(Math.max(0, offset - limit))}
      >
        {l('上一页', 'Previous results')}
      </button>
      <button
        type="button"
        className="button is-small"
        disabled={isLoading || offset + limit >= total}
        onClick={() => go(offset + limit)}
      >
        {l('下一页', 'Next results')}
      </button>
      {matchedNodeIds.length > 0 && (
        <BarList title={l('结果与定位', 'Results and location')}>
          {matchedNodeIds.map((id) => {
            // A match that isn't among the nodes of the drawn page gets no row.
            const node = nodeIn(snapshot, id);
            return (
              node && (
                <button
                  key={id}
                  type="button"
                  className="menu-row"
                  onClick={() => {
                    // Asks the canvas to show this card; selecting it is a step of its own.
                    panel.set({ focusNodeId: id });
                    selectNode(panel, id);
                  }}
                >
                  <span aria-hidden="true">{nodeIcons[node.kind]}</span>{' '}
                  <span className="one-line">{nodeTitle(node.revision.data, snapshot, t)}</span>
                </button>
              )
            );
          })}
        </BarList>
      )}
    </div>
  );
});
