import {
  AlignmentType,
  FootnoteReferenceRun,
  HeadingLevel,
  type IParagraphOptions,
  LineRuleType,
  Paragraph,
  ShadingType,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';
import type { List, ListItem, PhrasingContent, RootContent, Table as TableNode } from 'mdast';
import { itemNumbers } from '../../../common/markdown/item-numbers.ts';
import { textOf } from '../../../common/markdown/text-of.ts';
import { isGroupRow } from './column-widths.ts';
import { cellMargin, letterSize, wordColumns } from './word-tables.ts';
import { letteredItem } from './lettered-item.ts';
import { hasHeadline, type Note, noteOf, type Paper } from './read-paper.ts';
import { englishWords, isChinese } from './result-words.ts';
import { oneStep, signOfNumbers } from './written-lines.ts';
import { startOfSources } from './sources-below.ts';
import { isNameBelow, isSignedBelow, isToSign, isToSignIn } from './signatures.ts';

/** Sizes in twentieths of a point, those of letters in half points. */
const spaceBetween = 120;
const indentStep = 420;
/** Above a line that stands alone, as it does below "Yours faithfully,". */
const roomToSign = 800;
const textSize = 24;
const sourceSize = 18;

/** Of the brackets, letters and blanks before the text of an item. */
const letterWidth = 82;

interface Looks {
  bold?: boolean;
  italics?: boolean;
  strike?: boolean;
  size?: number;
}

interface Span extends Looks {
  text: string;
  note?: Note;
}

type ParagraphLooks = Pick<IParagraphOptions, 'alignment' | 'heading'> & {
  /** How far the paragraph stands in, and how far its first line stands out of that. */
  indent?: number;
  hanging?: number;
  before?: number;
  canSplit?: boolean;
  /** What comes next may not begin a page alone. */
  isFollowed?: boolean;
  /** Bold as a sum is, not as what stands above something: it would leave its table for the next page. */
  isLastRow?: boolean;
  /** It stands beside other words of a table, where a line waits for a number and not for a signature. */
  isInRow?: boolean;
  /** Quoted to be looked up, and often longer than the paper itself. */
  isSource?: boolean;
};

/** The paragraphs and tables of a Word document that a Markdown text becomes. */
export function docxBlocks({ nodes, title }: Paper): (Paragraph | Table)[] {
  const sources = startOfSources(nodes);
  const blocks = nodes.flatMap((node, index) => {
    if (index > sources) return blocksOf(node, { isSource: true });
    if (node === title) return [titleOf(textOf(node).trim())];
    const above = nodes[index - 1]?.type;
    // A table keeps no distance by itself.
    const before = isNameBelow(nodes, index) ? roomToSign : above === 'table' ? spaceBetween : 0;
    // LibreOffice leaves a heading behind when what follows it has to stay together as well.
    const canSplit = above === 'heading';
    const isFollowed = isSignedBelow(nodes, index);
    return blocksOf(node, { before, canSplit, ...(isFollowed && { isFollowed }) });
  });
  // Word makes one table of two with nothing between them.
  return blocks.flatMap((block, index) =>
    block instanceof Table && blocks[index - 1] instanceof Table ? [new Paragraph({}), block] : [block],
  );
}

export function titleOf(text: string): Paragraph {
  const heading = HeadingLevel.TITLE;
  return new Paragraph({ alignment: 'center', heading, spacing: { after: 120 }, children: [new TextRun(text)] });
}

function blocksOf(node: RootContent, looks: ParagraphLooks): (Paragraph | Table)[] {
  switch (node.type) {
    case 'heading': {
      const heading = node.depth <= 2 ? HeadingLevel.HEADING_1 : HeadingLevel.HEADING_2;
      return paragraphsOf(spansOf(node.children), { ...looks, heading, before: (looks.before ?? 0) + spaceBetween });
    }
    case 'table':
      return [tableOf(node)];
    case 'list':
      return itemsOf(node, looks);
    case 'blockquote': {
      const indent = (looks.indent ?? 0) + indentStep;
      return node.children.flatMap((inner) => blocksOf(inner, { ...looks, indent }));
    }
    case 'paragraph':
      return paragraphsOf(spansOf(node.children, looks.isSource ? { size: sourceSize } : {}), looks);
    case 'code':
      return node.value === '' ? [] : paragraphsOf([{ text: node.value }], looks);
    default:
      return [];
  }
}

function itemsOf(list: List, looks: ParagraphLooks): (Paragraph | Table)[] {
  const { ordered, children } = list;
  const numbers = itemNumbers(list);
  const { isFollowed = false, ...others } = looks;
  return children.flatMap((item, index) => {
    const isLast = index === children.length - 1;
    return itemOf(item, ordered ? numbers[index] + signOfNumbers(list) : '•', isLast && isFollowed ? looks : others);
  });
}

/** Its lines stand below each other, to the right of its sign. What it holds besides stands below it. */
function itemOf({ checked, children }: ListItem, sign: string, looks: ParagraphLooks): (Paragraph | Table)[] {
  const [first, ...others] = children;
  const box = typeof checked === 'boolean' ? (checked ? '☑ ' : '☐ ') : '';
  const start = `${sign} ${box}`;
  // As wide as a digit, a dot and a blank of the text's font.
  const hanging = sign === '•' ? 150 : sign.length * 120;
  const inner = { indent: (looks.indent ?? 0) + hanging };
  const isText = first?.type === 'paragraph';
  const spans = isText ? spansOf(first.children) : [];
  return [
    ...paragraphsOf([{ text: start }, ...spans], { ...looks, ...inner, hanging }),
    ...(isText ? others : children).flatMap((node) => blocksOf(node, inner)),
  ];
}

function tableOf(node: TableNode): Table {
  const { align, children } = node;
  const staysWhole = isToSignIn(node);
  const columns = children[0]!.children;
  const size = letterSize(columns.length);
  const hasHead = hasHeadline(node);
  const cells = children.slice(hasHead ? 0 : 1).map((row) =>
    // Rows may lack cells, and may have too many.
    columns.map((_, column) => spansOf(row.children[column]?.children ?? [], size === textSize ? {} : { size })),
  );
  const textOfCell = (spans: readonly Span[]) => linesOf(spans).map((line) => line.map(({ text }) => text).join(''));
  const texts = cells.map((row) => row.map((spans) => textOfCell(spans).join('\n')));
  const widths = wordColumns(texts);
  const shading = { type: ShadingType.CLEAR, fill: 'F0F0F0' };
  const looksOf = (row: number, column: number) => {
    const side = align?.[column];
    const isInRow = texts[row]!.some((text) => text !== '' && !isToSign(text));
    return {
      isLastRow: row === cells.length - 1,
      isFollowed: staysWhole && row < cells.length - 1,
      isInRow,
      ...(side && { alignment: AlignmentType[alignments[side]] }),
    };
  };
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: widths,
    margins: { top: 60, left: cellMargin, right: cellMargin },
    rows: cells.map(
      (row, index) =>
        new TableRow({
          tableHeader: hasHead && index === 0,
          cantSplit: true,
          children: isGroupRow(texts, index)
            ? [groupCell(row)]
            : row.map(
                (spans, column) =>
                  new TableCell({
                    ...(hasHead && index === 0 && { shading }),
                    width: { size: widths[column]!, type: WidthType.DXA },
                    children: paragraphsOf(spans, looksOf(index, column)),
                  }),
              ),
        }),
    ),
  });
}

