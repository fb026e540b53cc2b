/*
 * Prints a document of 1200 paragraphs and checks that none is lost or left hidden, and that paper
 * and footer arrive as print rules.
 */
import { expect, test } from 'vitest';
import { paragraph, wordFile } from './testing.ts';
import { printableWord } from './word-print.ts';

test('A long document is printed to its end on sheets of its own size, each with its number', async () => {
  const field =
    '<w:r><w:fldChar w:fldCharType="begin"/><w:instrText>PAGE</w:instrText><w:fldChar w:fldCharType="end"/></w:r>';
  const lines = Array.from({ length: 1200 }, (_, number) => paragraph(`Line ${number}`));
  const section =
    '<w:sectPr><w:footerReference w:type="default" r:id="footer"/><w:pgSz w:w="11906" w:h="16838"/>' +
    '<w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr>';
  const footer = `<w:ftr>${paragraph('Page "', field, '"')}</w:ftr>`;
  const html = await printableWord(
    Uint8Array.fromBase64(await wordFile(lines.join('') + section, { 'footer.xml': footer })),
    '',
  );
  const page = new DOMParser().parseFromString(html, 'text/html');
  // The footer's own paragraph isn't counted, since it leaves the body for the page rule.
  expect(page.querySelectorAll('p:not([hidden] *, [hidden])')).toHaveLength(1200);
  // Twentieths of a point become points: 11906 / 20 = 595.3, 16838 / 20 = 841.9 and 1440 / 20 =
  // 72.
  expect(html).toContain('@page sheet0 { size: 595.3pt 841.9pt; margin: 72pt;');
  expect(html).toContain(String.raw`content: "Page \"" counter(page) "\""`);
});
