import { type Anchor, type ArtifactRecord, type Matter, unnamedPosition } from '../../../common/case.ts';
import { withoutCitations } from '../../../common/cited-sentences.ts';

/** What the program itself writes into a result, in the language that the result is written in. */
export interface ResultWords {
  language: 'zh-CN' | 'en';
  /** The heading of what is cited. */
  sources: string;
  /** Names a cited passage: its document, its place in it and the exact version. */
  source: (name: string, label: string, version: string) => string;
  /** Behind the place of a passage in which somebody has tracked changes: it isn't agreed as it stands there. */
  proposed: string;
  /** Names a paper without passages, behind what rests on it. */
  paper: (name: string) => string;
  /** The line below the title. */
  subtitle: (matter: Pick<Matter, 'name' | 'position'>) => string;
}

const chinese: ResultWords = {
  language: 'zh-CN',
  sources: '引用材料',
  source: (name, label, version) => `${name}，${label}（材料版本 ${version}）`,
  proposed: '，含尚未接受的修订',
  paper: (name) => `（${name}）`,
  subtitle: ({ name, position }) => (position === unnamedPosition ? name : `${name} · ${position}`),
};

const english: ResultWords = {
  language: 'en',
  sources: 'Sources',
  source: (name, label, version) => `${name}, ${englishLabel(label)} (version ${version})`,
  proposed: ', with tracked changes not yet accepted',
  paper: (name) => ` (${name})`,
  subtitle: ({ name, position }) => [name, position].filter((part) => !isChinese(part)).join(' · '),
};

/** A document in English may go where nobody reads Chinese, and still name somebody in Chinese letters. */
export function resultWords({ title, body }: Pick<ArtifactRecord, 'title' | 'body'>): ResultWords {
  return isMostlyChinese(`${title}\n${body}`) ? chinese : english;
}

/** The language of most of a text. A Chinese letter counts as much as an English word. */
export function isMostlyChinese(text: string): boolean {
  const written = withoutCitations(text);
  const count = (pattern: RegExp) => written.match(pattern)?.length ?? 0;
  return count(/\p{Script=Han}/gu) > count(/[A-Za-zÀ-ž]{2,}/g);
}

export function isChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text);
}

/** Parts of a sentence in English beside Chinese ones, as in a contract in both languages. */
export const englishWords =
  /((?<![A-Za-z])(?:[“‘(]?(?:[A-Za-z]+[ ,.;:“”‘’()–-]+){2,}[A-Za-z]+[”’)]?|[A-Za-z]+’[A-Za-z]*))/g;

const places: readonly (readonly [RegExp, string])[] = [
  [/^第 (\d+) 页/, 'page $1'],
  [/^第 (\d+) 段/, 'passage $1'],
  [/^脚注 /, 'footnote '],
  [/^尾注 /, 'endnote '],
  [/^批注 /, 'comment '],
  [/^页眉 /, 'header '],
  [/^页脚 /, 'footer '],
  [/^附件 /, 'attached file '],
  [/^原图/, 'image'],
  [/OCR 待核对$/, 'recognized text, to be checked'],
];

/** Where a passage stands, as the window names it. Of a text file, the stored label has the line instead. */
export function shownPlace({ label, ordinal }: Pick<Anchor, 'label' | 'ordinal'>): string {
  return label.replace(/^第 \d+ 行/, `第 ${ordinal} 段`);
}

/** Passages are stored with the Chinese name of their place. */
function englishLabel(label: string): string {
  return places.reduce((text, [pattern, words]) => text.replace(pattern, words), label);
}
