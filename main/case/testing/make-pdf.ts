/** A page of lines of text, of one JPEG picture as scanners make them, or of what is drawn there step by step. */
export type PdfPage =
  | readonly string[]
  | { jpeg: Uint8Array; width: number; height: number }
  | { drawing: string; annotations?: readonly string[] };

/**
 * A text as a drawing shows it: `BT /F 12 Tf 50 780 Td ${pdfText('甲方')} Tj ET`. The font /V is a vertical one, /L has
 * Latin letters, `(Rent) Tj`, and /D draws "a", "b" and "c", each 5 wide at the size 0.1. The layer /Off is switched off,
 * and after `/Pen gs` what is painted mixes with what lies below.
 */
export const pdfText = (text: string) => `<${Buffer.from(text, 'utf16le').swap16().toString('hex')}>`;

/** A PDF file as simple as it can be. Its font is one that the reader must bring along. */
export function makePdf(pages: readonly PdfPage[], size = [595, 842]): Buffer {
  const objects: (string | Uint8Array)[][] = [];
  const add = (...parts: (string | Uint8Array)[]) => objects.push(parts);
  const stream = (dictionary: string, data: string | Uint8Array) => [
    `<< ${dictionary} /Length ${data.length} >>\nstream\n`,
    data,
    '\nendstream',
  ];
  const isPicture = (page: PdfPage) => 'jpeg' in page;
  const first = 10;
  add('<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [9 0 R] /D << /OFF [9 0 R] >> >> >>');
  add(
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, index) => `${first + index * 3} 0 R`).join(' ')}] >>`,
  );
  const font = (encoding: string) =>
    `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /${encoding} /DescendantFonts [5 0 R] >>`;
  add(font('UniGB-UCS2-H'));
  add(font('UniGB-UCS2-V'));
  const system = '<< /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>';
  add(`<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo ${system} /DW 1000 >>`);
  add('<< /Type /Font /Subtype /Type1 /BaseFont /Times-Roman /Encoding /WinAnsiEncoding >>');
  const box3 = '/FontBBox [0 0 50 100] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 99 /Widths [50 50 50]';
  const signs = '/Encoding << /Differences [97 /a /b /c] >> /CharProcs << /a 8 0 R /b 8 0 R /c 8 0 R >>';
  add(`<< /Type /Font /Subtype /Type3 ${box3} ${signs} >>`);
  add(...stream('', '50 0 d0 5 0 40 70 re f'));
  add('<< /Type /OCG /Name (Off) >>');
  const others = '/Properties << /Off 9 0 R >> /ExtGState << /Pen << /BM /Multiply >> >>';
  for (const [index, page] of pages.entries()) {
    const own = first + index * 3;
    const resources = `<< /Font << /F 3 0 R /V 4 0 R /L 6 0 R /D 7 0 R >> ${others}${isPicture(page) ? ` /XObject << /P ${own + 2} 0 R >>` : ''} >>`;
    const box = `/MediaBox [0 0 ${size.join(' ')}]`;
    const annotations = 'drawing' in page ? `/Annots [${(page.annotations ?? []).join(' ')}]` : '';
    add(`<< /Type /Page /Parent 2 0 R ${box} /Contents ${own + 1} 0 R /Resources ${resources} ${annotations} >>`);
    if (isPicture(page)) {
      const look = `/Width ${page.width} /Height ${page.height} /ColorSpace /DeviceRGB /BitsPerComponent 8`;
      add(...stream('', `q ${size[0]} 0 0 ${size[1]} 0 0 cm /P Do Q`));
      add(...stream(`/Type /XObject /Subtype /Image ${look} /Filter /DCTDecode`, page.jpeg));
    } else if ('drawing' in page) {
      add(...stream('', page.drawing));
      add('null');
    } else {
      const lines = page.map((line) => `${pdfText(line)} Tj T*`);
      add(...stream('', `BT /F 12 Tf 16 TL 50 780 Td ${lines.join(' ')} ET`));
      add('null');
    }
  }

  const parts: Buffer[] = [Buffer.from('%PDF-1.4\n')];
  const places: number[] = [];
  let length = parts[0]!.length;
  for (const [index, object] of objects.entries()) {
    places.push(length);
    const whole = Buffer.concat([`${index + 1} 0 obj\n`, ...object, '\nendobj\n'].map((part) => Buffer.from(part)));
    parts.push(whole);
    length += whole.length;
  }
  const rows = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('');
  const count = objects.length + 1;
  const trailer = `trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${length}\n%%EOF\n`;
  return Buffer.concat([...parts, Buffer.from(`xref\n0 ${count}\n0000000000 65535 f \n${rows}${trailer}`)]);
}
