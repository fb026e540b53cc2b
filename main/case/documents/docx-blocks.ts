import {
  AlignmentType,
  HeadingLevel,
  type IParagraphOptions,
  Paragraph,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';
import type { Token, Tokens } from 'marked';
import { columnWidths } from './column-widths.ts';
import { lineBreak, markdown, asMeant } from './markdown.ts';
import { isChinese } from './result-words.ts';

/** Sizes in twentieths of a point, those of letters in half points. */
const textWidth = 9026;
const spaceBetween = 120;
const indentStep = 420;
const cellMargin = 80;
const wideTable = { columns: 5, size: 21 };
const textSize = 24;

interface Looks {
  bold?: boolean;
  italics?: boolean;
  strike?: boolean;
  size?: number;
}

interface Span extends Looks {
  text: string;
}

type ParagraphLooks = Pick<IParagraphOptions, 'alignment' | 'heading'> & {
  /** How far the paragraph stands in, and how far its first line stands out of that. */
  indent?: number;
  hanging?: number;
  before?: number;
  canSplit?: boolean;
};

/** The paragraphs and tables of a Word document that a Markdown text becomes. */
export function docxBlocks(text: string): (Paragraph | Table)[] {
  const tokens = markdown.lexer(asMeant(text)).filter(({ type }) => type !== 'space');
  const numbers = firstNumbers(tokens);
  return tokens.flatMap((token, index) => {
    const above = tokens[index - 1]?.type;
    // A table keeps no distance by itself.
    const before = above === 'table' ? spaceBetween : 0;
    // LibreOffice leaves a heading behind when what follows it has to stay together as well.
    const canSplit = above === 'heading';
    return blocksOf(token, { before, canSplit }, numbers.get(token));
  });
}

/**
 * A list begins at 1 whatever the text says, but the paragraphs of a pleading are numbered through, over its headings.
 */
function firstNumbers(tokens: readonly Token[]): Map<Token, number> {
  const numbers = new Map<Token, number>();
  let next = 1;
  for (const token of tokens) {
    if (token.type !== 'list' || !(token as Tokens.List).ordered) continue;
    const { start, items } = token as Tokens.List;
    const first = start === next ? next : 1;
    numbers.set(token, first);
    next = first + items.length;
  }
  return numbers;
}

function blocksOf(token: Token, looks: ParagraphLooks, firstNumber = 1): (Paragraph | Table)[] {
  switch (token.type) {
    case 'heading': {
      const heading = (token as Tokens.Heading).depth <= 2 ? HeadingLevel.HEADING_1 : HeadingLevel.HEADING_2;
      return paragraphsOf(spansOf(token.tokens!), { ...looks, heading, before: (looks.before ?? 0) + spaceBetween });
    }
    case 'table':
      return [tableOf(token as Tokens.Table)];
    case 'list': {
      const { ordered, items } = token as Tokens.List;
      return items.flatMap((item, index) => itemOf(item, ordered ? `${firstNumber + index}.` : '•', looks));
    }
    case 'blockquote': {
      const indent = (looks.indent ?? 0) + indentStep;
      return token.tokens!.flatMap((inner) => blocksOf(inner, { ...looks, indent }));
    }
    case 'space':
      return [];
    default:
      if ('tokens' in token && token.tokens) return paragraphsOf(spansOf(token.tokens), looks);
      return 'text' in token && token.text ? paragraphsOf([{ text: token.text as string }], looks) : [];
  }
}

/** Its lines stand below each other, to the right of its sign. What it holds besides stands below it. */
function itemOf(item: Tokens.ListItem, sign: string, looks: ParagraphLooks): (Paragraph | Table)[] {
  const [first, ...others] = item.tokens.filter(({ type }) => type !== 'space' && type !== 'checkbox');
  const box = item.task ? (item.checked ? '☑ ' : '☐ ') : '';
  const start = `${sign} ${box}`;
  // As wide as a digit, a dot and a blank of the text's font.
  const hanging = sign === '•' ? 150 : sign.length * 120;
  const inner = { indent: (looks.indent ?? 0) + hanging };
  const isText = first?.type === 'text' || first?.type === 'paragraph';
  const spans = isText ? spansOf((first as Tokens.Text).tokens ?? [first]) : [];
  return [
    ...paragraphsOf([{ text: start }, ...spans], { ...looks, ...inner, hanging }),
    ...(isText || !first ? others : [first, ...others]).flatMap((token) => blocksOf(token, inner)),
  ];
}

function tableOf({ header, align, rows }: Tokens.Table): Table {
  const isWide = header.length >= wideTable.columns;
  const size = isWide ? wideTable.size : textSize;
  const cells = [header, ...rows].map((row) => row.map(({ tokens }) => spansOf(tokens, isWide ? { size } : {})));
  const textOf = (spans: readonly Span[]) => linesOf(spans).map((line) => line.map(({ text }) => text).join(''));
  const texts = cells.map((row) => row.map((spans) => textOf(spans).join('\n')));
  const letter = size * 10;
  const widths = columnWidths(texts, textWidth / letter, (2 * cellMargin) / letter).map((part) =>
    Math.round(part * textWidth),
  );
  const shading = { type: ShadingType.CLEAR, fill: 'F0F0F0' };
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: widths,
    margins: { top: 60, left: cellMargin, right: cellMargin },
    rows: cells.map(
      (row, index) =>
        new TableRow({
          tableHeader: index === 0,
          cantSplit: true,
          children: row.map(
            (spans, column) =>
              new TableCell({
                ...(index === 0 && { shading }),
                width: { size: widths[column]!, type: WidthType.DXA },
                children: paragraphsOf(
                  spans,
                  align[column] ? { alignment: AlignmentType[alignments[align[column]]] } : {},
                ),
              }),
          ),
        }),
    ),
  });
}

