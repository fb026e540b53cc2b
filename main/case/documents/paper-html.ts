import type { ListItem, PhrasingContent, RootContent, Table } from 'mdast';
import { itemNumbers } from '../../../common/markdown/item-numbers.ts';
import { textOf } from '../../../common/markdown/text-of.ts';
import { columnWidths, isGroupRow } from './column-widths.ts';
import { letteredItem } from './lettered-item.ts';
import { hasHeadline, noteOf, type Paper } from './read-paper.ts';
import { oneStep, signOfNumbers } from './written-lines.ts';
import { englishWords, isChinese, isMostlyChinese } from './result-words.ts';
import { startOfSources } from './sources-below.ts';
import { isNameBelow, isSignedBelow, isToSign, isToSignIn } from './signatures.ts';

/** A paper's text for a page to be printed, which leads nowhere and fetches nothing. Its notes stand at its end. */
export function paperHtml({ nodes, title, notes }: Paper): string {
  const sources = startOfSources(nodes);
  const blocks = nodes.map((node, index) => {
    if (index === sources) return `<h2 id="sources">${escapeHtml(textOf(node))}</h2>\n`;
    if (node === title) return `<h1>${escapeHtml(textOf(node).trim())}</h1>\n`;
    const toSign = isNameBelow(nodes, index) && 'to-sign';
    const headline = isSignedBelow(nodes, index) && 'headline';
    return blockHtml(node, [headline, toSign]);
  });
  const items = notes.map(({ children }) => `<li>${children.map((node) => blockHtml(node)).join('')}</li>\n`);
  return blocks.join('') + (notes.length > 0 ? `<ol class="notes">\n${items.join('')}</ol>\n` : '');
}

/** `kinds` are what the paragraph or list is besides, by the names in the style sheet. */
function blockHtml(node: RootContent, kinds: readonly (string | false)[] = []): string {
  switch (node.type) {
    case 'heading':
      // As in the Word file, a part of the paper isn't set as its title is.
      return `<h${Math.max(node.depth, 2)}>${inlineHtml(node.children)}</h${Math.max(node.depth, 2)}>\n`;
    case 'paragraph': {
      // Bold as a whole, it stands above something, like a heading.
      const isHeadline = node.children.every(({ type }) => type === 'strong');
      const toSign = isToSign(textOf(node).split('\n')[0]!) && 'to-sign';
      return `<p${classOf([isHeadline && 'headline', toSign, ...kinds])}>${withItems(inlineHtml(node.children, '\n'))}</p>\n`;
    }
    case 'blockquote':
      return `<blockquote>\n${node.children.map((inner) => blockHtml(inner)).join('')}</blockquote>\n`;
    case 'list': {
      const name = node.ordered ? 'ol' : 'ul';
      const numbers = itemNumbers(node);
      const isLoose = [node, ...node.children].some(({ spread }) => spread);
      const items = node.children.map((item, index) =>
        itemHtml(item, node.ordered ? numbers[index] + signOfNumbers(node) : '•', isLoose),
      );
      return `<${name}${classOf(kinds)}>\n${items.join('')}</${name}>\n`;
    }
    case 'table':
      return tableHtml(node);
    case 'code':
      return `<pre>${escapeHtml(node.value)}</pre>\n`;
    default:
      return '';
  }
}

function classOf(kinds: readonly (string | false)[]): string {
  const names = [...new Set(kinds.filter(Boolean))];
  return names.length > 0 ? ` class="${names.join(' ')}"` : '';
}

