/*
 * Pins which titles a query finds and in which order, using the real entries and translations.
 */
import { expect, test } from 'vitest';
import { searchSettings } from './settings-search-index.ts';

const found = (query: string, managed = false) => searchSettings(query, managed).map(({ title }) => title);

// The order within a row counts: 'theme' is the whole title of Theme, which therefore comes before
// Theme preset although the entries list it later. 账号 finds nothing here because the account entry
// is offered only in managed mode.
test.each([
  ['  ', []],
  ['theme', ['Theme', 'Theme preset']],
  [' ＴＨＥＭＥ ', ['Theme', 'Theme preset']],
  [
    'model',
    [
      'Where the default model applies',
      'Connect a model',
      'Connected',
      'Default model',
      'Reasoning',
      'Enabled models',
      'All models',
    ],
  ],
  ['api key', ['Connected providers', 'Connect a model', 'Your own endpoints']],
  ['账号', []],
  ['fail background', ['Background failures']],
  ['通知', ['System notifications', 'Background completion', 'Background failures', 'Needs input or approval']],
  ['推理', ['Reasoning']],
])('"%s" finds %j', (query, titles) => {
  expect(found(query)).toEqual(titles);
});

test('where the firm’s service chooses the models, its account is found in place of them', () => {
  expect(found('模型', true)).toEqual(['Firm account']);
  expect(found('api key', true)).toEqual([]);
});
