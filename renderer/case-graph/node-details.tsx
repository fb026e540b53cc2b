/*
 * Shows one revision of a node in the inspector, together with the actions that fit its kind and
 * state. The revision may be older than the one in the snapshot, so facts that the snapshot
 * records per node, such as milestones and progress, appear only when both revisions match.
 * `ExactSources` lists what a trace names, and `RelatedNodes` then leaves out the relations that
 * would repeat it. Nothing is changed here: each action goes to the owner through a callback, and
 * the owner passes the new state back as props.
 */
import { type Ref, useId } from 'react';
import type {
  CaseGraphChange,
  CaseGraphNode,
  CaseGraphSnapshot,
  CaseGraphTrace,
  Grant,
} from '../../common/graph-records.ts';
import { formatTime } from '../case/collection/dates.ts';
import { nodeTitle } from '../case/node-title.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { CloseIcon } from '../ui/icons.tsx';
import { grantCoversNode } from './agent-actions.ts';
import { CitedText } from './cited-text.tsx';
import { NodeControls } from './node-controls.tsx';
import { nodeIn, titleIn } from './panel.ts';
import { conditionName } from './revision-description.ts';
import {
  actorNames,
  basisKinds,
  mainKinds,
  milestoneNames,
  name,
  nodeNames,
  originNames,
  relationNames,
  reviewNames,
  statusIcons,
  statusTones,
  taskNames,
} from './vocabulary.ts';

/**
 * `node` and `snapshot` may disagree about the revision, and the component handles that.
 * `NodeControls` picks its props from this type, so a renamed callback has to be renamed there
 * too.
 */
export interface NodeDetailsProps {
  /**
   * Reaches the section itself, whose `tabIndex` of -1 lets the owner move the focus there by code
   * without adding a tab stop.
   */
  ref?: Ref<HTMLElement>;
  /** At the revision to show. */
  node: CaseGraphNode;
  /** The graph that it is seen in. */
  snapshot: CaseGraphSnapshot;
  /** What an exact revision was based on. */
  exactTrace?: CaseGraphTrace | undefined;
  /**
   * Turns off editing and review and removes `NodeControls`. Selecting, previewing and prompting
   * stay possible.
   */
  readonly: boolean;
  busy: boolean;
  /**
   * Used only for the badge; holding a grant doesn't enable or disable a button here.
   */
  grants: readonly Grant[];
  /** This stage is folded on the canvas. */
  collapsed: boolean;
  /** What this node rests on is shown on the canvas. */
  expanded: boolean;
  /**
   * Exact sources pass the revision they name. A relation passes one only if it is outgoing and
   * pinned; otherwise `revisionId` is undefined.
   */
  onSelect: (nodeId: string, revisionId?: string) => void;
  onOpen: () => void;
  /**
   * Called from the citations in the body text, whereas `onOpen` is for the file or passage of the
   * node itself.
   */
  onSource: (anchorId: string) => void;
  onClose: () => void;
  onEdit: () => void;
  onConfirm: () => void;
  onArchive: () => void;
  onChange: (changes: readonly CaseGraphChange[], reason: string) => void;
  /**
   * The scope 'branch' is offered only for the kinds in `containerKinds`.
   */
  onGrant: (scope: 'nodes' | 'branch') => void;
  /**
   * Also available for an archived node, provided it is seen read-only.
   */
  onPrompt: () => void;
  onExpand: () => void;
  onCollapse: () => void;
  onRelation: () => void;
}