/** Each line that is an item by itself, or stands further in, so that its further lines stand below its text. */
function withItems(html: string): string {
  const lines = html.split('\n');
  const isWhole = (line: string) => line.match(/<\w/g)?.length === line.match(/<\//g)?.length;
  const isOwn = (line: string) => /^(?: {4}){1,3}(?! )/.test(line) || letteredItem.test(line);
  if (!lines.some(isOwn) || !lines.every(isWhole)) return html;
  return lines
    .map((line, index) => {
      if (isOwn(line)) {
        const words = line.trimStart();
        const steps = (line.length - words.length) / oneStep;
        const kind = letteredItem.test(words) ? 'item' : 'line';
        const side = isChinese(words) ? 'text-indent' : 'margin-left';
        return `<span class="${kind}"${steps > 0 ? ` style="${side}: ${steps * 2}em"` : ''}>${words}</span>`;
      }
      // Before and behind an item a line ends by itself.
      return line + (index + 1 < lines.length && !isOwn(lines[index + 1]!) ? '\n' : '');
    })
    .join('');
}

/** As in Word the sign is part of the first line, and begins where the paragraphs around the list do. */
function itemHtml({ checked, children }: ListItem, sign: string, isLoose: boolean): string {
  const box = typeof checked === 'boolean' ? (checked ? '☑ ' : '☐ ') : '';
  const content = children.map((node) =>
    node.type === 'paragraph' && !isLoose
      ? withItems(inlineHtml(node.children, '\n')).replaceAll('\n', '<br>')
      : blockHtml(node),
  );
  const html = content.join('\n');
  const [opening] = /^(?:<p[^>]*>)?(?:<span class="(?:item|line)"[^>]*>)?/.exec(html)!;
  const room = sign.length > 2 ? ` style="--out: ${sign.length / 2}em"` : '';
  // In Chinese letters a bullet is a dot in a wide blank.
  const language = sign === '•' ? ' lang="en"' : '';
  return `<li${room}>${opening}<span class="sign"${language}>${sign}&nbsp;</span>${box}${html.slice(opening.length)}</li>\n`;
}

function tableHtml(node: Table): string {
  const { align, children } = node;
  const header = children[0]!.children;
  const texts = children.map((row) =>
    header.map((_, column) => (row.children[column] ? textOf(row.children[column]) : '')),
  );
  // As in Word, tables of many columns have smaller letters.
  const isDense = header.length >= 7;
  const columns = columnWidths(texts, isDense ? 55 : 47, 1.5).map(
    (part) => `<col style="width: ${(part * 100).toFixed(1)}%">`,
  );
  const rows = children.map((row, index) => {
    if (isGroupRow(texts, index)) {
      return `<tr>\n<th colspan="${header.length}" class="group">${inlineHtml(row.children[0]!.children)}</th>\n</tr>\n`;
    }
    const name = index === 0 ? 'th' : 'td';
    const cells = header.map((_, column) => {
      const side = align?.[column];
      // Cells are as wide as their longest word, which may be an address.
      const text = inlineHtml(row.children[column]?.children ?? []).replace(/[!-%'-:=?-~]{20}/g, '$&<wbr>');
      return `<${name}${side ? ` align="${side}"` : ''}>${text}</${name}>\n`;
    });
    return `<tr>\n${cells.join('')}</tr>\n`;
  });
  const [head, ...body] = rows;
  const headline = hasHeadline(node) ? `<thead>\n${head}</thead>\n` : '';
  return `<table${classOf([isToSignIn(node) && 'signed', isDense && 'dense'])}>${columns.join('')}\n${headline}<tbody>${body.join('')}</tbody></table>\n`;
}

function inlineHtml(nodes: readonly PhrasingContent[], lineBreak = '<br>'): string {
  const inner = (node: { children: PhrasingContent[] }) => inlineHtml(node.children, lineBreak);
  return nodes
    .map((node) => {
      switch (node.type) {
        case 'strong':
          return `<strong>${inner(node)}</strong>`;
        case 'emphasis':
          return `<em>${inner(node)}</em>`;
        case 'delete':
          return `<del>${inner(node)}</del>`;
        case 'inlineCode':
          return `<code>${escapeHtml(node.value)}</code>`;
        case 'link':
          return inner(node);
        case 'break':
          return lineBreak;
        case 'footnoteReference': {
          const note = noteOf(node);
          return note ? `<sup>${note.number}</sup>` : '';
        }
        default:
          return textHtml(textOf(node));
      }
    })
    .join('');
}

/** Chinese fonts have broad quotation marks, as their text wants them, and would write "Seller’ s". */
function textHtml(text: string): string {
  return text
    .split(englishWords)
    .map((words, index) => {
      const html = escapeHtml(words);
      if (!/[‘’“”]/.test(words)) return html;
      if (index % 2 === 1) return `<span lang="en">${html}</span>`;
      return isMostlyChinese(words) ? `<span lang="zh-CN">${html}</span>` : html;
    })
    .join('');
}

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => entities[character]!);
}
