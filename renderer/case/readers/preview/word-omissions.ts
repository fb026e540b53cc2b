import { drawnFields, fieldCodes } from '../../../../common/field-codes.ts';
import { readableSigns } from '../../../../common/symbol-fonts.ts';
import type { WordStyles } from '../../../../common/word-styles.ts';
import { drawShapes } from './word-shapes.ts';
import { beside, partOf, treeOf, valueOf } from './word-xml.ts';

/**
 * The renderer of Word documents leaves out the words in elements that it doesn't know: moved passages, merged names and
 * dates, forms, characters with their reading. Here they move into elements that it draws.
 */

const wrappings = ['fldSimple', 'customXml', 'smartTag', 'dir', 'bdo'];

/** Changes the XML of a part that holds words. */
export function makeDrawable(root: Element, styles: WordStyles): void {
  drawShapes(root);
  drawFields(root);
  drawSigns(root);
  drawLooks(root);
  drawFormulas(root);
  lookByStyle(root, styles);
  const named = (name: string) => [...root.getElementsByTagNameNS('*', name)];
  for (const choice of named('AlternateContent')) {
    // The renderer itself chooses among those that stand directly in a run.
    if (choice.parentElement?.localName === 'r') continue;
    choice.replaceWith(...((partOf(choice, 'Fallback') ?? partOf(choice, 'Choice'))?.children ?? []));
  }
  for (const wrapping of wrappings.flatMap(named)) wrapping.replaceWith(...wrapping.children);
  for (const form of named('sdt')) form.replaceWith(...(partOf(form, 'sdtContent')?.children ?? []));
  for (const ruby of named('ruby')) {
    ruby.replaceWith(...(partOf(ruby, 'rubyBase')?.getElementsByTagNameNS(ruby.namespaceURI, 't') ?? []));
  }
  for (const passage of [...named('moveTo'), ...named('moveFrom')]) {
    const change = beside(passage, passage.localName === 'moveTo' ? 'ins' : 'del');
    change.append(...passage.children);
    passage.remove();
  }
  for (const { parentElement: row, namespaceURI } of named('trPr').filter((properties) => partOf(properties, 'del'))) {
    for (const run of [...row!.getElementsByTagNameNS(namespaceURI, 'r')]) {
      if (!run.closest('del')) beside(run, 'del').append(run);
    }
  }
}

/**
 * What a style hides or strikes out, a run may show again, as in some forms. In the renderer's own styles it couldn't: so the
 * runs themselves say it.
 */
function lookByStyle(root: Element, styles: WordStyles): void {
  for (const [look, name] of [
    ['isHidden', 'vanish'],
    ['isStruck', 'strike'],
  ] as const) {
    if (!styles.know(look)) continue;
    for (const run of root.getElementsByTagNameNS('*', 'r')) {
      const looks = partOf(run, 'rPr');
      if (looks && partOf(looks, name)) continue;
      const paragraph = run.closest('p');
      if (!styles.has(treeWith(looks), treeWith(paragraph && partOf(paragraph, 'pPr')), look)) continue;
      const make = (part: string) =>
        run.ownerDocument.createElementNS(run.namespaceURI, run.nodeName.replace(/r$/, part));
      const own = looks ?? make('rPr');
      own.append(make(name));
      if (!looks) run.prepend(own);
    }
  }
}

const treeWith = (part: Element | null | undefined) => ({
  name: '',
  attributes: {},
  children: part ? [treeOf(part)] : [],
});

/**
 * Of a field only its result is seen, and of the answers in older forms what was ticked or chosen. The renderer draws what
 * fields within a field's code result in, no answers, and nothing of a run that holds more than a mark.
 */
function drawFields(root: Element): void {
  const marks = [...root.getElementsByTagNameNS('*', 'fldChar')];
  if (marks.length === 0) return;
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
function drawLooks(root: Element): void {
  for (const figure of [...root.getElementsByTagNameNS('*', 'textpath')]) {
    const picture = figure.closest('pict');
    if (picture) beside(picture, 't').textContent = figure.getAttribute('string');
  }
  for (const line of [...root.getElementsByTagNameNS('*', 'dstrike')]) {
    const one = beside(line, 'strike');
    for (const { namespaceURI, name, value } of line.attributes) one.setAttributeNS(namespaceURI, name, value);
    line.remove();
  }
}

/** A letter with an index above and one below, and one with an accent. */
function drawFormulas(root: Element): void {
  for (const both of [...root.getElementsByTagNameNS('*', 'sSubSup')]) {
    const [letter, above] = [partOf(both, 'e'), partOf(both, 'sup')];
    if (!letter || !above) continue;
    const raised = beside(both, 'sSup');
    const base = beside(letter, 'e');
    base.append(beside(letter, 'sSub'));
    base.firstElementChild!.append(letter, ...[partOf(both, 'sub')].filter((part) => part !== undefined));
    raised.append(base, above);
    both.remove();
  }
  for (const accent of [...root.getElementsByTagNameNS('*', 'acc')]) {
    beside(accent, 'box').append(...accent.children);
    accent.remove();
  }
}

/** Private characters, which only the symbol font itself can draw, and rarer signs for the end of a line and for tabs. */
function drawSigns(root: Element): void {
  for (const text of root.getElementsByTagNameNS('*', 't')) {
    if (!/[\uf020-\uf0ff]/.test(text.textContent)) continue;
    const looks = partOf(text.parentElement!, 'rPr');
    const fonts = looks && partOf(looks, 'rFonts');
    text.textContent = readableSigns(text.textContent, valueOf(fonts, 'ascii'));
  }
  for (const [rare, usual] of [
    ['cr', 'br'],
    ['ptab', 'tab'],
  ] as const) {
    for (const sign of [...root.getElementsByTagNameNS('*', rare)]) {
      beside(sign, usual);
      sign.remove();
    }
  }
}
