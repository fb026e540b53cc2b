type Sentences = Readonly<Record<string, string>>;

interface Pattern {
  expression: RegExp;
  names: readonly string[];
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
 */
export function createSentenceReader(sentences: Sentences): (text: string) => string | undefined {
  let patterns: readonly Pattern[] | undefined;
  // A failure stays on the page and is asked for with every drawing.
  const known = new Map<string, string | undefined>();

  const read = (text: string): string | undefined => {
    // A whole sentence is surer than one whose blank takes any word.
    if (Object.hasOwn(sentences, text)) return sentences[text];
    patterns ??= Object.entries(sentences).map(([sentence, translation]) => toPattern(sentence, translation));
    for (const { expression, names, translation, isBare } of patterns) {
      const found = expression.exec(text);
      if (!found) continue;
      const values = new Map(names.map((name, index) => [name, found[index + 1] ?? '']));
      const inner = values.get('message');
      const innerRead = inner === undefined ? undefined : read(inner);
      if (isBare && innerRead === undefined) continue;
      if (inner !== undefined) values.set('message', innerRead ?? inner);
      const name = values.get('name');
      if (name !== undefined && Object.hasOwn(sentences, name)) values.set('name', sentences[name]!);
      const list = values.get('names');
      if (list !== undefined) {
        const [from, to] = chinese.test(translation) ? [', ', '、'] : ['、', ', '];
        values.set('names', list.replaceAll(from, to));
      }
      return fill(translation, values);
    }
    return undefined;
  };

  return (text) => {
    if (text.length > longestSentence) return undefined;
    if (known.has(text)) return known.get(text);
    if (known.size >= kept) known.clear();
    const answer = read(text);
    known.set(text, answer);
    return answer;
  };
}

function toPattern(sentence: string, translation: string): Pattern {
  const parts = sentence.split(/\{(\w+)\}/);
  const source = parts.map((part, index) =>
    index % 2 === 1 ? (part === 'count' ? '(\\d+)' : '(.+?)') : part.replaceAll(/[$()*+./?[\\\]^{|}-]/g, '\\$&'),
  );
  return {
    expression: new RegExp(`^${source.join('')}$`, 's'),
    names: parts.filter((_, index) => index % 2 === 1),
    translation,
    isBare: !/\p{L}/u.test(parts.filter((_, index) => index % 2 === 0).join('')),
  };
}

const chinese = /\p{Script=Han}/u;

/** Chinese sets a space beside a Latin word and none beside its own. */
function fill(translation: string, values: ReadonlyMap<string, string>): string {
  return translation
    .replaceAll(/\{(\w+)\}/g, (_, name: string) => `\0${values.get(name)}\0`)
    .replaceAll(/(\p{Script=Han})\0(?=[\w])/gu, '$1 ')
    .replaceAll(/([\w)])\0(?=\p{Script=Han})/gu, '$1 ')
    .replaceAll('\0', '');
}
