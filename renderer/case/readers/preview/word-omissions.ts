import { drawShapes } from './word-shapes.ts';
import { beside, partOf } from './word-xml.ts';

/**
 * The renderer of Word documents leaves out the words in elements that it doesn't know: moved passages, merged names and
 * dates, rows and cells of a form, characters with their reading. Here they move into elements that it draws.
 */

const wrappings = ['fldSimple', 'customXml', 'smartTag', 'dir', 'bdo'];

/** Changes the XML of a document's text where it has to, and answers whether it did. */
export function makeDrawable(root: Element): boolean {
  const hasShapes = drawShapes(root);
  const named = (name: string) => [...root.getElementsByTagNameNS('*', name)];
  const wrapped = wrappings.flatMap(named);
  const forms = named('sdt').filter(({ parentElement }) => /^(tbl|tr|hyperlink)$/.test(parentElement!.localName));
  const rubies = named('ruby');
  const moved = [...named('moveTo'), ...named('moveFrom')];
  const deletedRows = named('trPr').filter((properties) => partOf(properties, 'del'));
  if ([wrapped, forms, rubies, moved, deletedRows].every(({ length }) => length === 0)) return hasShapes;

  for (const wrapping of wrapped) wrapping.replaceWith(...wrapping.children);
  for (const form of forms) form.replaceWith(...(partOf(form, 'sdtContent')?.children ?? []));
  for (const ruby of rubies) {
    ruby.replaceWith(...(partOf(ruby, 'rubyBase')?.getElementsByTagNameNS(ruby.namespaceURI, 't') ?? []));
  }
  for (const passage of moved) {
    const change = beside(passage, passage.localName === 'moveTo' ? 'ins' : 'del');
    change.append(...passage.children);
    passage.remove();
  }
  for (const { parentElement: row, namespaceURI } of deletedRows) {
    for (const run of [...row!.getElementsByTagNameNS(namespaceURI, 'r')]) {
      if (!run.closest('del')) beside(run, 'del').append(run);
    }
  }
  return true;
}