/** It stays with the first row that it names. */
function groupCell(row: readonly (readonly Span[])[]): TableCell {
  const spans = row[0]!.map((span) => ({ ...span, bold: true }));
  return new TableCell({ columnSpan: row.length, children: paragraphsOf(spans) });
}

const alignments = { left: 'LEFT', center: 'CENTER', right: 'RIGHT' } as const;

function spansOf(nodes: readonly PhrasingContent[], looks: Looks = {}): Span[] {
  return nodes.flatMap((node): Span[] => {
    switch (node.type) {
      case 'strong':
        return spansOf(node.children, { ...looks, bold: true });
      case 'emphasis':
        return spansOf(node.children, { ...looks, italics: true });
      case 'delete':
        return spansOf(node.children, { ...looks, strike: true });
      case 'link':
        return spansOf(node.children, looks);
      case 'footnoteReference': {
        const note = noteOf(node);
        return note ? [{ ...looks, text: '', note }] : [];
      }
      default:
        return [{ ...looks, text: textOf(node) }];
    }
  });
}

/**
 * A paragraph for each line: signature and date stand below one another, and a passage with line breaks in it could not
 * be edited by quotation later.
 */
function paragraphsOf(spans: readonly Span[], looks: ParagraphLooks = {}): Paragraph[] {
  const { indent = 0, hanging = 0, before: above = 0, ...rest } = looks;
  const {
    canSplit = false,
    isFollowed = false,
    isLastRow = false,
    isInRow = false,
    isSource = false,
    ...others
  } = rest;
  const lines = linesOf(spans).map(stepIn);
  const before = !isInRow && !isSource && isToSign(wordsOf(lines[0]!.spans)) ? roomToSign : above;
  const isHeading = looks.heading !== undefined || (spans.length > 0 && spans.every(({ bold }) => bold));
  // Who signs, where and when stays on one page.
  const staysWhole = isHeading || (!canSplit && lines.length <= 5);
  return lines.map(({ spans: line, steps }, index) => {
    const isLast = index === lines.length - 1;
    const letter = letteredItem.exec(wordsOf(line))?.[0].length ?? 0;
    const out = letter > 0 ? letter * letterWidth : index === 0 ? hanging : 0;
    // In Chinese only the first line of a paragraph stands in.
    const firstLine = isChinese(wordsOf(line)) ? steps * 2 * textSize * 10 : 0;
    const left = indent + (firstLine > 0 ? 0 : steps * indentStep) + (letter > 0 ? out : 0);
    const keepNext = isLast ? (isHeading && !isLastRow) || isFollowed : staysWhole;
    return new Paragraph({
      ...others,
      ...(keepNext && { keepNext }),
      ...((left > 0 || out > 0) && { indent: { left, hanging: out } }),
      ...(firstLine > 0 && { indent: { left, firstLine } }),
      spacing: {
        ...(index === 0 && before > 0 && { before }),
        after: isLast ? spaceBetween : 0,
        // One and a half lines. Without the rule, which Word takes for granted, others read it as a height in points.
        line: isSource ? 240 : 360,
        lineRule: LineRuleType.AUTO,
      },
      children: line.flatMap(runsOf),
    });
  });
}

