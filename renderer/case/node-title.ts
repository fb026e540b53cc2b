import type { CaseGraphSnapshot, NodeData } from '../../common/graph-records.ts';
import type { Translate } from '../ui/i18n.tsx';
import { placeOf } from '../ui/source-label.ts';

/** As the passages of a document are named when it is read. A lawyer may have given one a name of its own. */
const place = /^(?:第 \d+ [段行页]|[脚尾批]注 \d+|原图)/;

/** What a node is called. The place of a passage says something only beside the name of its document. */
export function nodeTitle(
  { title, anchorId, file }: Pick<NodeData, 'title' | 'anchorId' | 'file'>,
  snapshot: Pick<CaseGraphSnapshot, 'nodes'> | undefined,
  t: Translate,
): string {
  if (anchorId === undefined || !place.test(title)) return title;
  const document = snapshot?.nodes.find(({ id }) => id === file?.fileId)?.revision.data.title;
  const shown = placeOf({ id: anchorId, label: title }, t);
  return document === undefined ? shown : `${shown} · ${document}`;
}
