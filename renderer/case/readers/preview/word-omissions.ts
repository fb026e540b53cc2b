import { drawnFields, fieldCodes } from '../../../../common/field-codes.ts';
import { readableSigns } from '../../../../common/symbol-fonts.ts';
import { drawShapes } from './word-shapes.ts';
import { beside, partOf, valueOf } from './word-xml.ts';

/**
 * The renderer of Word documents leaves out the words in elements that it doesn't know: moved passages, merged names and
 * dates, rows and cells of a form, characters with their reading. Here they move into elements that it draws.
 */

const wrappings = ['fldSimple', 'customXml', 'smartTag', 'dir', 'bdo'];

/** Changes the XML of a document's text where it has to, and answers whether it did. */
export function makeDrawable(root: Element): boolean {
  const changes = [drawShapes(root), drawFields(root), drawSigns(root), drawLooks(root)];
  const hasChanged = changes.includes(true);
  const named = (name: string) => [...root.getElementsByTagNameNS('*', name)];
  const wrapped = wrappings.flatMap(named);
  const forms = named('sdt').filter(({ parentElement }) => /^(tbl|tr|hyperlink)$/.test(parentElement!.localName));
  const rubies = named('ruby');
  const moved = [...named('moveTo'), ...named('moveFrom')];
  const deletedRows = named('trPr').filter((properties) => partOf(properties, 'del'));
  if ([wrapped, forms, rubies, moved, deletedRows].every(({ length }) => length === 0)) return hasChanged;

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

/**
 * Of a field only its result is seen, and of the answers in older forms what was ticked or chosen. The renderer draws what
 * fields within a field's code result in, no answers, and nothing of a run that holds more than a mark.
 */
function drawFields(root: Element): boolean {
  const marks = [...root.getElementsByTagNameNS('*', 'fldChar')];
  if (marks.length === 0) return false;
  const texts = [...root.querySelectorAll('*')].filter(({ localName }) =>
    /^(t|tab|br|sym|fldChar|instrText)$/.test(localName),
  );
  const markOf = (part: Element) => (part.localName === 'fldChar' ? valueOf(part, 'fldCharType') : undefined);
  const signs = drawnFields(texts, markOf, (part) => (part.localName === 'instrText' ? part.textContent : ''));
  for (const [end, sign] of signs) beside(end, 't').textContent = sign;
  // The renderer needs the others to know what a field is.
  const codes = fieldCodes(
    texts.filter(({ localName }) => localName !== 'instrText'),
    markOf,
  );
  for (const code of codes) code.remove();
  const answers = marks.map((mark) => [mark, answerOf(partOf(mark, 'ffData'))] as const).filter(([, text]) => text);
  for (const [mark, text] of answers) beside(mark, 't').textContent = text!;
  const mixed = marks.filter(({ parentElement }) => parentElement && partOf(parentElement, 't'));
  for (const { parentElement } of mixed) {
    for (const part of [...(parentElement?.children ?? [])])
      if (/^(fldChar|instrText)$/.test(part.localName)) part.remove();
  }
  return codes.size + mixed.length + signs.size > 0;
}

function answerOf(form: Element | undefined): string | undefined {
  const value = (element: Element | undefined, name: string) => {
    const part = element && partOf(element, name);
    return part && (valueOf(part) ?? '');
  };
  const box = form && partOf(form, 'checkBox');
  if (box) return /^(0|false|off)$/.test(value(box, 'checked') ?? value(box, 'default') ?? '0') ? '☐' : '☒';
  const list = form && partOf(form, 'ddList');
  const entries = [...(list?.children ?? [])].filter(({ localName }) => localName === 'listEntry');
  return valueOf(entries[Number(value(list, 'result') ?? value(list, 'default') ?? 0)]);
}

/** Words drawn as a figure, such as "DRAFT" across the page, and those with two lines through them. */
function drawLooks(root: Element): boolean {
  const figures = [...root.getElementsByTagNameNS('*', 'textpath')];
  for (const figure of figures) {
    const picture = figure.closest('pict');
    if (picture) beside(picture, 't').textContent = figure.getAttribute('string');
  }
  const struck = [...root.getElementsByTagNameNS('*', 'dstrike')];
  for (const line of struck) {
    const one = beside(line, 'strike');
    for (const { namespaceURI, name, value } of line.attributes) one.setAttributeNS(namespaceURI, name, value);
    line.remove();
  }
  return figures.length + struck.length > 0;
}

/** Private characters, which only the symbol font itself can draw, and rarer signs for the end of a line and for tabs. */
function drawSigns(root: Element): boolean {
  let hasSigns = false;
  for (const text of root.getElementsByTagNameNS('*', 't')) {
    if (!/[\uf020-\uf0ff]/.test(text.textContent)) continue;
    const looks = partOf(text.parentElement!, 'rPr');
    const fonts = looks && partOf(looks, 'rFonts');
    text.textContent = readableSigns(text.textContent, valueOf(fonts, 'ascii'));
    hasSigns = true;
  }
  for (const [rare, usual] of [
    ['cr', 'br'],
    ['ptab', 'tab'],
  ] as const) {
    for (const sign of [...root.getElementsByTagNameNS('*', rare)]) {
      beside(sign, usual);
      sign.remove();
      hasSigns = true;
    }
  }
  return hasSigns;
}
