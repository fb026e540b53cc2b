/*
 * Reads the built page and the source maps of the scripts it names, to check which sources a
 * window loads at the start.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';

const built = async (name: string) => readFile(new URL(`../build/renderer/${name}`, import.meta.url), 'utf8');

test('a window waits for the script of its threads alone', async () => {
  const html = await built('index.html');
  const scripts = [...html.matchAll(/(?:src|href)="\.?\/([^"]+\.js)"/g)].map(([, name]) => name!);
  expect(scripts).toContain('application.js');
  const maps = await Promise.all([...new Set(scripts)].map((name) => built(`${name}.map`)));
  const sources = maps.flatMap((map) => (JSON.parse(map) as { sources: string[] }).sources);
  // Proves that the maps do list sources. With empty maps the search for unwanted ones below would
  // pass without showing anything.
  expect(sources.filter((path) => path.includes('conversation/')).length).toBeGreaterThan(20);
  const later =
    /renderer\/case-graph\/|case\/(?:readers|collection|documents)\/.*\.tsx|tools\/(?:terminal|diff)-panel|@xterm|@xyflow|dagre|pdfjs|docx/;
  expect(sources.filter((path) => later.test(path))).toEqual([]);
});