/** Everything the case knows of one node, and what can be done with it. */
export function NodeDetails(props: NodeDetailsProps) {
  const { node, snapshot, exactTrace, readonly, busy, grants, collapsed, expanded } = props;
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // Links the section to its heading with an id that stays unique on the page.
  const headingId = useId();
  const { kind, revision } = node;
  const { data, review, archived, actor } = revision;
  // What the snapshot says of the node's state belongs to the revision that it holds.
  const isCurrent = nodeIn(snapshot, node.id)?.revision.id === revision.id;
  // A revision without a status is shown as planned, and one without criteria as having an empty
  // list, so the markup below needs no further checks for absence.
  const { status = 'planned', completionCriteria: criteria = [] } = data;
  // Gives no title for a node that the snapshot lacks; the list of criteria then falls back to the
  // bare id.
  const titleOf = (id: string) => titleIn(snapshot, id, t);
  // Covers editing and confirming. Confirming is also off for a revision already confirmed, unless
  // the node needs review again. The prompt button has its own condition, because a read-only
  // archived node can still be discussed.
  const isLocked = readonly || busy || archived;
  // The id is tested before the kind: an imported revision has an actor kind too, and naming it
  // would present somebody as the editor who isn't on record.
  const editor =
    actor.id === 'legacy-import'
      ? l('历史导入；原操作者未记录', 'Imported history; original editor not recorded')
      : name(actorNames[actor.kind], zh);
  return (
    <section ref={props.ref} className="inspector" tabIndex={-1} aria-labelledby={headingId}>
      <header>
        <h2 id={headingId}>{nodeTitle(data, snapshot, t)}</h2>
        <span className="hint">
          {name(nodeNames[kind], zh)} · r{revision.commit}
          {archived && ` · ${l('已归档', 'Archived')}`}
        </span>
        <div className="inspector-marks">
          {kind === 'task' && (
            <span className={`badge ${statusTones[status]}`}>
              {statusIcons[status]} {name(taskNames[status], zh)}
            </span>
          )}
          <span className={`badge ${review.status === 'confirmed' ? 'tone-reviewed' : 'tone-pending'}`}>
            {review.status === 'confirmed' ? '✓' : '◴'} {name(reviewNames[review.status], zh)}
          </span>
          {isCurrent &&
            snapshot.milestones[node.id]?.map((milestone) => (
              <span key={milestone} className="badge">
                {name(milestoneNames[milestone], zh)}
              </span>
            ))}
          {data.origin && <span className="badge">{name(originNames[data.origin], zh)}</span>}
          {grants.some((grant) => grantCoversNode(grant, node.id, snapshot)) && (
            <span className="badge">{l('Agent 已获持续修改授权', 'Persistent Agent editing authorized')}</span>
          )}
          {isCurrent && <ProgressLine node={node} snapshot={snapshot} />}
        </div>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('关闭节点详情', 'Close node details')}
          onClick={props.onClose}
        >
          <CloseIcon />
        </button>
      </header>
      {isCurrent && node.needsReview && (
        <p className="banner tone-changed">
          {l(
            '依据已变化。请对照锁定原文与当前材料，重新核对关联结论。',
            'Evidence has changed. Compare the pinned sources with current materials and recheck the associated conclusion.',
          )}
        </p>
      )}
      {/* What a result says stands in its document, which is read there. */}
      {data.body && !(kind === 'artifact' && data.file) && (
        <p className="inspector-text">
          <CitedText text={data.body} onSource={props.onSource} />
        </p>
      )}
      {data.notes && <p className="inspector-text hint">{data.notes}</p>}
      {data.date && <p>{data.date}</p>}
      {criteria.length === 0 && (kind === 'stage' || kind === 'case') && (
        <p className="hint">
          {l(
            '按所含任务及各任务的完成条件计算进度。',
            'Progress follows contained tasks and their completion criteria.',
          )}
        </p>
      )}
      <div className="inspector-actions">
        {(data.file || data.anchorId) && (
          <button type="button" className="button" onClick={props.onOpen}>
            {l('预览原文', 'Preview source')}
          </button>
        )}
        <button type="button" className="button" disabled={isLocked} onClick={props.onEdit}>
          {l('编辑', 'Edit')}
        </button>
        <button
          type="button"
          className="button"
          disabled={isLocked || (review.status === 'confirmed' && !node.needsReview)}
          onClick={props.onConfirm}
        >
          {l('确认复核', 'Mark reviewed')}
        </button>
        <button type="button" className="button" disabled={busy || (archived && !readonly)} onClick={props.onPrompt}>
          {readonly ? l('讨论这份历史依据', 'Discuss this historical source') : l('交给 Agent', 'Delegate to Agent')}
        </button>
        {mainKinds.has(kind) && (
          <button type="button" className="button" aria-pressed={expanded} onClick={props.onExpand}>
            {expanded ? l('收起依据', 'Hide evidence') : l('展开依据', 'Show evidence')}
          </button>
        )}
        {kind === 'stage' && (
          <button type="button" className="button" aria-pressed={collapsed} onClick={props.onCollapse}>
            {collapsed ? l('展开阶段', 'Expand stage') : l('折叠阶段', 'Collapse stage')}
          </button>
        )}
        {criteria.length > 0 && (
          <details className="disclosure">
            <summary>
              {l('完成条件', 'Completion criteria')} · {criteria.length}
            </summary>
            <ul>
              {criteria.map((criterion, index) => (
                <li key={index}>
                  {titleOf(criterion.nodeId) ?? criterion.nodeId} · {conditionName(criterion, zh)}
                </li>
              ))}
            </ul>
          </details>
        )}
        {exactTrace && <ExactSources node={node} snapshot={snapshot} trace={exactTrace} onSelect={props.onSelect} />}
        <RelatedNodes {...props} />
        {!readonly && !archived && (
          <NodeControls {...props} progress={isCurrent ? snapshot.progress[node.id] : undefined} />
        )}
      </div>
      <small className="hint">
        {l('最新修改', 'Last edited')}: {editor} · {formatTime(revision.at, zh ? 'zh-CN' : 'en', 'moment')}
      </small>
    </section>
  );
}

