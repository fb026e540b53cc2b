import type { Root } from 'mdast';
import remarkParse from 'remark-parse';
import { unified } from 'unified';
import { remarkBareLinks } from './bare-links.ts';
import { REMARK_PLUGINS } from './citations.ts';
import { remarkEmphasis } from './emphasis.ts';
import { remarkKeepItemNumbers } from './item-numbers.ts';
import { remarkKeepLineBreaks } from './line-breaks.ts';
import { remarkOnlyAddresses } from './only-addresses.ts';
import { remarkKeepPlainSigns } from './plain-signs.ts';
import { remarkSpacedFileLinks } from './spaced-links.ts';
import { remarkShowUnusedDefinitions } from './unused-definitions.ts';

/**
 * The one way in which Markdown is read, for answers, previews, copies and papers alike. Each rule keeps something of
 * legal texts that the usual ones would damage. Whoever reads a text bit by bit parses it and runs the rules by itself.
 */
export const markdown = unified()
  .use(remarkParse)
  .use(remarkKeepPlainSigns)
  .use(remarkKeepItemNumbers)
  .use(remarkEmphasis)
  .use(remarkShowUnusedDefinitions)
  .use(REMARK_PLUGINS)
  .use(remarkOnlyAddresses)
  .use(remarkSpacedFileLinks)
  .use(remarkBareLinks)
  .use(remarkKeepLineBreaks)
  .freeze();

export function readMarkdown(text: string): Root {
  return markdown.runSync(markdown.parse(text)) as Root;
}
