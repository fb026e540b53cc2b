/**
 * The numbers that Word itself puts before paragraphs, such as 第三条 or 3.2. They aren't in the text of the file, but
 * contracts are cited by them: the agent is told them, and the window shows them, from here.
 */

export interface ClauseLevel {
  start: number;
  format: string;
  /** With `%1` for the number of the first level. */
  text: string;
  isPlain: boolean;
  /** The level after which it begins anew; 0 for never. */
  restart?: number | undefined;
  /** The style whose paragraphs stand on this level. */
  style?: string | undefined;
}

export interface ClauseDefinition {
  levels: ClauseLevel[];
  /** The list style that these levels belong to. */
  style: string | undefined;
  /** The list style whose levels it takes instead of its own. */
  linkedStyle: string | undefined;
}

export interface ClauseList {
  /** Lists of the same definition count on from each other. */
  definition: string;
  /** The levels that begin with a number of this list's own. */
  starts: ReadonlyMap<number, number>;
  /** The levels that this list writes in its own way. */
  levels: ReadonlyMap<number, ClauseLevel>;
}

/** By level; nothing where a level hasn't begun since the last higher one. */
type Counts = (number | undefined)[];

/** Lists by their ids, and the levels of their definitions. */
export class ClauseCounter {
  readonly definitions = new Map<string, ClauseDefinition>();
  readonly lists = new Map<string, ClauseList>();
  private readonly counts = new Map<string, Counts>();
  /** The lists that have begun to count from a number of their own. */
  private readonly begun = new Set<string>();

  levelsOf(id: string | undefined): readonly ClauseLevel[] | undefined {
    const list = this.lists.get(id ?? '');
    const levels = list && this.definedLevels(list.definition);
    return list?.levels.size ? levels?.map((level, index) => list.levels.get(index) ?? level) : levels;
  }

  private definedLevels(id: string): readonly ClauseLevel[] | undefined {
    const definition = this.definitions.get(id);
    const wanted = definition?.linkedStyle;
    const linked =
      wanted === undefined ? undefined : [...this.definitions.values()].find((one) => one.style === wanted);
    return (linked ?? definition)?.levels;
  }

  /** To be asked for each paragraph in turn. Nothing for those that have a mere sign before them. */
  next(id: string, index: number): string | undefined {
    const levels = this.levelsOf(id);
    return levels?.[index] && textOf(levels, index, this.count(id, this.lists.get(id)!, levels, index));
  }

  private count(id: string, { definition, starts }: ClauseList, levels: readonly ClauseLevel[], index: number): Counts {
    const counts = this.counts.get(definition) ?? [];
    this.counts.set(definition, counts);
    const countOn = (level: number) => {
      const start = starts.get(level);
      const isFirst = start !== undefined && !this.begun.has(`${id} ${level}`);
      this.begun.add(`${id} ${level}`);
      counts[level] = isFirst ? start : (counts[level] ?? (levels[level]?.start ?? 0) - 1) + 1;
    };
    // A clause 9.1 without a 9 above it begins the 9.
    for (let higher = 0; higher < index; higher++) if (counts[higher] === undefined) countOn(higher);
    countOn(index);
    for (let deeper = index + 1; deeper < levels.length; deeper++) {
      const restart = levels[deeper]?.restart ?? deeper;
      if (index < restart) counts[deeper] = undefined;
    }
    return counts;
  }
}

function textOf(levels: readonly ClauseLevel[], index: number, counts: Counts): string | undefined {
  const { format, text, isPlain } = levels[index]!;
  if (format === 'bullet') return undefined;
  const number = text.replace(/%(\d)/g, (_, digit: string) => {
    const level = levels[Number(digit) - 1];
    if (!level || level.format === 'bullet' || level.format === 'none') return '';
    return formatNumber(counts[Number(digit) - 1] ?? level.start, isPlain ? 'decimal' : level.format);
  });
  return number.trim() || undefined;
}

const digits = '〇一二三四五六七八九';
const formalDigits = '零壹贰叁肆伍陆柒捌玖';

function formatNumber(value: number, format: string): string {
  // Word counts no further, and a file could ask for millions of letters.
  if (value < 0 || value > 32_767) return String(value);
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
      return enclosed(value, 0x2460);
    case 'decimalEnclosedParen':
      return enclosed(value, 0x2474);
    case 'decimalEnclosedFullstop':
      return enclosed(value, 0x2488);
    case 'ordinal':
      return String(value) + ordinalEnding(value);
    case 'ordinalText':
      return ordinals[value - 1] ?? String(value) + ordinalEnding(value);
    case 'cardinalText':
      return cardinals[value - 1] ?? String(value);
    default:
      return String(value);
  }
}

const ordinals =
  'First Second Third Fourth Fifth Sixth Seventh Eighth Ninth Tenth Eleventh Twelfth Thirteenth Fourteenth Fifteenth'.split(
    ' ',
  );
const cardinals = 'One Two Three Four Five Six Seven Eight Nine Ten Eleven Twelve Thirteen Fourteen Fifteen'.split(' ');

function ordinalEnding(value: number): string {
  const isTeen = value % 100 > 10 && value % 100 < 14;
  return (!isTeen && ['th', 'st', 'nd', 'rd'][value % 10]) || 'th';
}

/** There are twenty of each kind. */
const enclosed = (value: number, first: number) =>
  value >= 1 && value <= 20 ? String.fromCharCode(first + value - 1) : String(value);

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
