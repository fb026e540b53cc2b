import type { DocxStyles } from './docx-styles.ts';
import { child, isOn, parseBody, valueOf } from './docx-text.ts';
import type { XmlElement } from './xml.ts';

/**
 * The numbers that Word itself puts before paragraphs, such as 第三条 or 3.2. They aren't in the text of the file, but
 * contracts are cited by them.
 */

interface Level {
  start: number;
  format: string;
  /** With `%1` for the number of the first level. */
  text: string;
  isPlain: boolean;
  /** The level after which it begins anew; 0 for never. */
  restart?: number;
  style?: string | undefined;
}

interface List {
  /** Lists of the same definition count on from each other. */
  definition: string;
  starts: ReadonlyMap<number, number>;
}

/** By level; nothing where a level hasn't begun since the last higher one. */
type Counts = (number | undefined)[];

export class ClauseNumbers {
  private readonly styles: DocxStyles;
  private readonly definitions = new Map<string, Level[]>();
  private readonly lists = new Map<string, List>();
  private readonly counts = new Map<string, Counts>();
  /** The lists that have begun to count from a number of their own. */
  private readonly begun = new Set<string>();

  constructor(xml: string | undefined, styles: DocxStyles) {
    this.styles = styles;
    const [root] = xml === undefined ? [] : parseBody(xml).children;
    for (const element of elementsOf(root)) {
      if (element.name === 'abstractNum') {
        const levels: Level[] = [];
        for (const level of elementsOf(element, 'lvl')) levels[Number(level.attributes['w:ilvl'])] = levelOf(level);
        this.definitions.set(element.attributes['w:abstractNumId']!, levels);
      } else if (element.name === 'num') {
        const starts = elementsOf(element, 'lvlOverride').flatMap((override) => {
          const start = valueOf(child(override, 'startOverride'));
          return start === undefined ? [] : [[Number(override.attributes['w:ilvl']), Number(start)] as const];
        });
        const definition = valueOf(child(element, 'abstractNumId')) ?? '';
        this.lists.set(element.attributes['w:numId']!, { definition, starts: new Map(starts) });
      }
    }
  }

  /** To be asked for each paragraph in turn. */
  next(paragraph: XmlElement): string | undefined {
    const properties = child(paragraph, 'pPr');
    const numbering = child(properties, 'numPr');
    const style = valueOf(child(properties, 'pStyle'));
    const id = valueOf(child(numbering, 'numId')) ?? this.styles.find(style, 'list');
    const list = this.lists.get(id ?? '');
    const levels = list && this.definitions.get(list.definition);
    if (id === undefined || !levels) return undefined;
    const ofStyle = levels.findIndex((level) => level?.style !== undefined && level.style === style);
    const own = valueOf(child(numbering, 'ilvl')) ?? (ofStyle < 0 ? this.styles.find(style, 'level') : ofStyle) ?? 0;
    const index = Number(own);
    if (!levels[index]) return undefined;
    const counts = this.count(id, list, levels, index);
    return textOf(levels, index, counts);
  }

  private count(id: string, { definition, starts }: List, levels: readonly Level[], index: number): Counts {
    const counts = this.counts.get(definition) ?? [];
    this.counts.set(definition, counts);
    const start = starts.get(index);
    const isFirst = start !== undefined && !this.begun.has(`${id} ${index}`);
    this.begun.add(`${id} ${index}`);
    counts[index] = isFirst ? start : (counts[index] ?? levels[index]!.start - 1) + 1;
    for (let deeper = index + 1; deeper < levels.length; deeper++) {
      const restart = levels[deeper]?.restart ?? deeper;
      if (index < restart) counts[deeper] = undefined;
    }
    return counts;
  }
}

function textOf(levels: readonly Level[], index: number, counts: Counts): string | undefined {
  const { format, text, isPlain } = levels[index]!;
  if (format === 'bullet' || format === 'none') return undefined;
  const number = text.replace(/%(\d)/g, (_, digit: string) => {
    const level = levels[Number(digit) - 1];
    if (!level) return '';
    return formatNumber(counts[Number(digit) - 1] ?? level.start, isPlain ? 'decimal' : level.format);
  });
  return number.trim().replace(/[.、．:：]$/, '') || undefined;
}

function levelOf(element: XmlElement): Level {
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

function elementsOf(parent: XmlElement | string | undefined, name?: string): XmlElement[] {
  const children = typeof parent === 'object' ? parent.children : [];
  return children
    .filter((element) => typeof element === 'object')
    .filter((element) => name === undefined || element.name === name);
}

const digits = '〇一二三四五六七八九';
const formalDigits = '零壹贰叁肆伍陆柒捌玖';

function formatNumber(value: number, format: string): string {
  const letter = (first: string) =>
    String.fromCharCode(first.charCodeAt(0) + ((value - 1) % 26)).repeat(Math.ceil(value / 26));
  switch (format) {
    case 'decimalZero':
      return String(value).padStart(2, '0');
    case 'upperLetter':
      return letter('A');
    case 'lowerLetter':
      return letter('a');
    case 'upperRoman':
      return roman(value);
    case 'lowerRoman':
      return roman(value).toLowerCase();
    case 'chineseCounting':
    case 'chineseCountingThousand':
    case 'taiwaneseCounting':
    case 'taiwaneseCountingThousand':
    case 'japaneseCounting':
      return chineseNumber(value, digits, ['', '十', '百', '千']);
    case 'chineseLegalSimplified':
      return chineseNumber(value, formalDigits, ['', '拾', '佰', '仟']);
    case 'ideographDigital':
    case 'taiwaneseDigital':
      return String(value).replace(/\d/g, (digit) => digits[Number(digit)]!);
    case 'ideographTraditional':
      return '甲乙丙丁戊己庚辛壬癸'[value - 1] ?? String(value);
    case 'decimalEnclosedCircle':
    case 'decimalEnclosedCircleChinese':
      return value <= 20 ? String.fromCharCode(0x245f + value) : String(value);
    default:
      return String(value);
  }
}

function roman(value: number): string {
  const signs: [number, string][] = [
    [1000, 'M'],
    [900, 'CM'],
    [500, 'D'],
    [400, 'CD'],
    [100, 'C'],
    [90, 'XC'],
    [50, 'L'],
    [40, 'XL'],
    [10, 'X'],
    [9, 'IX'],
    [5, 'V'],
    [4, 'IV'],
    [1, 'I'],
  ];
  const [size, sign] = signs.find(([size]) => size <= value) ?? [];
  return size === undefined ? '' : sign + roman(value - size);
}

/** 12 is 十二, 20 二十, 105 一百〇五. */
function chineseNumber(value: number, digits: string, units: readonly string[]): string {
  if (value < 1 || value > 9999) return String(value);
  const places = Array.from(String(value), Number);
  const text = places
    .map((digit, index) => (digit === 0 ? digits[0]! : digits[digit]! + units[places.length - 1 - index]!))
    .join('')
    .replace(new RegExp(`${digits[0]}+$`), '')
    .replace(new RegExp(`${digits[0]}+`, 'g'), digits[0]!);
  return value < 20 && value > 9 && digits[1] === '一' ? text.slice(1) : text;
}
