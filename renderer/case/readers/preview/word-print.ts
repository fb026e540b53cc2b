import { drawApart } from './word-frame.ts';
import { pageSigns } from './word-pages.ts';

const styles = `
.docx-wrapper { position: static !important; display: block !important; padding: 0 !important; }
.docx-wrapper > section.docx { display: block !important; margin: 0 !important; overflow: visible !important; }
p { orphans: 2; widows: 2; }
tr { break-inside: avoid; }
.docx-comment-ref, .docx-comment-popover { display: none !important; }
`;

/** A Word document as a page for the printer, whose sheets break where the text needs it. */
export async function printableWord(bytes: Uint8Array, undrawn: string): Promise<string> {
  const drawn = await drawApart({ bytes, undrawn, isPrinted: true }, new AbortController().signal);
  const page = new DOMParser().parseFromString(drawn, 'text/html');
  const sheets = [...page.querySelectorAll<HTMLElement>('section.docx')].map(takeSheet);
  // A frame shows it only then.
  page.body.dataset['fitted'] = '';
  const style = page.createElement('style');
  style.textContent = `${styles}${sheets.join('')}`;
  page.head.append(style);
  return `<!doctype html>${page.documentElement.outerHTML}`;
}

/** The size and the edges of a section's paper, with what stands on each of its sheets. */
function takeSheet(section: HTMLElement, index: number): string {
  const { width, minHeight, padding } = section.style;
  const edges = ['header', 'footer'].flatMap((kind) => {
    const part = section.querySelector<HTMLElement>(`:scope > ${kind}`);
    if (!part) return [];
    part.removeAttribute('style');
    // A letterhead with a picture stands on the first sheet.
    if (part.querySelector('img, svg, table')) return [];
    part.remove();
    return [edgeOf(part, kind === 'header' ? 'top' : 'bottom')];
  });
  section.removeAttribute('style');
  section.style.setProperty('page', `sheet${index}`);
  return `@page sheet${index} { size: ${width} ${minHeight}; margin: ${padding}; ${edges.join(' ')} }\n`;
}

function edgeOf(part: HTMLElement, edge: 'top' | 'bottom'): string {
  const lines = [...part.querySelectorAll('p')];
  const text = lines.map((line) => line.textContent).join('\n');
  const content = text.split(/([\ue0f0\ue0f1])/).map((words) => {
    if (words === pageSigns.PAGE) return 'counter(page)';
    if (words === pageSigns.NUMPAGES) return 'counter(pages)';
    return `"${words.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\a ')}"`;
  });
  const side = { left: 'left', start: 'left', right: 'right', end: 'right' }[lines[0]?.style.textAlign || 'left'];
  const size = part.querySelector<HTMLElement>('[style*=font-size]')?.style.fontSize || '10pt';
  return `@${edge}-${side ?? 'center'} { content: ${content.join(' ')}; font-size: ${size}; white-space: pre-line; }`;
}
