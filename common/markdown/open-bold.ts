import type { Nodes, PhrasingContent } from 'mdast';
import { mayOpen } from './emphasis.ts';

/** The words behind a `**` whose other one is still to come become an element of their own, at the end of a text that grows. */
export function markOpenBold(node: Nodes): void {
  if (!('children' in node)) return;
  if (node.type !== 'paragraph' && node.type !== 'heading' && node.type !== 'tableCell') {
    const last = node.children.at(-1);
    if (last) markOpenBold(last);
    return;
  }
  for (const [index, child] of [...node.children.entries()].toReversed()) {
    const at = child.type === 'text' ? openingOf(child.value) : -1;
    if (child.type !== 'text' || at < 0) continue;
    const words: PhrasingContent[] = [{ type: 'text', value: child.value.slice(at + 2) }];
    words.push(...node.children.splice(index + 1));
    child.value = child.value.slice(0, at);
    // No answer has this element otherwise.
    node.children.push({ type: 'strong', data: { hName: 'b' }, children: words });
    return;
  }
}

function openingOf(text: string): number {
  const at = text.lastIndexOf('**');
  return at >= 0 && mayOpen('**', text.charAt(at - 1), text.charAt(at + 2)) ? at : -1;
}
