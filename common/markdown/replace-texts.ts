import type { Nodes, PhrasingContent } from 'mdast';

/** Puts what `partsOf` makes of a text in the text's place, and leaves those of which it makes nothing. */
export function replaceTexts(
  node: Nodes,
  partsOf: (text: string) => readonly PhrasingContent[],
  { inLinks = false } = {},
): void {
  if (!('children' in node) || (!inLinks && (node.type === 'link' || node.type === 'linkReference'))) return;
  const children = node.children as PhrasingContent[];
  for (let at = 0; at < children.length; at++) {
    const child = children[at]!;
    if (child.type !== 'text') {
      replaceTexts(child, partsOf, { inLinks });
      continue;
    }
    const parts = partsOf(child.value);
    if (parts.length === 0) continue;
    children.splice(at, 1, ...parts);
    at += parts.length - 1;
  }
}
