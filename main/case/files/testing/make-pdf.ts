/** A page of lines of text, or of one JPEG picture as scanners make them. */
export type PdfPage = readonly string[] | { jpeg: Uint8Array; width: number; height: number };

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
  add('<< /Type /Catalog /Pages 2 0 R >>');
  add(`<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, index) => `${5 + index * 3} 0 R`).join(' ')}] >>`);
  add('<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>');
  const system = '<< /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>';
  add(`<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo ${system} /DW 1000 >>`);
  for (const [index, page] of pages.entries()) {
    const own = 5 + index * 3;
    const resources = `<< /Font << /F 3 0 R >>${isPicture(page) ? ` /XObject << /P ${own + 2} 0 R >>` : ''} >>`;
    const box = `/MediaBox [0 0 ${size.join(' ')}]`;
    add(`<< /Type /Page /Parent 2 0 R ${box} /Contents ${own + 1} 0 R /Resources ${resources} >>`);
    if (isPicture(page)) {
      const look = `/Width ${page.width} /Height ${page.height} /ColorSpace /DeviceRGB /BitsPerComponent 8`;
      add(...stream('', `q ${size[0]} 0 0 ${size[1]} 0 0 cm /P Do Q`));
      add(...stream(`/Type /XObject /Subtype /Image ${look} /Filter /DCTDecode`, page.jpeg));
    } else {
      const lines = page.map((line) => `<${Buffer.from(line, 'utf16le').swap16().toString('hex')}> Tj T*`);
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
