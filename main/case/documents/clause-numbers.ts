/*
 * Turns Word's numbering definitions into lists for a `ClauseCounter`, and asks it for the number
 * before each paragraph. The constructor fills the counter; `next` then works out the list and
 * level from the paragraph or its style. The counter is shared by all calls, so paragraphs have to
 * come in document order, each once.
 */
import { ClauseCounter, type ClauseLevel } from '../../../common/clause-counter.ts';
import type { DocxStyles } from './docx-styles.ts';
import { child, isOn, parseBody, valueOf } from './docx-text.ts';
import type { XmlElement } from './xml.ts';

/** Which number Word puts before each paragraph of a document. */
export class ClauseNumbers {
  private readonly styles: DocxStyles;
  private readonly counter = new ClauseCounter();

  constructor(xml: string | undefined, styles: DocxStyles) {
    this.styles = styles;
    const { definitions, lists } = this.counter;
    // Without a numbering part there is no root, and the counter stays without lists.
    const [root] = xml === undefined ? [] : parseBody(xml).children;
    for (const element of elementsOf(root)) {
      if (element.name === 'abstractNum') {
        const levels: ClauseLevel[] = [];
        for (const level of elementsOf(element, 'lvl')) {
          // A missing level gives NaN, which fails the comparison below and is skipped too.
          const index = Number(level.attributes['w:ilvl']);
          // Word has nine, and a list of millions would hold up the reader.
          if (index < 9) levels[index] = levelOf(level);
        }
        const [style, linkedStyle] = ['styleLink', 'numStyleLink'].map((name) => valueOf(child(element, name)));
        definitions.set(element.attributes['w:abstractNumId']!, { levels, style, linkedStyle });
      } else if (element.name === 'num') {
        // An override may change only the start of a level or replace the level as a whole, so the
        // two are collected apart.
        const starts = elementsOf(element, 'lvlOverride').flatMap((override) => {
          const start = valueOf(child(override, 'startOverride'));
          return start === undefined ? [] : [[Number(override.attributes['w:ilvl']), Number(start)] as const];
        });
        const levels = elementsOf(element, 'lvlOverride').flatMap((override) =>
          elementsOf(override, 'lvl').map((level) => [Number(override.attributes['w:ilvl']), levelOf(level)] as const),
        );
        const definition = valueOf(child(element, 'abstractNumId')) ?? '';
        const own = { starts: new Map(starts), levels: new Map(levels) };
        lists.set(element.attributes['w:numId']!, { definition, ...own });
      }
    }
  }

  /** To be asked for each paragraph in turn. */
  next(paragraph: XmlElement): string | undefined {
    const properties = child(paragraph, 'pPr');
    const numbering = child(properties, 'numPr');
    const style = valueOf(child(properties, 'pStyle'));
    // A list named by the paragraph itself goes before that of its style.
    const id = valueOf(child(numbering, 'numId')) ?? this.styles.find(style, 'list');
    const levels = this.counter.levelsOf(id);
    if (id === undefined || !levels) return undefined;
    // Levels are stored by their index and may have gaps, hence the `?.`.
    const ofStyle = levels.findIndex((level) => level?.style !== undefined && level.style === style);
    // The paragraph's own level comes first, then the one tied to its style, then the style's,
    // then 0.
    const own = valueOf(child(numbering, 'ilvl')) ?? (ofStyle < 0 ? this.styles.find(style, 'level') : ofStyle) ?? 0;
    // Takes off one closing mark, so "1." becomes "1", while "(1)" stays. If nothing is left,
    // there is no number.
    return this.counter.next(id, Number(own))?.replace(/[.、．:：]$/, '') || undefined;
  }
}

function levelOf(element: XmlElement): ClauseLevel {
  // Left out when absent, so that a restart of 0 remains distinct from none.
  const restart = valueOf(child(element, 'lvlRestart'));
  return {
    start: Number(valueOf(child(element, 'start')) ?? 1),
    format: valueOf(child(element, 'numFmt')) ?? 'decimal',
    text: valueOf(child(element, 'lvlText')) ?? '',
    isPlain: isOn(child(element, 'isLgl')) ?? false,
    ...(restart !== undefined && { restart: Number(restart) }),
    style: valueOf(child(element, 'pStyle')),
  };
}

/**
 * Drops text between the elements; a missing parent gives an empty list.
 */
function elementsOf(parent: XmlElement | string | undefined, name?: string): XmlElement[] {
  const children = typeof parent === 'object' ? parent.children : [];
  return children
    .filter((element) => typeof element === 'object')
    .filter((element) => name === undefined || element.name === name);
}
