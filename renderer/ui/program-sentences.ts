type Sentences = Readonly<Record<string, string>>;

interface Pattern {
  /** Its own words and, between them, the names of its blanks. */
  parts: readonly string[];
  translation: string;
  /** It has no words of its own, and fits whatever somebody wrote. */
  isBare: boolean;
}

const kept = 500;
/** Nothing that the program says by itself is longer. */
const longestSentence = 4000;

/**
 * Translates finished sentences, such as the failures that the main process reports: what stood in the blanks of a
 * known sentence is found out and put into the translation. Answers nothing for a sentence that it doesn't know.
 *
 * The name of a blank says what it holds. {message} is another sentence or phrase of the program, {service} a provider's name
 * or the program's words for the firm's own, {names} a list, {count} a number. Everything else was named by somebody, and
 * stays as it is.
 */
export function createSentenceReader(sentences: Sentences): (text: string) => string | undefined {
  let patterns: readonly Pattern[] | undefined;
  // A failure stays on the page and is asked for with every drawing.
  const known = new Map<string, string | undefined>();
  /** What was read within the present one: a long name can be taken apart in many ways. */
  const inner = new Map<string, string | undefined>();

  const read = (text: string, isInner = false): string | undefined => {
    // A whole sentence is surer than one whose blank takes any word.
    if (Object.hasOwn(sentences, text)) return sentences[text];
    patterns ??= Object.entries(sentences).map(([sentence, translation]) => toPattern(sentence, translation));
    for (const pattern of patterns) {
      // Behind a name stands a sentence; what looks like another name is still part of the first.
      if (isInner && pattern.isBare) continue;
      const values = valuesOf(pattern, text);
      if (values) return fill(pattern.translation, values);
    }
    return undefined;
  };

  const valuesOf = ({ parts, translation, isBare }: Pattern, text: string) => {
    let first: ReadonlyMap<string, string> | undefined;
    for (const found of blanksIn(parts, text)) {
      const values = new Map(found.map((value, index) => [parts[2 * index + 1]!, value]));
      const service = values.get('service');
      if (service !== undefined) values.set('service', sentences[service] ?? service);
      const names = values.get('names');
      if (names !== undefined) values.set('names', listIn(translation, names));
      const message = values.get('message');
      if (message === undefined) return values;
      if (!inner.has(message)) inner.set(message, read(message, true));
      const translated = inner.get(message);
      if (translated !== undefined) return values.set('message', translated);
      // A name may hold the words that stand behind it, and the message begin later.
      first ??= values;
    }
    return isBare ? undefined : first;
  };

  return (text) => {
    if (text.length > longestSentence) return undefined;
    if (known.has(text)) return known.get(text);
    if (known.size >= kept) known.clear();
    inner.clear();
    const answer = read(text);
    known.set(text, answer);
    return answer;
  };
}

function toPattern(sentence: string, translation: string): Pattern {
  const parts = sentence.split(/\{(\w+)\}/);
  const isBare = !/\p{L}/u.test(parts.filter((_, index) => index % 2 === 0).join(''));
  return { parts, translation, isBare };
}

/** Everything that can stand in the blanks, the shortest first. */
function* blanksIn([words = '', blank, ...rest]: readonly string[], text: string): Generator<readonly string[]> {
  if (!text.startsWith(words)) return;
  const left = text.slice(words.length);
  if (blank === undefined) {
    if (left === '') yield [];
    return;
  }
  const [next = ''] = rest;
  const isLast = rest.length === 1;
  let end = isLast ? left.length - next.length : left.indexOf(next, 1);
  while (end > 0) {
    const value = left.slice(0, end);
    if (blank !== 'count' || /^\d+$/.test(value))
      for (const others of blanksIn(rest, left.slice(end))) yield [value, ...others];
    if (isLast || end === left.length) return;
    end = left.indexOf(next, end + 1);
  }
}

const chinese = /\p{Script=Han}/u;

/** Names may hold commas: one ends where a file or a folder does. */
function listIn(translation: string, names: string): string {
  const [from, to] = chinese.test(translation) ? [', ', '、'] : ['、', ', '];
  return names.replace(new RegExp(String.raw`(?<=\.[a-z]\w{1,4}|/)${from}`, 'gi'), to);
}

/** Chinese sets a space beside a Latin word and none beside its own. */
function fill(translation: string, values: ReadonlyMap<string, string>): string {
  return translation
    .replaceAll(/\{(\w+)\}/g, (_, name: string) => `\0${values.get(name)}\0`)
    .replaceAll(/(\p{Script=Han})\0(?=[\w])/gu, '$1 ')
    .replaceAll(/([\w)])\0(?=\p{Script=Han})/gu, '$1 ')
    .replaceAll('\0', '');
}
