import type { PhrasingContent, Root } from 'mdast';
import { SKIP, visit } from 'unist-util-visit';
import { URL_SCHEME, WINDOWS_ABSOLUTE_PATH } from '../file-references.ts';
import { isAddress } from './only-addresses.ts';

/** A name may hold one pair of brackets: "合同 (1).docx". */
const LINK = /\[([^[\]\n]{1,300})\]\(((?:[^()\n]|\([^()\n]{0,100}\)){1,400}?\.[a-z\d]{1,8}(?:#L\d+)?)\)/gi;

/** Markdown knows no address with blanks and leaves the whole link as text, but the names of case files are full of them. */
export function remarkSpacedFileLinks() {
  return (tree: Root): void => {
    visit(tree, (node, index, parent) => {
      if (node.type === 'link' || node.type === 'linkReference') return SKIP;
      if (node.type !== 'text' || !parent || index === undefined || !node.value.includes('](')) return undefined;
      const parts: PhrasingContent[] = [];
      let from = 0;
      for (const match of node.value.matchAll(LINK)) {
        const [whole, label = '', path = ''] = match;
        if ((URL_SCHEME.test(path) && !WINDOWS_ABSOLUTE_PATH.test(path)) || !isAddress(path, label)) continue;
        if (match.index > from) parts.push({ type: 'text', value: node.value.slice(from, match.index) });
        parts.push({ type: 'link', url: encodeURI(path), children: [{ type: 'text', value: label }] });
        from = match.index + whole.length;
      }
      if (parts.length === 0) return undefined;
      if (from < node.value.length) parts.push({ type: 'text', value: node.value.slice(from) });
      parent.children.splice(index, 1, ...parts);
      return index + parts.length;
    });
  };
}
