/*
 * Goes once through the children of the root and fills two maps of one counter: definitions by
 * `abstractNumId`, lists by `numId`. A list keeps only the id of its definition beside its own
 * starts and levels, so the two may come in either order. Without a root the counter stays empty.
 */
import { ClauseCounter, type ClauseLevel } from '../../../../common/clause-counter.ts';
import { partOf, valueOf } from './word-xml.ts';

/** The lists of a document, from the part that defines them. */
export function readLists(root: Element | undefined): ClauseCounter {
  const counter = new ClauseCounter();
  for (const element of root?.children ?? []) {
    if (element.localName === 'abstractNum') {
      const levels = partsOf(element, 'lvl').map(levelOf);
      const [style, linkedStyle] = ['styleLink', 'numStyleLink'].map((name) => valueOf(partOf(element, name)));
      counter.definitions.set(valueOf(element, 'abstractNumId') ?? '', { levels, style, linkedStyle });
    } else if (element.localName === 'num') {
      // `ilvl` 1 with a `startOverride` of 5 gives [1, 5]. An override without a start is dropped,
      // or its start would be NaN.
      const starts = partsOf(element, 'lvlOverride').flatMap((level) => {
        const start = valueOf(partOf(level, 'startOverride'));
        return start === undefined ? [] : [[Number(valueOf(level, 'ilvl')), Number(start)] as const];
      });
      const levels = partsOf(element, 'lvlOverride').flatMap((override) =>
        partsOf(override, 'lvl').map((level) => [Number(valueOf(override, 'ilvl')), levelOf(level)] as const),
      );
      const definition = valueOf(partOf(element, 'abstractNumId')) ?? '';
      const own = { starts: new Map(starts), levels: new Map(levels) };
      counter.lists.set(valueOf(element, 'numId') ?? '', { definition, ...own });
    }
  }
  return counter;
}

function levelOf(level: Element): ClauseLevel {
  const value = (name: string) => valueOf(partOf(level, name));
  const restart = value('lvlRestart');
  // An `isLgl` without a value counts as on. `restart` stays undefined where none is written,
  // which keeps it apart from a written 0.
  return {
    start: Number(value('start') ?? 1),
    format: value('numFmt') ?? 'decimal',
    text: value('lvlText') ?? '',
    isPlain: partOf(level, 'isLgl') !== undefined && !/^(0|false|off)$/.test(value('isLgl') ?? ''),
    restart: restart === undefined ? undefined : Number(restart),
    style: value('pStyle'),
  };
}

const partsOf = (element: Element, name: string) => [...element.children].filter(({ localName }) => localName === name);
