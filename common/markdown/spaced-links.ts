import type { PhrasingContent, Root } from 'mdast';
import { URL_SCHEME, WINDOWS_ABSOLUTE_PATH } from '../file-references.ts';
import { isAddress } from './only-addresses.ts';
import { replaceTexts } from './replace-texts.ts';

/** A name may hold one pair of brackets: "合同 (1).docx". */
const LINK = /\[([^[\]\n]{1,300})\]\(((?:[^()\n]|\([^()\n]{0,100}\)){1,400}?\.[a-z\d]{1,8}(?:#L\d+)?)\)/gi;

/** Markdown knows no address with blanks and leaves the whole link as text, but the names of case files are full of them. */
export function remarkSpacedFileLinks() {
  return (tree: Root): void => replaceTexts(tree, withFileLinks);
}

function withFileLinks(text: string): PhrasingContent[] {
  if (!text.includes('](')) return [];
  const parts: PhrasingContent[] = [];
  let from = 0;
  for (const match of text.matchAll(LINK)) {
    const [whole, label = '', path = ''] = match;
    if ((URL_SCHEME.test(path) && !WINDOWS_ABSOLUTE_PATH.test(path)) || !isAddress(path, label)) continue;
    if (match.index > from) parts.push({ type: 'text', value: text.slice(from, match.index) });
    parts.push({ type: 'link', url: encodeURI(path), children: [{ type: 'text', value: label }] });
    from = match.index + whole.length;
  }
  if (parts.length > 0 && from < text.length) parts.push({ type: 'text', value: text.slice(from) });
  return parts;
}
