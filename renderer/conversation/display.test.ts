/*
 * Checks the short forms in which paths, prompts and names are shown, and when a scrolled pane
 * counts as being at its end.
 */
import { expect, test } from 'vitest';
import {
  buildPromptPreview,
  extractFilename,
  initials,
  isGeneratedArtifact,
  isNearBottom,
  shortenPath,
} from './display.ts';
import { titleCase } from '../ui/title-case.ts';

test('what rows and rails show of long texts', () => {
  // Each pair holds a result and what it should be. A file_path of 7 ends the search with no name,
  // while an undefined one lets path be tried.
  const table: [unknown, unknown][] = [
    [shortenPath('docs/notes/brief.md'), 'docs/notes/brief.md'],
    [shortenPath('/docs/notes/brief.md'), 'docs/notes/brief.md'],
    [extractFilename({ file_path: 7, path: 'a' }), ''],
    [extractFilename({ file_path: undefined, path: 'a' }), 'a'],
    [buildPromptPreview('\n  \n  First \nSecond'), 'First'],
    [buildPromptPreview(' \n'), 'Prompt'],
    [buildPromptPreview('x'.repeat(80)), 'x'.repeat(80)],
    [buildPromptPreview('x'.repeat(81)), `${'x'.repeat(80)}…`],
    [titleCase('find--my_skills now'), 'Find My Skills now'],
    [initials(' ann 张 lee '), 'A张'],
    [initials(''), ''],
    [isGeneratedArtifact('a/Reply.DOCX'), true],
    [isGeneratedArtifact('a/docx'), false],
  ];
  for (const [found, expected] of table) expect(found).toBe(expected);
});

test('31.5 px above the end is near it, 32 px is not', () => {
  // A plain object with the three measures will do. At 568.5, 1000 - 568.5 - 400 leaves 31.5; the
  // limit of 32 itself is excluded.
  const pane = (scrollTop: number) => ({ scrollHeight: 1000, clientHeight: 400, scrollTop });
  expect(isNearBottom(pane(568.5))).toBe(true);
  expect(isNearBottom(pane(568))).toBe(false);
});
