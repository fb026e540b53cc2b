/**
 * Word writes ticks, boxes and signs of reckoning with letters of a symbol font, which mean nothing elsewhere. By font and
 * code, they are said here as characters that every program knows.
 */
const signs: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  Wingdings: {
    ...{ 0x6f: '☐', 0xa8: '☐', 0xfd: '☒', 0xfe: '☑', 0xfb: '✗', 0xfc: '✓' },
    ...{ 0x6c: '●', 0x6e: '■', 0xa7: '▪', 0xe0: '→' },
  },
  'Wingdings 2': { 0xa3: '☐', 0x52: '☑', 0x53: '☒', 0x54: '☒', 0x4f: '✗', 0x50: '✓' },
  Symbol: {
    ...{ 0xa3: '≤', 0xb3: '≥', 0xb1: '±', 0xb4: '×', 0xb8: '÷', 0xb9: '≠', 0xbb: '≈', 0x2d: '−', 0xb0: '°' },
    ...{ 0xa0: '€', 0xb7: '•', 0xae: '→', 0xd2: '®', 0xd3: '©', 0xd4: '™', 0xe2: '®', 0xe3: '©', 0xe4: '™' },
    ...{ 0x61: 'α', 0x62: 'β', 0x6d: 'μ', 0x70: 'π', 0x44: 'Δ', 0x53: 'Σ', 0x57: 'Ω', 0xa5: '∞', 0xd6: '√' },
  },
};

/** What a letter of such a font shows, if it is known. Its code may lie among the private ones, where these fonts begin. */
export function signOfSymbol(font: string, code: number): string | undefined {
  return signs[font]?.[code & 0xff];
}

/** A text that is set in such a font: some programs write its signs as private characters. */
export function readableSigns(text: string, font: string | undefined): string {
  if (font === undefined) return text;
  return text.replace(/[\uf020-\uf0ff]/g, (sign) => signOfSymbol(font, sign.charCodeAt(0)) ?? sign);
}
