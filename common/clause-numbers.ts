/*
 * Reads the list definitions of a Word document into a `ClauseCounter` and asks it for the number
 * of each paragraph. The constructor fills the counter once; `next` then settles list and level,
 * from the paragraph or else its style. The counter keeps running counts, so paragraphs must come
 * in document order, each once.
 */
import { ClauseCounter, type ClauseLevel } from './clause-counter.ts';
import { child, childrenOf, isOn, valueOf, type WordElement } from './word-elements.ts';
import type { WordStyles } from './word-styles.ts';

/** What a paragraph says of its number. */
interface Numbered {
  style: string | undefined;
  list: string | undefined;
  level: number | undefined;
}

/** Which number Word puts before each paragraph of a document, from the part that defines its lists. */
export class ClauseNumbers {
  private readonly styles: WordStyles;
  private readonly counter = new ClauseCounter();

  constructor(root: WordElement | undefined, styles: WordStyles) {
    this.styles = styles;
    const { definitions, lists } = this.counter;
    for (const element of childrenOf(root, 'abstractNum')) {
      const levels: ClauseLevel[] = [];
      for (const level of childrenOf(element, 'lvl')) {
        // Levels count from 0. A missing attribute gives NaN, which fails the test below, so the
        // level is dropped.
        const index = Number(level.attributes['w:ilvl']);
        // Word has nine, and a list of millions would hold up the reader.
        if (index < 9) levels[index] = levelOf(level);
      }
      const [style, linkedStyle] = ['styleLink', 'numStyleLink'].map((name) => valueOf(child(element, name)));
      definitions.set(element.attributes['w:abstractNumId']!, { levels, style, linkedStyle });
    }
    for (const element of childrenOf(root, 'num')) {
      const starts = new Map<number, number>();
      const levels = new Map<number, ClauseLevel>();
      for (const override of childrenOf(element, 'lvlOverride')) {
        const index = Number(override.attributes['w:ilvl']);
        const [start, level] = [valueOf(child(override, 'startOverride')), child(override, 'lvl')];
        // Kept apart from the level, since it applies only when this list first uses that level;
        // later paragraphs count on.
        if (start !== undefined) starts.set(index, Number(start));
        if (level) levels.set(index, levelOf(level));
      }
      const definition = valueOf(child(element, 'abstractNumId')) ?? '';
      lists.set(element.attributes['w:numId']!, { definition, starts, levels });
    }
  }

  /** To be asked for each paragraph in turn. */
  next({ style: named, list, level }: Numbered): string | undefined {
    const style = named ?? this.styles.usual;
    // The paragraph's own list wins over its style's, even when it has no definition and so yields
    // no number.
    const id = list ?? this.styles.find(style, 'list');
    const levels = this.counter.levelsOf(id);
    if (id === undefined || !levels) return undefined;
    // The array has gaps where a definition skips a level, hence the `?.`.
    const ofStyle = levels.findIndex((one) => one?.style !== undefined && one.style === style);
    // The paragraph's own level comes first, then the level tied to its style, then the one the
    // style names, then 0.
    return this.counter.next(id, level ?? (ofStyle < 0 ? Number(this.styles.find(style, 'level') ?? 0) : ofStyle));
  }
}

function levelOf(element: WordElement): ClauseLevel {
  // Left out when absent, so that the level restarts after any higher one; an explicit 0 means
  // never.
  const restart = valueOf(child(element, 'lvlRestart'));
  return {
    start: Number(valueOf(child(element, 'start')) ?? 0),
    format: valueOf(child(element, 'numFmt')) ?? 'decimal',
    text: valueOf(child(element, 'lvlText')) ?? '',
    isPlain: isOn(child(element, 'isLgl')) ?? false,
    ...(restart !== undefined && { restart: Number(restart) }),
    style: valueOf(child(element, 'pStyle')),
  };
}
