/*
 * Checks the dock's summary line and full body together, for states from empty to widgets on both
 * sides of the composer. Each row gives a name, the lists that matter, the expected summary and
 * the body line by line.
 */
import { expect, test } from 'vitest';
import type { ExtensionUiState, ExtensionWidget } from '../../../common/extension-ui.ts';
import { buildExtensionDockModel } from './extension-dock-text.ts';

const above = (key: string, ...lines: string[]): ExtensionWidget => ({ key, lines, placement: 'aboveComposer' });
const below = (key: string, ...lines: string[]): ExtensionWidget => ({ key, lines, placement: 'belowComposer' });
const status = (key: string, text: string) => ({ key, text });
/**
 * Twenty hyphens, which have to match the separator that the builder puts between the upper and
 * the lower part.
 */
const line = '--------------------';

test.each<[string, Partial<ExtensionUiState>, string | undefined, string[]]>([
  ['nothing', {}, undefined, []],
  ['one status', { statuses: [status('a', 'Indexing')] }, 'Indexing', ['Indexing']],
  ['only blanks', { statuses: [status('a', ' ')], widgets: [above('w', '', ' ')] }, 'Extension UI active', ['']],
  [
    'statuses and a widget below',
    { statuses: [status('a', 'One'), status('b', 'Two')], widgets: [below('w', 'x', '', 'y')] },
    'One',
    ['a: One', '', 'b: Two', '', line, '', 'w:', 'x', '', 'y'],
  ],
  [
    'widgets on both sides',
    { widgets: [below('low', 'later'), above('up', '', 'first')] },
    'first',
    ['up:', '', 'first', '', line, '', 'low:', 'later'],
  ],
  [
    'colours and line ends',
    { widgets: [above('w', '\u001B[31mred\u001B[0m\r\nnext\rlast')] },
    'red\nnext\nlast',
    ['red', 'next', 'last'],
  ],
])('the dock for %s', (_what, state, summaryText, body) => {
  // The row's state is spread last, so it replaces only the lists it names.
  const model = buildExtensionDockModel({ statuses: [], widgets: [], pendingDialogs: [], ...state });
  // Without an expected summary this compares with `undefined`, the builder's answer to an empty
  // state.
  expect(model).toEqual(summaryText && { summaryText, bodyText: body.join('\n') });
});
