import type { ClauseNumbers } from '../../../../common/clause-numbers.ts';
import type { TabStop } from './word-tabs.ts';
import { valueOf } from './word-xml.ts';

/**
 * What a Word document tells about its parts beside their looks: which paragraphs are headings, which cells name their
 * column, what a picture shows, and the number before a clause, which the renderer counts otherwise than Word. The
 * renderer drops all of that, so it travels in the names of the looks.
 */

interface WordElement {
  type?: string;
  className?: string;
  styleName?: string;
  outlineLevel?: number;
  numbering?: Numbering;
  isHeader?: boolean | null;
  src?: string;
  children?: WordElement[];
}

interface Numbering {
  id?: string;
  level?: number | null;
}

/** As much of a style as is looked at here. */
export interface WordStyle {
  id: string;
  basedOn?: string | null;
  paragraphProps?: { outlineLevel?: number; tabs?: TabStop[] };
}

/** What each picture shows, by the id under which the document links it. */
export type PictureTexts = Map<string, string>;

export function readPictureTexts(root: Element, texts: PictureTexts): void {
  for (const properties of root.getElementsByTagNameNS('*', 'docPr')) {
    const text = properties.getAttribute('descr');
    const picture = text ? properties.parentElement?.getElementsByTagNameNS('*', 'blip')[0] : undefined;
    const id = valueOf(picture, 'embed');
    if (text && id) texts.set(id, text);
  }
}

export function nameRoles(
  body: WordElement,
  styles: readonly WordStyle[],
  numbers: ClauseNumbers,
  pictures: PictureTexts,
): void {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const levels = new Map<string, number | undefined>();
  /** A style has what it doesn't say itself from the one that it is based on. */
  const levelOf = (name: string | null | undefined, depth = 0): number | undefined => {
    if (!name || depth > 20) return undefined;
    if (!levels.has(name)) {
      const { basedOn, paragraphProps } = byId.get(name) ?? {};
      levels.set(name, paragraphProps?.outlineLevel ?? levelOf(basedOn, depth + 1));
    }
    return levels.get(name);
  };
  const name = (element: WordElement, role: string) => {
    element.className = `${element.className ?? ''} ${role}`.trim();
  };
  const visit = (element: WordElement) => {
    const { type, children = [] } = element;
    if (type === 'paragraph') {
      const { styleName: style, numbering } = element;
      const number = numbers.next({ style, list: numbering?.id, level: numbering?.level ?? undefined });
      if (number !== undefined) name(element, `role:number:${encodeURIComponent(number)}`);
      const level = element.outlineLevel ?? levelOf(style);
      // The tenth level is that of plain text.
      if (level !== undefined && level < 9) name(element, `role:heading:${level + 1}`);
    } else if (type === 'row' && element.isHeader !== undefined && element.isHeader !== false) {
      for (const cell of children) name(cell, 'role:columnheader:');
    } else if (type === 'image' && pictures.has(element.src ?? '')) {
      name(element, `role:img:${encodeURIComponent(pictures.get(element.src!)!)}`);
    }
    for (const child of children) visit(child);
  };
  visit(body);
}

/** Gives an element what its names say of it, and answers the names of its looks. */
export function takeRole(element: Element, names: string): string {
  const looks = names.replace(/role:(\w+):(\S*)/g, (_, role: string, detail: string) => {
    if (role === 'img') element.setAttribute('alt', decodeURIComponent(detail));
    else if (role === 'number') element.setAttribute('data-number', decodeURIComponent(detail));
    else if (role === 'half') element.setAttribute('data-half', detail);
    else element.setAttribute('role', role);
    if (role === 'heading') element.setAttribute('aria-level', detail);
    return '';
  });
  return looks.trim();
}
