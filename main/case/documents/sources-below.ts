import type { RootContent } from 'mdast';
import { textOf } from '../../../common/markdown/text-of.ts';
import { startOfQuotations } from '../../../common/paper-sources.ts';

/** Where the heading stands below which a workpaper quotes what it cites; behind the end when it cites nothing. */
export function startOfSources(nodes: readonly RootContent[]): number {
  const start = startOfQuotations(nodes.map((node) => ({ text: textOf(node) })));
  return start < 0 ? nodes.length : start;
}
