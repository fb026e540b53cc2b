/*
 * Swaps each `altChunk` for plain paragraphs of one run and one text apiece, read from the part
 * that its id links to. The element goes even when nothing was found for it.
 */
import { insertedParagraphs } from '../../../../common/html-text.ts';
import { readLinked, takeTexts } from './word-texts.ts';
import { beside, valueOf } from './word-xml.ts';

/** Web systems put a whole page into an otherwise empty document: its paragraphs stand in its place, as agents read them. */
export async function putInserted(text: Element, bytes: Uint8Array, name: string): Promise<void> {
  // Copied first: the live list shrinks with each removal, and the loop would skip elements.
  for (const element of [...text.getElementsByTagNameNS('*', 'altChunk')]) {
    const part = await readLinked(bytes, name, valueOf(element, 'id') ?? '');
    for (const words of part ? await paragraphsOf(part) : []) {
      const paragraph = beside(element, 'p');
      const run = paragraph.appendChild(beside(element, 'r'));
      run.appendChild(beside(element, 't')).textContent = words;
    }
    element.remove();
  }
}

/**
 * A Word file gives the joined `t` texts of its first part alone; other types go to the shared
 * reader, whose missing answer counts as no paragraphs.
 */
async function paragraphsOf({ name, bytes }: { name: string; bytes: Uint8Array }): Promise<string[]> {
  if (!/\.docx$/i.test(name)) return insertedParagraphs(name, bytes) ?? [];
  const [text = ''] = (await takeTexts(bytes)).texts.values();
  const { documentElement } = new DOMParser().parseFromString(text, 'application/xml');
  return Array.from(documentElement.getElementsByTagNameNS('*', 'p'), (paragraph) =>
    Array.from(paragraph.getElementsByTagNameNS('*', 't'), ({ textContent }) => textContent).join(''),
  );
}
