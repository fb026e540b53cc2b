import hljs from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import c from 'highlight.js/lib/languages/c';
import cpp from 'highlight.js/lib/languages/cpp';
import csharp from 'highlight.js/lib/languages/csharp';
import css from 'highlight.js/lib/languages/css';
import diff from 'highlight.js/lib/languages/diff';
import go from 'highlight.js/lib/languages/go';
import ini from 'highlight.js/lib/languages/ini';
import java from 'highlight.js/lib/languages/java';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import kotlin from 'highlight.js/lib/languages/kotlin';
import latex from 'highlight.js/lib/languages/latex';
import lua from 'highlight.js/lib/languages/lua';
import markdown from 'highlight.js/lib/languages/markdown';
import php from 'highlight.js/lib/languages/php';
import powershell from 'highlight.js/lib/languages/powershell';
import python from 'highlight.js/lib/languages/python';
import r from 'highlight.js/lib/languages/r';
import ruby from 'highlight.js/lib/languages/ruby';
import rust from 'highlight.js/lib/languages/rust';
import sql from 'highlight.js/lib/languages/sql';
import swift from 'highlight.js/lib/languages/swift';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import { Fragment, memo, useMemo, type ReactNode } from 'react';
import { LeastRecentlyUsed } from './least-recently-used.ts';

export type HighlightToken = string | { className?: string; children: readonly HighlightToken[] };

/** One line of code in the colours of its language. */
export const HighlightedContent = memo(function HighlightedContent(props: { content: string; language: string }) {
  const { content, language } = props;
  return useMemo(() => renderTokens(highlightLine(content, language)), [content, language]);
});

function renderTokens(tokens: readonly HighlightToken[]): ReactNode {
  return tokens.map((token, index) =>
    typeof token === 'string' ? (
      <Fragment key={index}>{token}</Fragment>
    ) : (
      <span key={index} className={token.className}>
        {renderTokens(token.children)}
      </span>
    ),
  );
}

const languages = {
  bash,
  c,
  cpp,
  csharp,
  css,
  diff,
  go,
  ini,
  java,
  javascript,
  json,
  kotlin,
  latex,
  lua,
  markdown,
  php,
  powershell,
  python,
  r,
  ruby,
  rust,
  sql,
  swift,
  typescript,
  xml,
  yaml,
};

/** With the first code that is shown: most threads have none, and it takes as long as drawing a thread. */
function highlighter(): typeof hljs {
  if (hljs.listLanguages().length > 0) return hljs;
  for (const [name, definition] of Object.entries(languages)) hljs.registerLanguage(name, definition);
  return hljs;
}

/** Endings that the highlighter does not know as another name of the language. */
const languageByExtension: Readonly<Record<string, string>> = {
  mdx: 'markdown',
  scss: 'css',
  less: 'css',
  psm1: 'powershell',
};

/** The name of the language a file is written in, when the highlighter knows it. */
export function extensionToLanguage(path: string): string | undefined {
  const extension = /\.(\w+)$/.exec(path)?.[1]?.toLowerCase();
  if (!extension) return undefined;
  const language = Object.hasOwn(languageByExtension, extension) ? languageByExtension[extension]! : extension;
  return highlighter().getLanguage(language) ? language : undefined;
}

/** A longer line is data, not something to read in colours, and takes the highlighter too long. */
const LONGEST_HIGHLIGHTED_LINE = 4000;

/** Ordinary lines take less than a millisecond. A text that was made to take ever longer goes without colours. */
const SLOW_MS = 50;
let restsUntil = 0;
/** The first line of a language waits until its rules are made. */
const begun = new Set<string>();

export function highlightLine(line: string, language: string): readonly HighlightToken[] {
  if (line.length > LONGEST_HIGHLIGHTED_LINE) return [line];
  const key = `${language}\0${line}`;
  const known = lineCache.get(key);
  if (known) return known;
  const start = performance.now();
  if (start < restsUntil) return [line];
  const tokens = parseHljsHtml(highlighter().highlight(line, { language, ignoreIllegals: true }).value);
  const took = performance.now() - start;
  if (took > SLOW_MS && begun.has(language)) restsUntil = start + 20 * took;
  begun.add(language);
  lineCache.set(key, tokens);
  return tokens;
}

/** Highlighted lines of the whole page, by language, a NUL character and the line. */
const lineCache = new LeastRecentlyUsed<readonly HighlightToken[]>(5000);

export function parseHljsHtml(html: string): HighlightToken[] {
  return new HljsHtmlParser(html).parseChildren();
}

/** Reads the highlighter's answer, which is text with entities and nested spans, without making it part of the page. */
class HljsHtmlParser {
  readonly source: string;
  pos = 0;

  constructor(source: string) {
    this.source = source;
  }

  /** The tokens up to the closing tag, or up to the end. */
  parseChildren(closingTag?: string): HighlightToken[] {
    const tokens: HighlightToken[] = [];
    let textStart = this.pos;
    const endText = (end: number) => {
      if (end > textStart) tokens.push(decodeEntities(this.source.slice(textStart, end)));
    };
    while (this.pos < this.source.length) {
      const start = this.pos;
      if (this.source[start] !== '<') {
        this.pos++;
        continue;
      }
      if (closingTag && this.matchClosingTag(closingTag)) {
        endText(start);
        return tokens;
      }
      const span = this.tryConsumeOpenSpan();
      if (!span) {
        this.pos++;
        continue;
      }
      endText(start);
      tokens.push({ ...span, children: this.parseChildren('span') });
      textStart = this.pos;
    }
    endText(this.pos);
    return tokens;
  }

  private matchClosingTag(tag: string): boolean {
    const closing = `</${tag}>`;
    if (!this.source.startsWith(closing, this.pos)) return false;
    this.pos += closing.length;
    return true;
  }

  private tryConsumeOpenSpan(): { className?: string } | undefined {
    if (!this.source.startsWith('<span', this.pos)) return undefined;
    const end = this.source.indexOf('>', this.pos);
    if (end < 0) return undefined;
    const className = /\sclass="([^"]*)"/.exec(this.source.slice(this.pos, end))?.[1];
    this.pos = end + 1;
    return className === undefined ? {} : { className };
  }
}

const entities: Readonly<Record<string, string>> = {
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#x27;': "'",
  '&#39;': "'",
  '&amp;': '&',
};

/** All in one pass, so that an escaped entity name stays a name. */
export function decodeEntities(text: string): string {
  return text.replace(/&(?:lt|gt|quot|#[xX]27|#39|amp);/g, (entity) => entities[entity.toLowerCase()]!);
}
