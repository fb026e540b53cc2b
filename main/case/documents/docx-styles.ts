import { child, isOn, type Look, parseBody, valueOf } from './docx-text.ts';
import type { XmlElement } from './xml.ts';

/** What the styles of a Word document say of its paragraphs and runs, as far as the text depends on it. */

interface Style extends Partial<Record<Look, boolean | undefined>> {
  basedOn?: string | undefined;
  isHeading?: boolean | undefined;
  list?: string | undefined;
  level?: string | undefined;
}

export class DocxStyles {
  private readonly styles = new Map<string, Style>();

  constructor(xml: string | undefined) {
    const [root] = xml === undefined ? [] : parseBody(xml).children;
    for (const element of typeof root === 'object' ? root.children : []) {
      const id = typeof element === 'object' ? element.attributes['w:styleId'] : undefined;
      if (typeof element !== 'object' || id === undefined) continue;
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
  has(run: XmlElement, paragraph: XmlElement, look: Look): boolean {
    const own = child(run, 'rPr');
    return (
      looksOf(own)[look] ??
      this.find(valueOf(child(own, 'rStyle')), look) ??
      this.find(valueOf(child(child(paragraph, 'pPr'), 'pStyle')), look) ??
      false
    );
  }
}

function looksOf(properties: XmlElement | undefined): Pick<Style, Look> {
  const place = valueOf(child(properties, 'vertAlign'));
  const height = valueOf(child(properties, 'position'));
  return {
    isHidden: isOn(child(properties, 'vanish')),
    isStruck: isOn(child(properties, 'dstrike')) || isOn(child(properties, 'strike')),
    isRaised: place ? place === 'superscript' : height ? Number(height) > 2 : undefined,
  };
}
