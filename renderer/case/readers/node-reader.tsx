/*
 * Shows one graph node and a paged list of the nodes it is joined to, or of its tasks when it is a
 * stage. The offset drives everything: changing it starts a request, and the answer is stored with
 * the offset it belongs to. Comparing the two tells whether a page is still loading, so no
 * separate flag has to be kept in step.
 */
import { useEffect, useState } from 'react';
import type { CaseGraphNode, CaseGraphSnapshot } from '../../../common/graph-records.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import type { NodeResource, OpenNodeOptions } from '../case-resource.ts';
import { kindLabels, statusLabels } from './node-labels.ts';
import { RelatedNodes } from './related-nodes.tsx';

export interface NodeReaderProps {
  matterId: string;
  resource: NodeResource;
  onOpen: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
  onSource: (anchorId: string) => void;
}

/**
 * Serves as the limit of a request and as the step of the page buttons; the two must agree, or
 * nodes would be skipped or shown twice.
 */
const pageSize = 50;

interface Loaded {
  /**
   * The page this answer or error belongs to, which may differ from the page wanted now.
   */
  offset: number;
  error?: string;
  /** The list shown last stays while the next is loaded, and when that fails. */
  snapshot?: CaseGraphSnapshot | undefined;
}

/** One node of the case graph as it stood at one version, with what it is joined to. */
export function NodeReader(props: NodeReaderProps) {
  const { resource } = props;
  // Another node begins at its first page.
  return <Node key={`${resource.node.id}:${resource.node.revision.id}`} {...props} />;
}

function Node({ matterId, resource, onOpen, onSource }: NodeReaderProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { legal } = useRequests();
  const { node } = resource;
  const { data, review, commit } = node.revision;
  // The neighbours are read at the commit of the snapshot the node was opened from. With a
  // snapshot at 7 and a revision from commit 4, the request asks for 7; without a snapshot it asks
  // for 4.
  const seenIn = resource.snapshot?.commit ?? commit;
  const isStage = node.kind === 'stage';
  const [offset, setOffset] = useState(0);
  const [loaded, setLoaded] = useState<Loaded>();
  const { snapshot } = loaded ?? {};
  // Pressing Next sets the offset to 50 while `loaded.offset` is still 0, so loading shows at once
  // and an earlier error disappears. Before the first answer `loaded` is undefined, which differs
  // from 0 too.
  const isLoading = loaded?.offset !== offset;
  const error = isLoading ? undefined : loaded.error;

  useEffect(() => {
    let isCurrent = true;
    // A stage asks only for the tasks filed under it; other nodes ask for whatever is related to
    // them.
    const wanted = isStage
      ? { filters: { stageIds: [node.id], kinds: ['task' as const] } }
      : { relatedToNodeId: node.id };
    legal.graphSnapshot(matterId, seenIn, undefined, { ...wanted, offset, limit: pageSize }).then(
      (answer) => isCurrent && setLoaded({ offset, snapshot: answer }),
      (failure: unknown) =>
        isCurrent && setLoaded((before) => ({ offset, snapshot: before?.snapshot, error: failureMessage(failure) })),
    );
    // An answer that arrives after the page has changed or the reader has closed is dropped.
    // Otherwise a slow first page could replace the second.
    return () => {
      isCurrent = false;
    };
  }, [legal, matterId, node.id, isStage, seenIn, offset]);

  // A changed basis comes before the stored status, so a confirmed node that needs review again
  // doesn't read as reviewed.
  const reviewed = () => {
    if (node.needsReview) return l('依据变化', 'Basis changed');
    return review.status === 'confirmed' ? l('已复核', 'Reviewed') : l('待复核', 'To review');
  };
  const { anchorId } = data;
  // Stays 0 until the first answer, which keeps the page buttons hidden.
  const total = snapshot?.query?.total ?? 0;
  // With 120 results and an offset of 100, the range reads 101–120, and Next is disabled because
  // 150 is not below 120. An empty body falls back to the notes, and empty notes to the
  // placeholder.
  return (
    <div className="reader node-reader">
      <small>
        {l(...kindLabels[node.kind])} · {l('版本', 'Version')} {commit}
      </small>
      <h2>{data.title}</h2>
      <p>{data.body || data.notes || l('暂无正文', 'No description yet')}</p>
      {data.status && (
        <p>
          {l('执行状态', 'Execution')}: {l(...statusLabels[data.status])}
        </p>
      )}
      <p>
        {l('律师复核', 'Lawyer review')}: {reviewed()}
      </p>
      {anchorId !== undefined && (
        <button type="button" className="button" onClick={() => onSource(anchorId)}>
          {l('查看依据', 'View source')}
        </button>
      )}
      <h3>{isStage ? l('阶段任务', 'Stage tasks') : l('任务、成果与依据', 'Tasks, results and sources')}</h3>
      {error && (
        <p className="banner tone-error" role="alert">
          {t(error)}
        </p>
      )}
      {isLoading && <p role="status">{l('正在读取准确案件版本…', 'Loading exact case version…')}</p>}
      {!isLoading && snapshot && (
        <p className="hint">
          {l('结果', 'Results')}: {total} · {total === 0 ? 0 : offset + 1}–{Math.min(offset + pageSize, total)}
        </p>
      )}
      {snapshot && <RelatedNodes node={node} snapshot={snapshot} onOpen={onOpen} />}
      {total > pageSize && (
        <nav className="node-pages" aria-label={l('关联资源分页', 'Related resource pages')}>
          <button
            type="button"
            className="button is-small"
            disabled={offset === 0}
            onClick={() => setOffset(Math.max(0, offset - pageSize))}
          >
            {l('上一页资源', 'Previous resources')}
          </button>
          <button
            type="button"
            className="button is-small"
            disabled={offset + pageSize >= total}
            onClick={() => setOffset(offset + pageSize)}
          >
            {l('下一页资源', 'Next resources')}
          </button>
        </nav>
      )}
    </div>
  );
}
