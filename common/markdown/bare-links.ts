import type { PhrasingContent, Root } from 'mdast';
import { replaceTexts } from './replace-texts.ts';

/** An address ends where a Chinese sentence goes on, which has no space after it. */
const ADDRESS =
  /(?<![a-z\d])(?:https?:\/\/|www\.)[^\s<\u3000-\u303f\uff00-\uffef“”‘’\p{Script=Han}]+|(?<![\w.+/-])[\w.+-]+@[a-z\d-]+(?:\.[a-z\d-]+)+/giu;

/** An address written without any marks. */
export function remarkBareLinks() {
  return (tree: Root): void => replaceTexts(tree, withLinks);
}

/** The text cut at its addresses; empty when it has none. */
function withLinks(text: string): PhrasingContent[] {
  if (!/:\/\/|www\.|@/i.test(text)) return [];
  const parts: PhrasingContent[] = [];
  let from = 0;
  for (const match of text.matchAll(ADDRESS)) {
    const address = withoutStop(match[0]);
    if (!/(?:\/\/|www\.|@).*[\p{L}\p{N}]/iu.test(address)) continue;
    const scheme = address.includes('://') ? '' : /^www\./i.test(address) ? 'http://' : 'mailto:';
    if (match.index > from) parts.push({ type: 'text', value: text.slice(from, match.index) });
    parts.push({ type: 'link', url: scheme + address, children: [{ type: 'text', value: address }] });
    from = match.index + address.length;
  }
  if (parts.length > 0 && from < text.length) parts.push({ type: 'text', value: text.slice(from) });
  return parts;
}

/** What ends the sentence, and the second one of two brackets around the address, are no part of it. */
function withoutStop(address: string): string {
  const shorter = address.replace(/[?!.,:;*_~'"]+$/, '');
  const isClosed = shorter.endsWith(')') && shorter.split(')').length > shorter.split('(').length;
  return isClosed ? withoutStop(shorter.slice(0, -1)) : shorter;
}