/**
 * The caller renders this only when the node's revision is the one in the snapshot, because
 * `progress` is kept per node and not per revision.
 */
function ProgressLine({ node, snapshot }: { node: CaseGraphNode; snapshot: CaseGraphSnapshot }) {
  const { l } = useLabels();
  const progress = snapshot.progress[node.id];
  if (!progress) return null;
  // The displayed and the calculated value stand side by side, so an override stays visible:
  // displayed 60, automatic 50, completed 1 and total 2 read as "60%" and "50% (1/2)".
  const { displayed, automatic, completed, total, override, blockedBy = [] } = progress;
  // Every blocking id keeps its place in the list. One that the snapshot lacks gets the general
  // label, so a stage isn't shown as free just because its predecessor can't be named.
  const before = blockedBy.map((id) => nodeIn(snapshot, id)?.revision.data.title ?? l('前置阶段', 'Preceding stage'));
  return (
    <>
      <span className="hint">
        {l('进度', 'Progress')}: {displayed}% · {l('自动计算', 'Calculated')}: {automatic}% ({completed}/{total})
      </span>
      {override && (
        <span className="hint">
          {l('手工调整理由', 'Manual override reason')}: {override.reason} · r{override.basedOnCommit}
        </span>
      )}
      {before.length > 0 && (
        <span className="hint">
          {l('等待前置阶段', 'Waiting for preceding stages')}: {before.join('、')}
        </span>
      )}
    </>
  );
}

/**
 * Lists the revisions that the trace names, each opening at exactly that revision. A truncated
 * trace says so, and the reader goes on from one of the entries.
 */
