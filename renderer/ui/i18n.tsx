import { createContext, useContext, useMemo, type ReactNode } from 'react';
import type { AppLanguage } from '../../common/state.ts';
import type { caseViewsChinese } from './translations/case-views.ts';
import { chinese } from './translations/chinese.ts';
import { chineseNamesEnglish } from './translations/chinese-names.ts';
import { english, singularEnglish } from './translations/english.ts';
import { composerChinese } from './translations/composer-chinese.ts';
import { finishedSentencesChinese, finishedSentencesEnglish } from './translations/finished-sentences.ts';
import { settingsChinese } from './translations/settings-chinese.ts';
import { shellChinese } from './translations/shell-chinese.ts';
import { createSentenceReader } from './program-sentences.ts';

type Texts = typeof shellChinese & typeof settingsChinese & typeof composerChinese & typeof chinese;
/** Of the case side and of the skills. */
type ChineseTexts = (typeof caseViewsChinese)[keyof typeof caseViewsChinese] | keyof typeof chineseNamesEnglish;
type Missing = { translation: 'belongs into renderer/ui/translations' };
/** A text that stands in the call itself must have its other language; one that comes finished is looked up. */
type Translated<Message extends string> = string extends Message
  ? unknown
  : [Message] extends [keyof Texts | ChineseTexts]
    ? unknown
    : Missing;

export type Translate = <Message extends string>(
  message: Message & Translated<Message>,
  variables?: Readonly<Record<string, string | number>>,
) => string;

interface I18n {
  language: AppLanguage;
  t: Translate;
}

// Maps, because messages of any wording are looked up, "constructor" included.
const tables = {
  en: new Map(Object.entries({ ...english, ...chineseNamesEnglish })),
  'zh-CN': new Map(Object.entries({ ...shellChinese, ...settingsChinese, ...composerChinese, ...chinese })),
};

const sentences = {
  en: createSentenceReader(finishedSentencesEnglish),
  'zh-CN': createSentenceReader(finishedSentencesChinese),
};

export function createTranslator(language: string, platform = window.corvelaneApp?.platform): Translate {
  const inChinese = language === 'zh-CN';
  const table = inChinese ? tables['zh-CN'] : tables.en;
  const readSentence = inChinese ? sentences['zh-CN'] : sentences.en;
  const fileManager = fileManagerName(inChinese, platform);
  const isMac = platform === undefined || platform === 'darwin';
  // Chinese sets a space beside a Latin word and none beside its own.
  const finder = inChinese && fileManager !== 'Finder' ? / ?Finder ?/g : 'Finder';

  return (message, variables) => {
    const isSingular = !inChinese && variables?.['count'] === 1 && Object.hasOwn(singularEnglish, message);
    const known = isSingular ? singularEnglish[message] : table.get(message);
    const found = known ?? (variables ? undefined : readSentence(message)) ?? message;
    // Only the page's own texts mean the file manager by it.
    const named = tables['zh-CN'].has(message) ? found.replaceAll(finder, fileManager) : found;
    const template = isMac ? named : withoutMac(named, inChinese);
    if (!variables) return template;
    return template.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
      Object.hasOwn(variables, name) ? String(variables[name]) : placeholder,
    );
  };
}

/** The texts were written on a Mac. */
function withoutMac(text: string, inChinese: boolean): string {
  const withKeys = text.replaceAll('Cmd+', 'Ctrl+');
  if (!withKeys.includes('macOS')) return withKeys;
  if (inChinese) return withKeys.replace(/ ?macOS ?/g, '系统');
  return withKeys
    .replace(/^macOS notification/, 'System notification')
    .replace(/macOS notification/g, 'system notification')
    .replace(/^macOS/, 'Your system')
    .replace(/macOS/g, 'your system');
}

function fileManagerName(inChinese: boolean, platform: string | undefined): string {
  if (platform === undefined || platform === 'darwin') return 'Finder';
  if (platform === 'win32') return inChinese ? '文件资源管理器' : 'File Explorer';
  return inChinese ? '文件管理器' : 'file manager';
}

/** What stands between two sentences. */
export function sentenceGap(language: AppLanguage): string {
  return language === 'zh-CN' ? '' : ' ';
}

export const I18nContext = createContext<I18n>({ language: 'en', t: createTranslator('en') });

export function I18nProvider({ language, children }: { language: AppLanguage; children: ReactNode }) {
  const value = useMemo(() => ({ language, t: createTranslator(language) }), [language]);
  return <I18nContext value={value}>{children}</I18nContext>;
}

export function useI18n(): I18n {
  return useContext(I18nContext);
}

export interface Labels {
  zh: boolean;
  /** Chooses from a pair of texts that stands where it is shown. */
  l: (chinese: string, english: string) => string;
}

const labels: Readonly<Record<AppLanguage, Labels>> = {
  en: { zh: false, l: (_chinese, english) => english },
  'zh-CN': { zh: true, l: (chinese) => chinese },
};

/** For texts of one view, written as pairs beside it. `l` is the same function as long as the language is. */
export function useLabels(): Labels {
  return labelsIn(useI18n().language);
}

function labelsIn(language: AppLanguage): Labels {
  return labels[language];
}
