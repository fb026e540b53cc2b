import type { Link, Nodes, PhrasingContent, Root } from 'mdast';
import { fileScheme } from '../../common/links.ts';
import { stopOf, withStop } from '../../common/markdown/citations.ts';
import { walk } from '../../common/markdown/walk.ts';

/**
 * A case file that stands alone is shown as a card; one that a sentence names stays in its line, and so does one in a table,
 * where a card would take the width of the other columns.
 */
export function remarkFilesInSentences() {
  return (tree: Root): void => {
    walk(tree, (block) => {
      if (block.type !== 'paragraph' && block.type !== 'heading' && block.type !== 'tableCell') return;
      const files: Link[] = [];
      walk(block, (node) => {
        if (node.type === 'link' && node.url.startsWith(fileScheme)) files.push(node);
      });
      if (block.type !== 'tableCell' && !isSentence(wordsBesideLinks(block))) return;
      for (const file of files) file.data = { hProperties: { dataInSentence: '' } };
      walk(block, (node) => {
        // What stands together already is an element of its own.
        if ('children' in node && !node.data) keepStops(node.children as PhrasingContent[], files);
      });
    });
  };
}

/** In place: what is being drawn has a tree of its own. */
function keepStops(nodes: PhrasingContent[], files: readonly Link[]): void {
  for (const [index, node] of nodes.entries()) {
    const next = nodes[index + 1];
    if (node.type !== 'link' || !files.includes(node) || next?.type !== 'text') continue;
    const stop = stopOf(next.value);
    if (stop) nodes[index] = withStop(node, stop);
    next.value = next.value.slice(stop.length);
  }
}

function wordsBesideLinks(node: Nodes): string {
  if (node.type === 'text') return node.value;
  return 'children' in node && node.type !== 'link' ? node.children.map(wordsBesideLinks).join('') : '';
}

/** "、" between two files makes none. */
export function isSentence(text: string): boolean {
  return /[\p{L}\p{N}]/u.test(text);
}
