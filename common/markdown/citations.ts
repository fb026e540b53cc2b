import type { Link, PhrasingContent, Root } from 'mdast';
import type { PluggableList } from 'unified';
import { caseSourcePrefix, citation, isCaseSourceId } from '../links.ts';
import { remarkGfm } from './gfm.ts';
import { replaceTexts } from './replace-texts.ts';

/**
 * Turns `[[<passage id>]]` into a link that bears the passage's number. Passages are numbered by their first appearance
 * in the message; `file.data.citations` holds them, so that a message drawn in pieces goes on counting.
 */
function remarkCaseCitations() {
  return (tree: Root, file: { data: Record<string, unknown> }): void => {
    const cited = (file.data['citations'] ??= []) as string[];
    replaceTexts(tree, (text) => citeSources(text, cited));
  };
}

/** The text cut at its citations; empty when it has none. */
function citeSources(value: string, cited: string[]): PhrasingContent[] {
  const parts: PhrasingContent[] = [];
  let from = 0;
  for (const match of value.matchAll(citation)) {
    const id = match[1];
    if (!isCaseSourceId(id)) continue;
    if (!cited.includes(id)) cited.push(id);
    if (match.index > from) parts.push({ type: 'text', value: value.slice(from, match.index) });
    from = match.index + match[0].length;
    const stop = stopOf(value.slice(from));
    const number = String(cited.indexOf(id) + 1);
    const link: Link = { type: 'link', url: caseSourcePrefix + id, children: [{ type: 'text', value: number }] };
    parts.push(withStop(link, stop, 'citation-place'));
    from += stop.length;
  }
  if (parts.length > 0 && from < value.length) parts.push({ type: 'text', value: value.slice(from) });
  return parts;
}

/** The full stop or comma with which a text begins that stands behind a button. */
export function stopOf(text: string): string {
  return /^[，。；：、！？）》」』”’,.;:!?)]+/.exec(text)?.[0] ?? '';
}

/** Browsers break a line behind a button even before a comma, so both stand in an element that keeps them together. */
export function withStop(link: Link, stop: string, place?: string): PhrasingContent {
  const className = [place ?? [], stop ? 'citation-end' : []].flat();
  const data = { hName: 'span', hProperties: { className } };
  return { type: 'emphasis', data, children: stop ? [link, { type: 'text', value: stop }] : [link] };
}

export const REMARK_PLUGINS: PluggableList = [remarkGfm, remarkCaseCitations];
