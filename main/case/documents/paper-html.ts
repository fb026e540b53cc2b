import type { ListItem, PhrasingContent, Root, RootContent, Table } from 'mdast';
import { itemNumbers } from '../../../common/markdown/item-numbers.ts';
import { textOf } from '../../../common/markdown/text-of.ts';
import { columnWidths, isGroupRow } from './column-widths.ts';
import { letteredItem } from './lettered-item.ts';
import { hasHeadline } from './read-paper.ts';
import { isNameBelow, isSignedBelow, isToSign, isToSignIn } from './signatures.ts';

/** A paper's text for a page to be printed, which leads nowhere and fetches nothing. */
export function paperHtml({ children }: Root): string {
  return children
    .map((node, index) => {
      const toSign = isNameBelow(children, index) && 'to-sign';
      const headline = isSignedBelow(children, index) && 'headline';
      return blockHtml(node, [headline, toSign]);
    })
    .join('');
}

/** `kinds` are what the paragraph or list is besides, by the names in the style sheet. */
function blockHtml(node: RootContent, kinds: readonly (string | false)[] = []): string {
  switch (node.type) {
    case 'heading':
      return `<h${node.depth}>${inlineHtml(node.children)}</h${node.depth}>\n`;
    case 'paragraph': {
      // Bold as a whole, it stands above something, like a heading.
      const isHeadline = node.children.every(({ type }) => type === 'strong');
      const toSign = isToSign(textOf(node).split('\n')[0]!) && 'to-sign';
      return `<p${classOf([isHeadline && 'headline', toSign, ...kinds])}>${withItems(inlineHtml(node.children, '\n'))}</p>\n`;
    }
    case 'blockquote':
      return `<blockquote>\n${node.children.map((inner) => blockHtml(inner)).join('')}</blockquote>\n`;
    case 'list': {
      const [name, start] = node.ordered ? ['ol', node.start ?? 1] : ['ul', 1];
      const numbers = itemNumbers(node);
      const items = node.children.map((item, index) => {
        const isNext = !node.ordered || index === 0 || numbers[index] === numbers[index - 1]! + 1;
        return `<li${isNext ? '' : ` value="${numbers[index]}"`}>${itemHtml(item, Boolean(node.spread))}</li>\n`;
      });
      return `<${name}${classOf(kinds)}${start === 1 ? '' : ` start="${start}"`}>\n${items.join('')}</${name}>\n`;
    }
    case 'table':
      return tableHtml(node);
    case 'code':
      return `<pre>${escapeHtml(node.value)}</pre>\n`;
    case 'thematicBreak':
      return '<hr>\n';
    default:
      return '';
  }
}

function classOf(kinds: readonly (string | false)[]): string {
  const names = [...new Set(kinds.filter(Boolean))];
  return names.length > 0 ? ` class="${names.join(' ')}"` : '';
}

/** Each line that is an item by itself, so that its further lines stand below its text. */
function withItems(html: string): string {
  const lines = html.split('\n');
  const isWhole = (line: string) => line.match(/<\w/g)?.length === line.match(/<\//g)?.length;
  if (!lines.some((line) => letteredItem.test(line)) || !lines.every(isWhole)) return html;
  return lines
    .map((line, index) => {
      if (letteredItem.test(line)) return `<span class="item">${line}</span>`;
      // Before and behind an item a line ends by itself.
      return line + (index + 1 < lines.length && !letteredItem.test(lines[index + 1]!) ? '\n' : '');
    })
    .join('');
}

function itemHtml({ checked, children }: ListItem, isLoose: boolean): string {
  const box = typeof checked === 'boolean' ? (checked ? '☑ ' : '☐ ') : '';
  const content = children.map((node) =>
    node.type === 'paragraph' && !isLoose ? inlineHtml(node.children) : blockHtml(node),
  );
  return box + content.join('\n');
}

function tableHtml(node: Table): string {
  const { align, children } = node;
  const header = children[0]!.children;
  const texts = children.map((row) =>
    header.map((_, column) => (row.children[column] ? textOf(row.children[column]) : '')),
  );
  const columns = columnWidths(texts, 47, 1.5).map((part) => `<col style="width: ${(part * 100).toFixed(1)}%">`);
  const rows = children.map((row, index) => {
    if (isGroupRow(texts[index]!)) {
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
  return `<table${classOf([isToSignIn(node) && 'signed'])}>${columns.join('')}\n${headline}<tbody>${body.join('')}</tbody></table>\n`;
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
        default:
          return escapeHtml(textOf(node));
      }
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