function linesOf(spans: readonly Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const span of spans) {
    for (const [index, text] of span.text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (text !== '' || span.note) lines.at(-1)!.push({ ...span, text });
    }
  }
  return lines;
}

const wordsOf = (spans: readonly Span[]) => spans.map(({ text }) => text).join('');

/** How many steps a line stands in, and what stands there. */
function stepIn(spans: Span[]): { steps: number; spans: Span[] } {
  const blanks = /^(?: {4}){1,3}(?! )/.exec(wordsOf(spans))?.[0].length ?? 0;
  // The blanks are a text of their own, or the beginning of one.
  const [first, ...others] = spans;
  const rest = first?.text.slice(blanks);
  return {
    steps: blanks / oneStep,
    spans: blanks === 0 ? spans : rest ? [{ ...first!, text: rest }, ...others] : others,
  };
}

function runsOf({ note, text, ...looks }: Span): TextRun[] {
  if (note?.isFirst) return [new FootnoteReferenceRun({ children: noteParagraphs(note) })];
  if (note) return [new TextRun({ text: String(note.number), superScript: true })];
  return text.split(/(\t)/).flatMap((part) => {
    if (part === '\t') return new TextRun({ children: [new Tab()] });
    // Without the hint the quotation marks of Chinese text are narrow ones of the Latin font, and with it "Seller’s" has a gap.
    const words = isChinese(part) ? part.split(englishWords) : ['', part];
    return words.flatMap((text, index) =>
      text === '' ? [] : new TextRun({ ...looks, text, ...(index % 2 === 0 && { font: { hint: 'eastAsia' } }) }),
    );
  });
}

function noteParagraphs({ definition }: Note): Paragraph[] {
  return definition.children
    .flatMap((node) => linesOf(node.type === 'paragraph' ? spansOf(node.children) : [{ text: textOf(node) }]))
    .map((line, index) => {
      const children = [...(index === 0 ? [new TextRun(' ')] : []), ...line.flatMap(runsOf)];
      return new Paragraph({ style: 'FootnoteText', children });
    });
}
