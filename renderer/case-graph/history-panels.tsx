/*
 * Lets a user look at an earlier commit of a case, compare it with the present and bring parts of
 * it back. The steps build on each other: choosing a commit loads `historical`, comparing needs
 * that and `head` and stores `diff`, and the form appears only once `diff` is set. These
 * components keep no state of their own; they call `historyAt`, `compare` and `restore` or write
 * to the panel, and draw what its state then holds.
 */
import type { FormEvent } from 'react';
import { formatTime } from '../case/collection/dates.ts';
import { nodeTitle } from '../case/node-title.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { compare, historyAt, restore } from './history.ts';
import { toggled } from './layout.ts';
import type { GraphPanel, PanelState } from './panel.ts';
import { revisionDescription } from './revision-description.ts';

/**
 * `isBusy` blocks the commit list, the comparison and the final submit. Returning to the present,
 * ticking nodes and cancelling stay possible meanwhile.
 */
interface HistoryPanelProps {
  panel: GraphPanel;
  state: PanelState;
  isBusy: boolean;
}

/** Chooses the commit at which the case is looked at. */
export function HistoryChooser({ panel, state, isBusy }: HistoryPanelProps) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // The list follows `historical`, which `historyAt` replaces only when the snapshot has arrived;
  // after a failed read it still names the commit shown before. Option values are strings: "7"
  // becomes commit 7, and "current" becomes `undefined`, which leads back to the present.
  // `toReversed` copies, so the array in the state keeps its order.
  const { head, historical, history, snapshot } = state;
  const locale = zh ? 'zh-CN' : 'en';
  return (
    <div className="graph-bar graph-history">
      <select
        className="field"
        aria-label={l('查看案件版本', 'View case revision')}
        disabled={isBusy}
        value={historical?.commit ?? 'current'}
        onChange={({ target }) => historyAt(panel, target.value === 'current' ? undefined : Number(target.value))}
      >
        <option value="current">
          {l('当前版本', 'Current revision')} · {head?.commit}
        </option>
        {history.toReversed().map(({ id, number, at, reason }) => (
          <option key={id} value={number}>
            r{number} · {formatTime(at, locale, 'moment')} · {t(reason)}
          </option>
        ))}
      </select>
      <span className="hint">
        {l(
          '迁移基线之前的完整快照不可用；不补造历史。',
          'Complete snapshots before the migration baseline are unavailable.',
        )}{' '}
        {snapshot && formatTime(snapshot.baselineAt, locale, 'day')}
      </span>
    </div>
  );
}

export function ReadonlyBanner({ panel, state, isBusy }: HistoryPanelProps) {
  // Going back is never disabled: `historyAt` raises `historicalRequest`, which a running
  // comparison is guarded by, so its late answer isn't put over the present.
  const { l } = useLabels();
  return (
    <div className="banner" role="status">
      <span>
        {l('历史只读视图', 'Read-only historical view')} · r{state.snapshot?.commit}
      </span>
      <button type="button" className="button is-small" disabled={isBusy} onClick={() => compare(panel)}>
        {l('与当前比较', 'Compare with current')}
      </button>
      <button type="button" className="button is-small" onClick={() => historyAt(panel)}>
        {l('回到当前', 'Return to current')}
      </button>
    </div>
  );
}

/** What differs between the past that is shown and the present, and which of it comes back. */
export function RestoreForm({ panel, state, isBusy }: HistoryPanelProps) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // `restoreExtraNodes` holds the selected node when the comparison doesn't list it, so that it
  // can be restored although its content is the same. In `diff.nodes`, `before` belongs to the
  // past and `after` to the present, and each is described with the graph of its own side.
  // Comparing r3 with r8, a node created in r5 has no `before`: its box is disabled, as there is
  // nothing to bring back. `compare` ticks the rest beforehand, except archived ones and materials
  // whose file version differs.
  const { diff, restoreIds, restoreExtraNodes, includeStructure, snapshot, head } = state;
  if (!diff) return null;
  // Reads the list at the moment of the click, not the one from the last render, so that two quick
  // ticks both count.
  const choose = (id: string) => panel.set({ restoreIds: toggled(panel.now().restoreIds, id) });
  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The reason lives only in the input, so it is read by its name while the event still has its
    // form; `required` holds back an empty one. Which relations return is decided in `restore`:
    // with the structure box ticked, a changed relation needs one chosen node at either end;
    // otherwise it must start at a chosen node and be of a kind in `basisKinds`.
    restore(panel, new FormData(event.currentTarget).get('reason') as string);
  };
  return (
    <form className="restore-form" onSubmit={submit}>
      <strong>
        {l('选择恢复内容', 'Select content to restore')} · r{diff.fromCommit} → r{diff.toCommit}
      </strong>
      <p className="hint">
        {l(
          '默认恢复所选节点的内容与依据；结构保持当前。恢复会产生新版本，现有历史完整保留。',
          'Restore selected node content and evidence while keeping the current flow structure. A new revision preserves existing history.',
        )}
      </p>
      <div className="restore-nodes">
        {restoreExtraNodes.map(({ id, revision }) => (
          <label key={id}>
            <input type="checkbox" checked={restoreIds.includes(id)} onChange={() => choose(id)} />
            <strong>{nodeTitle(revision.data, snapshot, t)}</strong>
            <small>
              {l(
                '内容未变化；仍可恢复此节点与其依据。',
                'Content is unchanged; you can still restore this node and its evidence.',
              )}
            </small>
          </label>
        ))}
        {diff.nodes.map(({ nodeId, before, after }) => (
          <label key={nodeId}>
            <input
              type="checkbox"
              disabled={!before || before.archived}
              checked={restoreIds.includes(nodeId)}
              onChange={() => choose(nodeId)}
            />
            <strong>{nodeTitle((before ?? after)!.data, before ? snapshot : head, t)}</strong>
            <small>
              r{diff.fromCommit}:{' '}
              {before
                ? revisionDescription(before, snapshot, zh, t)
                : l('该版本尚不存在', 'Not present in this revision')}
            </small>
            <small>
              r{diff.toCommit}:{' '}
              {after ? revisionDescription(after, head, zh, t) : l('当前不存在', 'Not present currently')}
            </small>
          </label>
        ))}
      </div>
      {diff.relations.length > 0 && (
        <p className="hint">
          {l('关系调整', 'Relationship changes')}: {diff.relations.length} ·{' '}
          {l(
            '依据随所选节点恢复；流程关系需勾选下方选项。',
            'Evidence follows selected nodes. Use the option below to restore flow relationships.',
          )}
        </p>
      )}
      <label className="check">
        <input
          type="checkbox"
          checked={includeStructure}
          onChange={({ target }) => panel.set({ includeStructure: target.checked })}
        />
        {l('同时恢复选中节点的流程关系', "Also restore selected nodes' flow relationships")}
      </label>
      <div className="inspector-actions">
        <label className="label is-long">
          {l('恢复理由', 'Reason for restoring')}
          <input className="field" name="reason" required />
        </label>
        <button type="button" className="button" onClick={() => panel.set({ diff: undefined })}>
          {l('取消', 'Cancel')}
        </button>
        <button type="submit" className="button is-primary" disabled={isBusy || restoreIds.length === 0}>
          {l('创建恢复版本', 'Create restored revision')}
        </button>
      </div>
    </form>
  );
}
