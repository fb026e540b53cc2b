import type { Root, Table } from 'mdast';
import { readMarkdown } from '../../../common/markdown/read-markdown.ts';
import { textOf } from '../../../common/markdown/text-of.ts';
import { showDefinitions } from '../../../common/markdown/unused-definitions.ts';
import { withoutTags } from '../../../common/markdown/without-tags.ts';

/** The text of a result as a paper has it, which leads nowhere: `[1]` stays the number of a source. */
export function readPaper(text: string): Root {
  const tree = readMarkdown(withoutTags(text));
  showDefinitions(tree, () => false);
  return tree;
}

/** Whether a text has its title where it belongs, as a letter does below the address. Otherwise it stands on top. */
export function hasOwnTitle(text: string, title: string): boolean {
  return text.split('\n').some((line) => line.startsWith('# ') && line.slice(2).trim() === title.trim());
}

/** Markdown that shows this text as it stands: a quoted "5. 付款" must not become the first item of a list. */
export function verbatim(text: string): string {
  return text
    .replace(/https?:\/\/[\w/.~%?=&#:+-]+|[\\*`~|&<]/g, (part) => (part.length > 1 ? part : `\\${part}`))
    .replaceAll('](', ']\\(')
    .replace(/^[ \t]*(?=#|>|[-+=])/gm, '\\')
    .replace(/^[ \t]*(\d+)(?=[.)])/gm, '$1\\');
}

/** Markdown has no table without a head: who wants none leaves it blank. */
export function hasHeadline({ children: [head, ...others] }: Table): boolean {
  return others.length === 0 || head!.children.some((cell) => textOf(cell).trim() !== '');
}
