/*
 * Checks that highlighted code keeps its text exactly, that its markup is read into nested tokens,
 * and that slow lines cannot pile up.
 */
import { expect, test } from 'vitest';
import {
  decodeEntities,
  extensionToLanguage,
  highlightLine,
  parseHljsHtml,
  type HighlightToken,
} from './highlight.tsx';

/**
 * Joins the tokens back into text, dropping the classes.
 */
const textOf = (tokens: readonly HighlightToken[]): string =>
  tokens.map((token) => (typeof token === 'string' ? token : textOf(token.children))).join('');

test('highlighted markup becomes tokens', () => {
  // "&amp;lt;" is decoded once, to "&lt;". A closing tag without an open span and a tag other than
  // span stay text.
  expect(parseHljsHtml('a &amp;lt; <span class="x y">b<span>c</span></span></span> <b>&quot;')).toEqual([
    'a &lt; ',
    { className: 'x y', children: ['b', { children: ['c'] }] },
    '</span> <b>"',
  ]);
  expect(parseHljsHtml('<span class="open">rest')).toEqual([{ className: 'open', children: ['rest'] }]);
  expect(decodeEntities('&#X27;&#39;&nbsp;')).toBe("''&nbsp;");
});

test('a highlighted line reads as it was written', () => {
  const line = `const a = "<b>&amp;'" + \`\${x}\`; // ok`;
  expect(textOf(highlightLine(line, 'typescript'))).toBe(line);
  // The same array, not just an equal one: it comes from the cache.
  expect(highlightLine(line, 'typescript')).toBe(highlightLine(line, 'typescript'));
});

test('a text that was made to keep the highlighter busy holds up no page', () => {
  // Each of these lines takes a third of a second.
  const lines = Array.from({ length: 300 }, (_, index) => `${'0x'.repeat(1990)}${index}!`);
  expect(lines.map((line) => textOf(highlightLine(line, 'ini')))).toEqual(lines);
});

// "constructor" must not find what every object inherits.
test.each([
  ['src/App.TSX', 'tsx'],
  ['答辩要点.md', 'md'],
  ['notes.constructor', undefined],
  ['Letter.docx', undefined],
  ['Makefile', undefined],
])('the language of %s is %s', (path, language) => {
  expect(extensionToLanguage(path)).toBe(language);
});
