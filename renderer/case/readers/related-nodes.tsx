import type { CaseGraphNode, CaseGraphSnapshot } from '../../../common/graph-records.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import type { OpenNodeOptions } from '../case-resource.ts';
import { nodeTitle } from '../node-title.ts';
import { kindLabels, relationLabels, statusLabels } from './node-labels.ts';

interface RelatedNodesProps {
  node: CaseGraphNode;
  snapshot: CaseGraphSnapshot;
  onOpen: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
}

/** One row for each relation, since two nodes may be joined in two ways. */
export function RelatedNodes({ node, snapshot, onOpen }: RelatedNodesProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const matched = new Set(snapshot.query?.matchedNodeIds);
  const rows = snapshot.nodes
    .filter(({ id }) => matched.has(id))
    .flatMap((related) => {
      const links = snapshot.relations.filter(
        ({ from, to }) => (from === node.id && to === related.id) || (from === related.id && to === node.id),
      );
      return (links.length > 0 ? links : [undefined]).map((link) => ({ related, link }));
    });

  return (
    <ul className="related-nodes">
      {rows.map(({ related, link }) => {
        const { status } = related.revision.data;
        const target = link?.revision.targetRevisionId;
        const revisionId = link?.to === related.id ? target : undefined;
        const told = [
          l(...kindLabels[related.kind]),
          link && l(...relationLabels[link.kind]),
          status && l(...statusLabels[status]),
          target !== undefined && l('引用版本', 'Cited version'),
        ];
        return (
          <li key={`${related.id}:${link?.id ?? ''}`}>
            <button
              type="button"
              onClick={() => onOpen(related, { snapshot, ...(revisionId !== undefined && { revisionId }) })}
            >
              {nodeTitle(related.revision.data, snapshot, t)}
            </button>
            <small>{told.filter(Boolean).join(' · ')}</small>
          </li>
        );
      })}
    </ul>
  );
}
