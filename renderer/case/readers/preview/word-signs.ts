import { signOfSymbol } from '../../../../common/symbol-fonts.ts';
import { valueOf } from './word-xml.ts';

/** Signs that the renderer of Word documents draws wrongly: numbers of notes, and letters of fonts that many machines lack. */

/** The part of the renderer's model that is looked at here. */
interface WordElement {
  type?: string;
  font?: string;
  char?: number;
  text?: string;
  /** Null where a run stands in the line whatever its style says. */
  verticalAlign?: string | null | undefined;
  styleName?: string;
  children?: WordElement[];
}

type Note = 'footnoteReference' | 'endnoteReference';

/** By the style for words that says so. */
type Heights = ReadonlyMap<string, 'sup' | 'sub'>;

/** The renderer drops it from styles, and the sign of a note would be one more digit of the sum before it. */
export function heightsOfStyles(styles: Document | undefined): Heights {
  const heights = new Map<string, 'sup' | 'sub'>();
  for (const style of styles?.getElementsByTagNameNS('*', 'style') ?? []) {
    const height = valueOf(style.getElementsByTagNameNS('*', 'vertAlign')[0]);
    if (height === 'superscript') heights.set(valueOf(style, 'styleId') ?? '', 'sup');
    if (height === 'subscript') heights.set(valueOf(style, 'styleId') ?? '', 'sub');
  }
  return heights;
}

/** Makes the signs of symbol fonts plain characters, and answers which signs lead to notes, in their order. */
export function readableModel(element: WordElement, heights: Heights): Note[] {
  if (element.type === 'run' && element.verticalAlign === undefined) {
    element.verticalAlign = heights.get(element.styleName ?? '');
  }
  return (element.children ?? []).flatMap((child): Note[] => {
    const { type, font = '', char = 0 } = child;
    if (type === 'footnoteReference' || type === 'endnoteReference') {
      // A raised run is drawn twice, and each of its notes would be listed twice. The sign is raised anyway.
      element.verticalAlign = undefined;
      return [type];
    }
    const symbol = type === 'symbol' ? signOfSymbol(font.replace(/^'(.*)'$/, '$1'), char) : undefined;
    // The renderer only marks where the line may end, and 12-3 would be read as 123.
    const sign = type === 'noBreakHyphen' ? '-' : symbol;
    if (sign !== undefined) Object.assign(child, { type: 'text', text: sign });
    return readableModel(child, heights);
  });
}

/** Notes are counted through the whole document, as on paper; the renderer begins anew on each page. */
export function numberNotes(body: Element, notes: readonly Note[]): void {
  const signs = [...body.querySelectorAll('sup.drawn-sign')];
  if (signs.length !== notes.length) return;
  const counts = { footnoteReference: 0, endnoteReference: 0 };
  for (const [index, sign] of signs.entries()) {
    const kind = notes[index]!;
    const number = ++counts[kind];
    const isFirstOfPage = sign.textContent === '1';
    const list = sign.closest('section')?.querySelector(':scope > ol');
    if (kind === 'footnoteReference' && isFirstOfPage) list?.setAttribute('start', String(number));
    sign.textContent = String(number);
  }
}

/** The signs before the entries of a list. */
const bullets: Readonly<Record<string, string>> = {
  '\uf06c': '●',
  '\uf06e': '■',
  '\uf075': '◆',
  '\uf076': '❖',
  '\uf0a7': '▪',
  '\uf0d8': '➢',
  '\uf0e0': '→',
  '\uf0fc': '✓',
};

export function readableBullets(css: string): string {
  return css.replace(/[\uf020-\uf0ff]/g, (sign) => bullets[sign] ?? '•');
}
