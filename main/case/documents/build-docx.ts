import { AlignmentType, Document, Footer, type IRunOptions, Packer, PageNumber, Paragraph, TextRun } from 'docx';
import { docxBlocks, titleOf } from './docx-blocks.ts';
import { writtenBy } from './docx-package.ts';
import { readPaper } from './read-paper.ts';

export interface DocxContent {
  title: string;
  /** The line below the title, if there is one. */
  subtitle: string;
  /** Markdown. */
  body: string;
  platform: NodeJS.Platform;
}

const centred = { alignment: AlignmentType.CENTER };

/** A Word document in the form of Chinese legal papers. Takes long for long texts, so it happens in a thread of its own. */
export async function buildDocx({ title, subtitle, body, platform }: DocxContent): Promise<Uint8Array> {
  const isMac = platform === 'darwin';
  const textFont = fontOf('Times New Roman', isMac ? 'Songti SC' : 'SimSun');
  const titleFont = fontOf('Arial', isMac ? 'STHeiti' : 'SimHei');
  // Without the language some programs draw Chinese characters in their Japanese form.
  const language = { eastAsia: 'zh-CN' };
  const run = (font: IRunOptions['font'], size: number) => ({
    run: { font, size, color: '000000', language } as IRunOptions,
  });
  const margin = { top: 1440, right: 1440, bottom: 1440, left: 1440 };
  const pageNumber = new Paragraph({
    ...centred,
    children: [new TextRun({ children: [PageNumber.CURRENT], size: 20 })],
  });
  const paper = readPaper(body, title);
  const document = new Document({
    creator: writtenBy,
    lastModifiedBy: writtenBy,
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
        footers: { default: new Footer({ children: [pageNumber] }) },
        children: [
          ...(paper.headline === undefined ? [] : [titleOf(paper.headline)]),
          ...(subtitle === '' ? [] : [subtitleOf(subtitle)]),
          ...docxBlocks(paper),
        ],
      },
    ],
  });
  return Packer.toBuffer(document);
}

function subtitleOf(text: string): Paragraph {
  const run = new TextRun({ text, color: '444444', size: 20 });
  return new Paragraph({ ...centred, spacing: { after: 240 }, children: [run] });
}

function fontOf(latin: string, eastAsia: string): IRunOptions['font'] {
  return { ascii: latin, hAnsi: latin, cs: latin, eastAsia };
}
