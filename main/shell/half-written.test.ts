/*
 * Opens two windows on one store of half-written words and checks who is told of a change, and
 * what becomes of a change based on outdated words.
 */
import { expect, test, vi } from 'vitest';
import { openDesktop } from './testing/open-desktop.ts';

test('a window hears what others write in the places that it has read, and the program keeps it', async () => {
  const { desktop, open } = await openDesktop();
  const [one, other] = [await open(), await open()];
  // Both windows share this mock, so a single call proves that the writer itself heard nothing.
  const heard = vi.fn();
  other.app.onHalfWrittenChanged(heard);
  one.app.onHalfWrittenChanged(heard);
  await other.app.readHalfWritten('workpapers:a');
  // Nobody has read this place. Written first, its news would show up among the calls if it were
  // sent.
  await one.app.changeHalfWritten('workpapers:b', { new: { text: 'Elsewhere' } }, 0);
  await one.app.changeHalfWritten('workpapers:a', { new: { text: 'Who pays?' } }, 0);
  const news = expect.objectContaining({ words: { new: { text: 'Who pays?' } } });
  await vi.waitFor(() => expect(heard.mock.calls).toEqual([[{ place: 'workpapers:a', news }]]));
  // What was written over words that a window has not seen is refused, and answered with those.
  const refused = await other.app.changeHalfWritten('workpapers:a', { new: { text: 'Who paid?' } }, 0);
  // The other window still named 0, though the first one's change had already moved the place on.
  expect(refused).toMatchObject({ isTaken: false, words: { new: { text: 'Who pays?' } } });
  expect((await desktop.store.halfWritten.read('workpapers:a')).words).toEqual({ new: { text: 'Who pays?' } });
});
