/*
 * Draws a button for each place, which passes its path to `open`, and marks those whose path is
 * the folder shown.
 */
import type { Place } from '../folders.ts';
import { element, icon } from './elements.ts';
import type { FileSettings } from './settings.ts';

/** The user's own folders and those that were chosen last. */
export function createPlaces({ places, texts }: FileSettings, open: (path: string) => void) {
  // Compared by identity below, so the heading stands once, before the first recent place, and not
  // at all without one.
  const firstRecent = places.find((place) => place.id === 'recent');
  // A recent place is named by its last part that isn't empty: '/home/work/' gives 'work'. A root
  // like '/' has none and keeps its path.
  const labelOf = ({ id, path }: Place) =>
    id === 'recent' ? (path.split(/[/\\]/).findLast((part) => part !== '') ?? path) : texts[id];
  const rows = places.flatMap((place) => [
    place === firstRecent ? element('p', { class: 'menu-heading' }, texts.recent) : undefined,
    element(
      'button',
      { type: 'button', class: 'row', 'data-path': place.path, title: place.path, onclick: () => open(place.path) },
      icon('folder'),
      element('span', { class: 'one-line' }, labelOf(place)),
    ),
  ]);
  const list = element('nav', { class: 'file-dialog-places', 'aria-label': texts.places }, ...rows);

  function markCurrent(path: string) {
    for (const place of list.querySelectorAll<HTMLElement>('[data-path]')) {
      if (place.dataset['path'] === path) place.setAttribute('aria-current', 'true');
      else place.removeAttribute('aria-current');
    }
  }
  return { list, markCurrent };
}
