import type { Link, PhrasingContent, Root } from 'mdast';
import { visit } from 'unist-util-visit';

/** Where an address ends that stands in a Chinese sentence, which has no space after it. */
const CHINESE = /[\u3000-\u303f\uff00-\uffef“”‘’]|\p{Script=Han}/u;
const ADDRESS = /https?:\/\/[^\s\u3000-\u303f\uff00-\uffef“”‘’\p{Script=Han}]+/gu;

/** An address written without any marks would otherwise take the rest of a Chinese sentence with it. */
export function remarkEndBareLinks() {
  return (tree: Root): void => {
    visit(tree, 'link', (link, index, parent) => {
      const text = link.children[0];
      if (!parent || index === undefined || text?.type !== 'text' || !isBare(link, text.value)) return undefined;
      const end = text.value.search(CHINESE);
      if (end <= 0) return undefined;
      const rest = text.value.slice(end);
      const cut: Link = {
        ...link,
        url: link.url.slice(0, -rest.length),
        children: [{ type: 'text', value: text.value.slice(0, end) }],
      };
      parent.children.splice(index, 1, cut, ...withLinks(rest));
      return index + 1;
    });
  };
}

/** Written as the address alone: `<https://…>` and `[https://…](…)` say themselves where they end. */
function isBare({ position, url }: Link, text: string): boolean {
  const written = position ? position.end.offset! - position.start.offset! : text.length;
  return written === text.length && url.endsWith(text);
}

/** What stood behind the address may name further ones. */
function withLinks(text: string): PhrasingContent[] {
  const parts: PhrasingContent[] = [];
  let from = 0;
  for (const { 0: url, index } of text.matchAll(ADDRESS)) {
    if (index > from) parts.push({ type: 'text', value: text.slice(from, index) });
    parts.push({ type: 'link', url, children: [{ type: 'text', value: url }] });
    from = index + url.length;
  }
  if (from < text.length) parts.push({ type: 'text', value: text.slice(from) });
  return parts;
}
