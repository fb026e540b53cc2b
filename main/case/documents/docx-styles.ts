import { child, isOn, parseBody, valueOf } from './docx-text.ts';
import type { XmlElement } from './xml.ts';

/** What the styles of a Word document say of its paragraphs and runs, as far as the text depends on it. */

interface Style {
  basedOn?: string | undefined;
  isHidden?: boolean | undefined;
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
        isHidden: isOn(child(child(element, 'rPr'), 'vanish')),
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

  /** Text that no reader sees, so that nobody must be told what it says. */
  isHidden(run: XmlElement, paragraph: XmlElement): boolean {
    const looks = child(run, 'rPr');
    return (
      isOn(child(looks, 'vanish')) ??
      this.find(valueOf(child(looks, 'rStyle')), 'isHidden') ??
      this.find(valueOf(child(child(paragraph, 'pPr'), 'pStyle')), 'isHidden') ??
      false
    );
  }
}
