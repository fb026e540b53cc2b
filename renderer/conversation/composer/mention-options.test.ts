/*
 * Covers how an extension's name becomes the single word that is inserted, and where a mention at
 * the end of a draft begins.
 */
import { expect, test } from 'vitest';
import type { RuntimeExtension } from '../../../common/runtime.ts';
import { buildExtensionMentionOptions, extractMentionQuery } from './mention-options.ts';

/**
 * The name doubles as the path, and `source` overrides only the origin fields that a case is
 * about.
 */
const extension = (displayName: string, source: Partial<RuntimeExtension['sourceInfo']> = {}): RuntimeExtension => ({
  path: displayName,
  displayName,
  enabled: true,
  commands: ['one'],
  tools: ['one', 'two'],
  flags: [],
  shortcuts: [],
  diagnostics: [],
  sourceInfo: { source: 'local', scope: 'user', origin: 'top-level', ...source },
});

test.each([
  [extension('Case Notes'), 'Case-Notes'],
  [extension('x', { origin: 'package', source: 'npm:@acme/legal-tools@2.1.0' }), 'acme-legal-tools'],
  [extension('x', { origin: 'package', source: 'npm:notes@1' }), 'notes'],
  [extension('x', { origin: 'package', source: 'git', baseDir: 'C:\\ext\\case-notes.GIT\\' }), 'case-notes'],
])('an extension is mentioned as one word: %#', (given, text) => {
  // The expected word, in lower case, is also the query, so each case shows too that an extension
  // is found by its mention text.
  expect(buildExtensionMentionOptions([given], text.toLowerCase(), new Set())).toMatchObject([
    { insertText: text, description: '1 command · 2 tools' },
  ]);
});

test.each([
  ['@', { query: '', atIndex: 0 }],
  ['看一下 @合同', { query: '合同', atIndex: 4 }],
  ['请看@合', { query: '合', atIndex: 2 }],
  ['ann@firm', undefined],
  ['ann.lee@firm', undefined],
  ['@done ', undefined],
])('the mention at the end of "%s"', (draft, found) => {
  expect(extractMentionQuery(draft)).toEqual(found);
});
