/*
 * Turns a title, a subtitle and a Markdown body into the bytes of an A4 Word file. The lexer cuts
 * the body into block tokens, and each token becomes paragraphs, a table or nothing. Text from
 * headings, lists, table cells and other blocks goes through the same line splitter, which knows
 * bold as its only inline markup, so other inline marks stay in the text as typed.
 */
import {
  AlignmentType,
  Document,
  HeadingLevel,
  type IRunOptions,
  Packer,
  Paragraph,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';
import type { Token, Tokens } from 'marked';
import { markdown } from './markdown.ts';

export interface DocxContent {
  title: string;
  /** The line below the title. */
  subtitle: string;
  /** Markdown. */
  body: string;
  /**
   * Decides which Chinese fonts the file names. They are named, not embedded.
   */
  platform: NodeJS.Platform;
}

/** A Word document in the form of Chinese legal papers. Takes long for long texts, so it happens in a thread of its own. */
export async function buildDocx({ title, subtitle, body, platform }: DocxContent): Promise<Uint8Array> {
  const isMac = platform === 'darwin';
  const textFont = fontOf('Times New Roman', isMac ? 'Songti SC' : 'SimSun');
  const titleFont = fontOf('Arial', isMac ? 'STHeiti' : 'SimHei');
  // Sizes are in half points: 24 gives 12 pt text.
  const run = (font: IRunOptions['font'], size: number) => ({ run: { font, size, color: '000000' } as IRunOptions });
  // In twentieths of a point, so 1440 is one inch.
  const margin = { top: 1440, right: 1440, bottom: 1440, left: 1440 };
  const document = new Document({
    creator: 'Corvelane',
    lastModifiedBy: 'Corvelane',
    title,
    styles: {
      default: {
        document: run(textFont, 24),
        title: run(titleFont, 36),
        heading1: run(titleFont, 28),
        heading2: run(titleFont, 26),
      },
    },
    sections: [
      {
        properties: { page: { size: { width: 11906, height: 16838 }, margin } },
        children: [
          new Paragraph({
            heading: HeadingLevel.TITLE,
            alignment: AlignmentType.CENTER,
            children: [new TextRun(title)],
          }),
          new Paragraph({ children: [new TextRun({ text: subtitle, color: '444444', size: 20 })] }),
          ...markdown.lexer(body).flatMap(blocksOf),
        ],
      },
    ],
  });
  return Packer.toBuffer(document);
}

/**
 * Word chooses among these by the script of each character, so one run can mix Chinese and Latin
 * text.
 */
function fontOf(latin: string, eastAsia: string): IRunOptions['font'] {
  return { ascii: latin, hAnsi: latin, cs: latin, eastAsia };
}

function blocksOf(token: Token): (Paragraph | Table)[] {
  switch (token.type) {
    case 'heading': {
      // The document's title has a style of its own, so depths 1 and 2 share the first heading
      // level and deeper ones the second.
      const level = (token as Tokens.Heading).depth <= 2 ? HeadingLevel.HEADING_1 : HeadingLevel.HEADING_2;
      return paragraphsOf((token as Tokens.Heading).text, level);
    }
    case 'table':
      return [tableOf(token as Tokens.Table)];
    case 'list': {
      const { ordered, items } = token as Tokens.List;
      // The marker is ordinary text, not Word numbering.
      return items.flatMap((item, index) => paragraphsOf(`${ordered ? `${index + 1}.` : '•'} ${item.text}`));
    }
    default:
      // Tokens without text, such as blank space and rules, leave nothing behind.
      return 'text' in token && token.text ? paragraphsOf(token.text as string) : [];
  }
}

/**
 * A paragraph for each line: signature and date stand below one another, and a passage with line breaks in it could not
 * be edited by quotation later.
 */
function paragraphsOf(text: string, heading?: (typeof HeadingLevel)[keyof typeof HeadingLevel]): Paragraph[] {
  const lines = linesOf(text);
  // Only the last line gets space after it (120 is 6 pt), so the lines of one block stay together.
  return lines.map(
    (children, index) =>
      new Paragraph({
        ...(heading && { heading, keepNext: true }),
        spacing: { after: index === lines.length - 1 ? 120 : 0, line: 360 },
        children,
      }),
  );
}

function tableOf({ header, rows }: Tokens.Table): Table {
  const shading = { type: ShadingType.CLEAR, fill: 'F0F0F0' };
  const cellOf = ({ text }: Tokens.TableCell, isHeader: boolean) =>
    new TableCell({ ...(isHeader && { shading }), children: paragraphsOf(text) });
  // The header row repeats on each page, and no row breaks across pages.
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    rows: [
      new TableRow({ tableHeader: true, cantSplit: true, children: header.map((cell) => cellOf(cell, true)) }),
      ...rows.map((cells) => new TableRow({ cantSplit: true, children: cells.map((cell) => cellOf(cell, false)) })),
    ],
  });
}

/** Text between pairs of asterisks is bold; a pair that opens no complete span is text. */
function linesOf(text: string): TextRun[][] {
  // Starts with one empty line, so an empty cell still gets the paragraph Word requires.
  const lines: TextRun[][] = [[]];
  // The capturing group keeps the bold spans among the parts: "A **b**\nC" gives "A ", "**b**" and
  // "\nC", hence two lines, the first with two runs.
  for (const part of text.split(/(\*\*[^*]+\*\*)/)) {
    const [, bold] = /^\*\*([^*]+)\*\*$/.exec(part) ?? [];
    for (const [index, line] of (bold ?? part).split(/ *\n/).entries()) {
      // A part's first piece continues the current line; each later one follows a break.
      if (index > 0) lines.push([]);
      if (line !== '') lines.at(-1)!.push(new TextRun({ text: line, bold: bold !== undefined }));
    }
  }
  return lines;
}
