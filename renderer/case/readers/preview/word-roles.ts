import type { ClauseCounter } from '../../../../common/clause-counter.ts';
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
  paragraphProps?: { outlineLevel?: number; numbering?: Numbering; tabs?: TabStop[] };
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
  lists: ClauseCounter,
  pictures: PictureTexts,
): void {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const known = new Map<string, { outlineLevel?: number | undefined; numbering?: Numbering }>();
  /** A style has what it doesn't say itself from the one that it is based on. */
  const propertiesOf = (name: string | null | undefined, depth = 0): WordElement => {
    if (!name || depth > 20) return {};
    let properties = known.get(name);
    if (!properties) {
      const { basedOn, paragraphProps: own = {} } = byId.get(name) ?? {};
      const base = propertiesOf(basedOn, depth + 1);
      const numbering = { ...base.numbering, ...own.numbering };
      known.set(name, (properties = { outlineLevel: own.outlineLevel ?? base.outlineLevel, numbering }));
    }
    return properties as WordElement;
  };
  const numberOf = ({ numbering, styleName }: WordElement, style: WordElement): string | undefined => {
    const id = numbering?.id ?? style.numbering?.id;
    const ofStyle =
      lists.levelsOf(id)?.findIndex((level) => level.style !== undefined && level.style === styleName) ?? -1;
    const level = numbering?.level ?? (ofStyle < 0 ? style.numbering?.level : ofStyle) ?? 0;
    return id === undefined ? undefined : lists.next(id, level);
  };
  const name = (element: WordElement, role: string) => {
    element.className = `${element.className ?? ''} ${role}`.trim();
  };
  const visit = (element: WordElement) => {
    const { type, children = [] } = element;
    if (type === 'paragraph') {
      const style = propertiesOf(element.styleName);
      const number = numberOf(element, style);
      if (number !== undefined) name(element, `role:number:${encodeURIComponent(number)}`);
      const level = element.outlineLevel ?? style.outlineLevel;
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
    else element.setAttribute('role', role);
    if (role === 'heading') element.setAttribute('aria-level', detail);
    return '';
  });
  return looks.trim();
}
