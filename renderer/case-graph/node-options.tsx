import { type CaseGraphNode, type CaseGraphSnapshot, graphNodeKinds } from '../../common/graph-records.ts';
import { nodeTitle } from '../case/node-title.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { name, nodeNames } from './vocabulary.ts';

interface NodeOptionsProps {
  nodes: readonly CaseGraphNode[];
  /** Holds the documents that passages lie in. */
  snapshot: CaseGraphSnapshot;
}

/** Nodes to choose from, by kind: the few stages and tasks would be lost among hundreds of passages. */
export function NodeOptions({ nodes, snapshot }: NodeOptionsProps) {
  const { t } = useI18n();
  const { zh } = useLabels();
  return graphNodeKinds.map((kind) => {
    const alike = nodes.filter((node) => node.kind === kind);
    return (
      alike.length > 0 && (
        <optgroup key={kind} label={name(nodeNames[kind], zh)}>
          {alike.map(({ id, revision }) => (
            <option key={id} value={id}>
              {nodeTitle(revision.data, snapshot, t)}
            </option>
          ))}
        </optgroup>
      )
    );
  });
}