const alignments = { left: 'LEFT', center: 'CENTER', right: 'RIGHT' } as const;

function spansOf(tokens: readonly Token[], looks: Looks = {}): Span[] {
  return tokens.flatMap((token): Span[] => {
    switch (token.type) {
      case 'strong':
        return spansOf(token.tokens!, { ...looks, bold: true });
      case 'em':
        return spansOf(token.tokens!, { ...looks, italics: true });
      case 'del':
        return spansOf(token.tokens!, { ...looks, strike: true });
      case 'codespan':
      case 'escape':
        return [{ ...looks, text: (token as Tokens.Codespan).text }];
      case 'checkbox':
        return [];
      default:
        return [{ ...looks, text: token.raw }];
    }
  });
}

/**
 * A paragraph for each line: signature and date stand below one another, and a passage with line breaks in it could not
 * be edited by quotation later.
 */
function paragraphsOf(spans: readonly Span[], looks: ParagraphLooks = {}): Paragraph[] {
  const { indent = 0, hanging = 0, before = 0, canSplit = false, ...others } = looks;
  const lines = linesOf(spans);
  const isHeading = looks.heading !== undefined || (spans.length > 0 && spans.every(({ bold }) => bold));
  // Who signs, where and when stays on one page.
  const staysWhole = isHeading || (!canSplit && lines.length <= 5);
  return lines.map((line, index) => {
    const isLast = index === lines.length - 1;
    const keepNext = isLast ? isHeading : staysWhole;
    return new Paragraph({
      ...others,
      ...(keepNext && { keepNext }),
      ...((indent > 0 || hanging > 0) && { indent: { left: indent, hanging: index === 0 ? hanging : 0 } }),
      spacing: { ...(index === 0 && before > 0 && { before }), after: isLast ? spaceBetween : 0, line: 360 },
      children: line.map(runOf),
    });
  });
}

function linesOf(spans: readonly Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const span of spans) {
    for (const [index, text] of span.text.split(new RegExp(` *\\n|${lineBreak}`)).entries()) {
      if (index > 0) lines.push([]);
      if (text !== '') lines.at(-1)!.push({ ...span, text });
    }
  }
  return lines;
}

/** Without the hint the quotation marks of Chinese text are narrow ones of the Latin font. */
function runOf(span: Span): TextRun {
  return new TextRun({ ...span, ...(isChinese(span.text) && { font: { hint: 'eastAsia' } }) });
}
