import { shortenLine } from '../../../base/shorten-line.ts';
import type { XmlElement } from './xml.ts';

const added = '加入';
const removed = '删去';
const verbs = new Map([
  ['ins', added],
  ['moveTo', added],
  ['del', removed],
  ['moveFrom', removed],
]);

/** What was added stands in the text, too. */
const longest = { [added]: 60, [removed]: 2000 };

/** Their marks change no words, or belong to a paragraph of its own. */
const passedOver = new Set(['pPr', 'rPr', 'trPr', 'tblPr', 'sectPr', 'txbxContent', 'Fallback']);

interface Change {
  verb: typeof added | typeof removed;
  by: string;
  /** Who had offered the words that are taken out again: they were never agreed. */
  offeredBy: string | undefined;
  words: string;
}

/**
 * What somebody changed in this part of a Word document with changes tracked, and nobody has accepted yet. The text is read
 * as if it were accepted: without this, what the other side would like to have passes for what was agreed.
 */
export function redlineOf(element: XmlElement): string | undefined {
  const changes: Change[] = [];
  let last: Change | undefined;
  const read = ({ children, name }: XmlElement, verb?: Change['verb'], by = '', offeredBy?: string) => {
    for (const child of children) {
      if (typeof child !== 'string') {
        const { 'w:author': author = '', 'w:date': date = '' } = child.attributes;
        const own = verbs.get(child.name) as Change['verb'] | undefined;
        if (own !== undefined) {
          read(child, own, `${author} ${date.slice(0, 10)}`.trim(), own === removed && verb === added ? by : undefined);
        } else if (!passedOver.has(child.name)) read(child, verb, by, offeredBy);
      } else if (name === 't' || name === 'delText') {
        if (verb === undefined) last = undefined;
        // Word parts a change wherever the looks of its letters do.
        else if (last?.verb === verb && last.by === by && last.offeredBy === offeredBy) last.words += child;
        else changes.push((last = { verb, by, offeredBy, words: child }));
      }
    }
  };
  read(element);
  const told = changes
    .filter(({ words }) => words.trim() !== '')
    .map(({ verb, by, offeredBy, words }, index, all) => {
      const offer = offeredBy === undefined ? '' : ` ${offeredBy} 加入的`;
      const quoted = `${verb}${offer}“${shortenLine(words, longest[verb])}”`;
      return by === '' || by === all[index - 1]?.by ? quoted : `${by} ${quoted}`;
    });
  return told.length > 0 ? told.join('，') : undefined;
}
