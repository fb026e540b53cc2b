import { child, childrenOf, isOn, valueOf, type WordElement } from './word-elements.ts';

/** What the styles of a Word document say of its paragraphs and runs, as far as the text depends on it. */

/** Hidden text is seen by no reader, so that nobody must be told what it says. */
export type Look = 'isHidden' | 'isStruck' | 'isRaised';

interface Style extends Partial<Record<Look, boolean | undefined>> {
  basedOn?: string | undefined;
  isHeading?: boolean | undefined;
  list?: string | undefined;
  level?: string | undefined;
}

export class WordStyles {
  /** The style of the paragraphs that name none. */
  readonly usual: string | undefined;
  private readonly styles = new Map<string, Style>();

  constructor(root: WordElement | undefined) {
    for (const element of childrenOf(root, 'style')) {
      const id = element.attributes['w:styleId'];
      if (id === undefined) continue;
      const isUsual = /^(1|true|on)$/.test(element.attributes['w:default'] ?? '');
      if (isUsual && element.attributes['w:type'] === 'paragraph') this.usual = id;
      const numbering = child(child(element, 'pPr'), 'numPr');
      this.styles.set(id, {
        basedOn: valueOf(child(element, 'basedOn')),
        // In whatever language an office program shows it, the name is stored in English.
        isHeading: /^(?:heading \d|title|subtitle)$/i.test(valueOf(child(element, 'name')) ?? '') || undefined,
        ...looksOf(child(element, 'rPr')),
        list: valueOf(child(numbering, 'numId')),
        level: valueOf(child(numbering, 'ilvl')),
      });
    }
  }

  /** Whether any style looks so: most documents hide and strike nothing by one. */
  know(look: Look): boolean {
    return [...this.styles.values()].some((style) => style[look]);
  }

  /** What the style itself says, or the nearest one that it is based on. */
  find<Field extends keyof Style>(id: string | undefined, field: Field): Style[Field] {
    const visited = new Set<string>();
    for (let name = id; name !== undefined && !visited.has(name); name = this.styles.get(name)?.basedOn) {
      visited.add(name);
      const value = this.styles.get(name)?.[field];
      if (value !== undefined) return value;
    }
    return undefined;
  }

  /** What a run's own looks say, or its style, or that of its paragraph. */
  has(run: WordElement, paragraph: WordElement | undefined, look: Look): boolean {
    const own = child(run, 'rPr');
    return (
      looksOf(own)[look] ??
      this.find(valueOf(child(own, 'rStyle')), look) ??
      this.find(valueOf(child(child(paragraph, 'pPr'), 'pStyle')) ?? this.usual, look) ??
      false
    );
  }
}

function looksOf(properties: WordElement | undefined): Pick<Style, Look> {
  const place = valueOf(child(properties, 'vertAlign'));
  const height = valueOf(child(properties, 'position'));
  return {
    isHidden: isOn(child(properties, 'vanish')),
    isStruck: isOn(child(properties, 'dstrike')) || isOn(child(properties, 'strike')),
    isRaised: place ? place === 'superscript' : height ? Number(height) > 2 : undefined,
  };
}
