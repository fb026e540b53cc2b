import { bothFonts, styledFonts } from './word-fonts.ts';

/** Where the renderer draws what a document says of its looks otherwise than Word does. */

/** A style sheet that it made of the document's styles. */
export function styledLooks(css: string): string {
  return styledFonts(styledParagraphs(css))
    .replace(/line-height: ([^;]+);/g, (_, height: string) => {
      const lines = linesOf(height);
      return `line-height: ${lines.height}; --least: ${lines.least};`;
    })
    .replace(/text-indent: ([^;]+);/g, (rule, indent: string) => `${rule} --hanging: ${hangingOf(indent)};`)
    .replace(/(border[\w-]*: )([^;]+);/g, (_, name: string, border: string) => `${name}${wholeBorder(border)};`);
}

/** What one part of the text says of itself. */
export function takeLooks({ style }: HTMLElement, looks: Readonly<Record<string, string>>): void {
  Object.assign(style, looks);
  const { 'font-family': fonts, 'line-height': height, 'text-indent': indent } = looks;
  if (fonts) style.fontFamily = bothFonts(fonts);
  if (height) {
    const lines = linesOf(height);
    style.lineHeight = lines.height;
    style.setProperty('--least', lines.least);
  }
  if (indent) style.setProperty('--hanging', hangingOf(indent));
  for (const [name, look] of Object.entries(looks)) {
    if (name.startsWith('border')) style.setProperty(name, wholeBorder(look));
  }
}

/** Many programs name neither the width nor the colour of a table's lines, and the renderer writes "null" for them. */
const wholeBorder = (border: string) => border.replace(/^null /, '0.5pt ').replace(/ null$/, '');

/** How far the first line of a paragraph stands out, which is the room for its number. */
const hangingOf = (indent: string) => (indent.startsWith('-') ? indent.slice(1) : 'initial');

/**
 * How the words of a paragraph look holds for its number, too. The renderer tells only the words, also what holds for the
 * whole document, and nothing at all to the paragraphs that name no style, which look as the usual one.
 */
function styledParagraphs(css: string): string {
  const whole = css.replace(/^\.docx span \{$/gm, '.docx :where(p), .docx span {');
  return whole.replace(/^(\.docx p, )?(p\.\S+) span \{/gm, (_, usual: string | undefined, name: string) => {
    const every = usual ? '.docx :where(p), .docx :where(p) span, ' : '';
    return `${every}${name}, ${name} span {`;
  });
}

/** Word counts its lines in those of the font, which are higher than its letters: by 3 tenths where they are Chinese. */
function linesOf(height: string): { height: string; least: string } {
  if (/^[\d.]+$/.test(height)) return { height: `calc(${height} * var(--single))`, least: 'initial' };
  // "At least" means no less, whatever letters stand in the line.
  const [, least] = /^calc\(100% \+ (.+)\)$/.exec(height) ?? [];
  return least ? { height: leastHeight, least } : { height, least: 'initial' };
}

/** For a paragraph and, as letters of another size need other lines, for its words. Without `--least` it says nothing. */
export const leastHeight = 'max(var(--least), 1em * var(--single))';
