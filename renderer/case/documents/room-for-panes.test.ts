/*
 * Checks which panes `placePanes` draws at a given width and whose tabs stand above them. Each
 * case builds a layout with the functions of `resource-layout.ts` and compares it, written as one
 * line by `drawn`, with the expected text.
 */
import { expect, test } from 'vitest';
import {
  initialResourceLayout,
  openResource,
  putBeside,
  sideBySide,
  splitByHand,
  type ResourceLayout,
} from './resource-layout.ts';
import { placePanes } from './room-for-panes.ts';

const file = (name: string) => ({ kind: 'file', ref: { fileId: name, versionId: 'v' }, title: name }) as const;
/**
 * The second file opens in a new pane, `secondary`, which is then the active one.
 */
const two = openResource(openResource(initialResourceLayout(), file('a')), file('b'), { adjacentTo: 'primary' });
const withThird = (edge: 'right' | 'bottom') =>
  openResource(splitByHand(two, 'secondary', edge, 'third'), file('c'), { groupId: 'third' });

/** Panes by their widths; those behind in parentheses, and before the colon whose tabs stand above one. */
function drawn(layout: ResourceLayout, width: number): string {
  const { panes } = placePanes(layout, width);
  return [...panes]
    .toSorted(([one], [other]) => (one < other ? -1 : 1))
    .map(([id, { box, isBehind, tabsOf }]) => {
      // Panes appear by their first letter, widths in percent: `ps:100` is a full pane below the
      // tabs of both.
      const size = `${tabsOf.map((one) => one[0]).join('')}:${Math.round(box.width)}`;
      return isBehind ? `${id} (${size})` : `${id} ${size}`;
    })
    .join(', ');
}

// 900 px halve into the 450 needed for reading, 899 don't. At 750 px the least share is 240 / 750
// = 32 %, so two panes on the right take 64 and leave 36.
test.each<[string, ResourceLayout, number, string]>([
  ['with room both', two, 900, 'primary p:50, secondary s:50'],
  ['without it the active one, and the other behind it', two, 899, 'primary (ps:100), secondary :100'],
  ['the other way round', { ...two, activeGroupId: 'primary' }, 899, 'primary ps:100, secondary (:100)'],
  ['all that were put side by side', sideBySide(two), 540, 'primary p:50, secondary s:50'],
  [
    'what was put beside one, and the rest behind',
    withThird('right'),
    540,
    'primary (:100), secondary sp:50, third t:50',
  ],
  [
    'a pane that was halved twice as wide as it has to be',
    putBeside(withThird('right'), 'secondary', 'primary'),
    750,
    'primary p:36, secondary s:32, third t:32',
  ],
  [
    'of three side by side those that can be used',
    sideBySide(withThird('right')),
    540,
    'primary (:100), secondary sp:50, third t:50',
  ],
  ['panes one above the other', withThird('bottom'), 540, 'primary (:100), secondary sp:100, third t:100'],
])('%s', (_what, layout, width, expected) => expect(drawn(layout, width)).toBe(expected));