function ExactSources({
  node,
  snapshot,
  trace,
  onSelect,
}: Pick<NodeDetailsProps, 'node' | 'snapshot' | 'onSelect'> & { trace: CaseGraphTrace }) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // Only a record that matches in both ids is the node itself. If n1 is shown at r2, the record
  // n1/r2 is dropped, while n1/r1 stays as a source in its own right.
  const sources = trace.records.filter(
    ({ nodeId, revisionId }) => nodeId !== node.id || revisionId !== node.revision.id,
  );
  return (
    <details className="disclosure" open>
      <summary>
        {l('本版采用的依据', 'Sources used by this revision')} · {sources.length}
      </summary>
      <div className="inspector-list">
        {sources.map(({ nodeId, revisionId, kind, ...source }) => (
          <button key={revisionId} type="button" className="row" onClick={() => onSelect(nodeId, revisionId)}>
            <small>{name(nodeNames[kind] ?? ['依据', 'Source'], zh)}</small>
            <span className="one-line">{nodeTitle(source, snapshot, t)}</span>
            <small className="row-end">{l('准确版本', 'Exact revision')}</small>
          </button>
        ))}
        {trace.truncated && (
          <p className="hint">
            {l('来源较多，可点击其中一项继续追溯。', 'There are more sources. Open one to continue tracing.')}
          </p>
        )}
      </div>
    </details>
  );
}

/**
 * Gathers the live relations at both ends of the node, then thins out the passages of a document
 * so that those of the version shown are preferred.
 */
function RelatedNodes({ node, snapshot, exactTrace, onSelect }: NodeDetailsProps) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // With a trace and commit 0 the filter below rejects every relation, so the whole section
  // disappears.
  const isBaseline = exactTrace !== undefined && node.revision.commit === 0;
  const joined = snapshot.relations.filter(
    ({ kind, from, to, revision }) =>
      (from === node.id || to === node.id) &&
      !revision.archived &&
      !isBaseline &&
      // The exact sources say it better.
      !(exactTrace && basisKinds.has(kind)),
  );
  // A document has many passages, and each replaced version had its own.
  const passageOf = ({ kind, from, to }: (typeof joined)[number]) => {
    // A passage is a source that this node contains. The relation seen from the passage back to
    // its document isn't one, so it stays among the ordinary relations.
    const other = kind === 'contains' && from === node.id ? nodeIn(snapshot, to) : undefined;
    // Returning the data lets the function serve both as the test for a passage and as the way to
    // its file version.
    return other?.kind === 'source' ? other.revision.data : undefined;
  };
  const passages = joined.filter(passageOf);
  // Passages of the version shown. When neither side names a version, the two undefined values
  // count as equal.
  const own = passages.filter((each) => passageOf(each)?.file?.versionId === node.revision.data.file?.versionId);
  // If no passage fits, all are kept so that the document doesn't seem to have none. With three
  // passages from v1 and two from v2, a node at v2 lists two, and a node at v3 lists all five.
  // Other relations come first.
  const related = [...joined.filter((each) => !passageOf(each)), ...(own.length > 0 ? own : passages)];
  if (related.length === 0) return null;
  return (
    <details className="disclosure">
      <summary>
        {l('关联节点', 'Related nodes')} · {related.length}
      </summary>
      <div className="inspector-list">
        {related.map(({ id, kind, from, to, revision }) => {
          // Decides the arrow and which end is opened; a relation from the node to itself counts
          // as outgoing.
          const isOutgoing = from === node.id;
          const other = isOutgoing ? to : from;
          // The pinned revision belongs to the target. An incoming relation opens its `from` end,
          // so passing this id along would pair it with the wrong node.
          const { targetRevisionId } = revision;
          return (
            <button
              key={id}
              type="button"
              className="row"
              onClick={() => onSelect(other, isOutgoing ? targetRevisionId : undefined)}
            >
              <small>
                {name(relationNames[kind], zh)} {isOutgoing ? '→' : '←'}
              </small>
              <span className="one-line">{titleIn(snapshot, other, t) ?? other}</span>
              {targetRevisionId !== undefined && <small className="row-end">{l('锁定版本', 'Pinned revision')}</small>}
            </button>
          );
        })}
      </div>
    </details>
  );
}
