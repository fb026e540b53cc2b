import { type HElement, parseAsync, renderDocument } from 'docx-preview';
import { ClauseNumbers } from '../../../../common/clause-numbers.ts';
import { WordStyles } from '../../../../common/word-styles.ts';
import { reasons, Unreadable } from './unreadable.ts';
import { baseFonts } from './word-fonts.ts';
import { leastHeight, styledLooks, takeLooks } from './word-looks.ts';
import { makeDrawable } from './word-omissions.ts';
import { markPageNumbers, numberPages, separateSections } from './word-pages.ts';
import { largestText } from './word-package.ts';
import { joinHalves, markHalves } from './word-halves.ts';
import { putInserted } from './word-inserted.ts';
import { placeDrawings, sheetOf } from './word-places.ts';
import { nameRoles, type PictureTexts, readPictureTexts, takeRole, type WordStyle } from './word-roles.ts';
import { heightsOfStyles, numberNotes, readableBullets, readableModel } from './word-signs.ts';
import { setTabs } from './word-tabs.ts';
import { parseText, takeTexts } from './word-texts.ts';
import { treeOf, valueOf } from './word-xml.ts';
import { holdBackEnd } from './word-turns.ts';

/** Nothing that a document brings along runs or is fetched. It stands in the frame too, whose sandbox allows no scripts. */
const policy = "default-src 'none'; img-src data: blob:; font-src data: blob:; style-src 'unsafe-inline'";

// The frame lets the grey of the pane shine through, so that it follows the theme.
const ownStyles = `
:root { --single: 1.15; color-scheme: light; background: transparent; overflow-anchor: none; scrollbar-width: thin; scrollbar-color: #8f94a3 transparent; }
:root:lang(zh) { --single: 1.3; }
body { margin: 0; }
body:not([data-fitted]), [hidden] { display: none !important; }
/* Outside the flow it scrolls as far as it is drawn, and not as far as it would be without its scale. */
.docx-wrapper { position: absolute; box-sizing: border-box; transform-origin: 0 0; align-items: safe center !important; padding: var(--ground, 16px) var(--ground, 16px) 0 !important; background: transparent !important; }
.docx-wrapper > section.docx { margin-bottom: 16px !important; box-shadow: none !important; }
/* The words too: numbered paragraphs begin left of their own box. */
html { forced-color-adjust: none; }
[data-citation], [data-citation] > span { background-color: #fff0b3 !important; }
.docx-comment-popover > span, .docx-comment-popover[data-citation] { display: block; }
.docx-comment-ref:focus + .docx-comment-popover { display: block; }
/* The renderer's sign is one that many machines have no font for. */
.docx-comment-ref { font-size: 0 !important; cursor: help; }
.docx-comment-ref::after { content: ''; display: inline-block; width: 10px; height: 8px; margin: 0 2px; border-radius: 3px 3px 3px 0; background: #b8862b; }
p span { line-height: ${leastHeight}; }
p { tab-size: var(--hanging, var(--tab)); }
/* A paragraph whose tabs lead to the end of the line: what stands between them is as wide as it is. */
p.spread { display: flex; text-indent: 0 !important; }
p.spread :is(span, a) { display: contents; }
p.spread span > span { display: block; flex: 1; min-width: 1em; }
p:is(.has-dots, .has-line) span > span { height: calc(0.5lh + 0.45em); margin: 0 2px; border-bottom: 1px solid; }
p.has-dots span > span { border: 0; background: radial-gradient(circle, currentcolor 0.7px, transparent 1.1px) 0 100% / 4px 3px repeat-x; }
/* As behind a tab, the text of a clause begins where its further lines do. */
p[class*='docx-num-']:before { display: inline-block; min-width: var(--hanging, 0); text-indent: 0; }
p[data-number]:before { content: attr(data-number) '\\a0' !important; }
[data-source] { color: #1d5fa8; cursor: pointer; }
ins { color: #1d6b3f; }
del { color: #a8323c; }
/* Where it was placed by hand it would cover the text, whose lines break elsewhere here. */
.text-box { box-sizing: border-box; max-width: 100%; margin: 4px 0; }
.text-box.has-line { padding: 4px 8px; border: 1px solid #8f94a3; }
.undrawn { display: inline-block; align-content: center; box-sizing: border-box; padding: 4px; overflow: hidden; border: 1px solid #d3d6de; color: #6b7080; font: 12px/1.3 sans-serif !important; text-align: center; }
.is-continued { text-indent: 0 !important; }
.is-continued:before { content: none !important; }
/* What no passage holds is not quoted either. */
del, .drawn-sign, .docx-comment-ref, .docx-comment-popover { user-select: none; }
.copied :is([data-citation], [data-citation] > span, [data-source]) { background-color: transparent !important; color: inherit; }
.as-written * { text-transform: none !important; }
::selection { background: #c7dcfb; }
`;

/** Small files may unpack to gigabytes; no document that people write comes near this. */
const maxTextBytes = 64 * 1024 * 1024;

/**
 * A Word document as a page for a frame, or for `word-print.ts`, which numbers its sheets itself. `undrawn` is said in the
 * place of a picture that no browser draws.
 */
export async function buildWordDocument(
  bytes: Uint8Array,
  undrawn: string,
  { isPrinted = false } = {},
): Promise<string> {
  if (largestText(bytes) > maxTextBytes) throw new Unreadable(reasons.tooMuchMemory);
  const options = {
    renderAltChunks: false,
    renderChanges: true,
    renderComments: true,
    useBase64URL: true,
    keepOrigin: true,
    // The printer breaks them where they end.
    ignoreLastRenderedPageBreak: isPrinted,
    h: createOutsidePage,
  };
  // What is wrong with a damaged package is told below.
  const { frame, texts } = await takeTexts(bytes).catch(() => ({ frame: bytes, texts: new Map<string, string>() }));
  const word = await parseAsync(frame, options).catch((cause: unknown) => {
    // How Word begins old documents and locked ones, which aren't the package of parts that all others are.
    const isLockedOrOld = bytes[0] === 0xd0 && bytes[1] === 0xcf;
    throw new Unreadable(isLockedOrOld ? reasons.lockedOrOld : reasons.damaged, cause);
  });
  const { documentPart } = word;
  const [styleTree, listTree] = [word.stylesPart, word.numberingPart].map((part: KeptPart | undefined) =>
    part?._xmlDocument ? treeOf(part._xmlDocument.documentElement) : undefined,
  );
  const styles = new WordStyles(styleTree);
  const pictures: PictureTexts = new Map();
  let sheet: ReturnType<typeof sheetOf>;
  for (const part of word.parts as TextPart[]) {
    const name = part.path.replace(/^\//, '');
    const xml = texts.get(name);
    if (xml === undefined) continue;
    const text = parseText(xml);
    if (text.querySelector('parsererror')) throw new Unreadable(reasons.damaged);
    await putInserted(text, bytes, name);
    const isEdge = /^(hdr|ftr)$/.test(text.localName);
    if (isEdge) markPageNumbers(text);
    makeDrawable(text, styles);
    // The text itself comes first.
    if (part === documentPart) {
      readPictureTexts(text, pictures);
      sheet = sheetOf(text);
    }
    if (isEdge && sheet) placeDrawings(text, sheet);
    part.parseXml(text);
  }
  const allStyles: RendererStyle[] = word.stylesPart?.styles ?? [];
  for (const style of allStyles) {
    // The style for words that goes with one for paragraphs would cover it, where a program has changed only that.
    style.linked = null;
    // What a style hides or strikes out is marked in the text.
    for (const { values } of style.styles) {
      delete values['display'];
      if (values['text-decoration'] === 'line-through') delete values['text-decoration'];
    }
  }
  for (const { rootElement } of word.parts) if (rootElement) setTabs(rootElement, allStyles);
  setTabs(documentPart.body, allStyles);
  separateSections(documentPart.body);
  markHalves(documentPart.body);
  nameRoles(documentPart.body, allStyles, new ClauseNumbers(listTree, styles), pictures);
  const besides = [word.footnotesPart?.notes, word.endnotesPart?.notes, word.commentsPart?.comments];
  for (const element of besides.flat()) if (element) nameParents(element);
  const notes = readableModel(documentPart.body, heightsOfStyles(word.stylesPart?._xmlDocument));
  // The package names its parts with a slash before them, and the renderer looks for most of them without.
  const types: { partName?: string }[] = word.contentTypes;
  types.push(...types.map((type) => ({ ...type, partName: type.partName?.slice(1) ?? '' })));
  const nodes = await renderDocument(word, options);

  const body = inert.createElement('body');
  const sheets: string[] = [];
  for (const node of nodes) {
    if (node.nodeName === 'STYLE') sheets.push(node.textContent ?? '');
    else body.append(node);
  }
  sanitise(body);
  namePictures(body, undrawn);
  keepParagraphsWhole(body);
  joinHalves(body);
  numberNotes(body, notes);
  if (!isPrinted) numberPages(body, word.extendedPropsPart?.props?.pages ?? 0);
  const language = languageOf(body.textContent, word.stylesPart?._xmlDocument);
  if (!isPrinted) holdBackEnd(body);
  // A style can't end early, whatever a font is called.
  const east = word.themePart?._xmlDocument.querySelector('minorFont > font[script=Hans]')?.getAttribute('typeface');
  const { defaultTabStop } = word.settingsPart?.settings ?? {};
  const tab = `:root { --tab: ${/^[\d.]+pt$/.test(defaultTabStop) ? defaultTabStop : '36pt'}; }`;
  const css = [baseFonts(east), tab, ...sheets.map(styledLooks), ownStyles]
    .map((text) => `<style>${readableBullets(text).replaceAll('</', '<\\/')}</style>`)
    .join('');
  return (
    `<!doctype html><html lang="${language}"><head><meta charset="utf-8">` +
    `<meta http-equiv="Content-Security-Policy" content="${policy}">${css}</head>` +
    `<body>${body.innerHTML}</body></html>`
  );
}

interface KeptPart {
  _xmlDocument?: Document;
}

/** A part of the renderer's model that holds words. */
interface TextPart {
  path: string;
  parseXml: (root: Element) => void;
}

interface RendererStyle extends WordStyle {
  linked?: string | null;
  styles: { values: Record<string, string> }[];
}

interface ModelElement {
  parent?: ModelElement;
  children?: ModelElement[];
}

/** The renderer does so for the text alone, and a formula in a note asks for it. */
function nameParents(element: ModelElement): void {
  for (const child of element.children ?? []) {
    child.parent = element;
    nameParents(child);
  }
}

/** Chinese signs have their place in the line from the language, and are read aloud in it. */
function languageOf(text: string, styles: Document | undefined): string {
  const told = styles?.getElementsByTagNameNS('*', 'lang')[0];
  const tell = (name: string) => valueOf(told, name) ?? '';
  const isTag = (tag: string) => /^[a-z]{2,3}(-[a-z\d]+)*$/i.test(tag);
  if (!/\p{Script=Han}/u.test(text)) return isTag(tell('val')) ? tell('val') : 'en';
  if (/[\u3041-\u30ff]/.test(text)) return 'ja';
  return /^zh/i.test(tell('eastAsia')) && isTag(tell('eastAsia')) ? tell('eastAsia') : 'zh-CN';
}

/** A document that is never shown: pictures made in it aren't loaded, and handlers don't run. */
const inert = document.implementation.createHTMLDocument();

/** How the renderer makes its elements. Signs that no passage holds get a name. */
function createOutsidePage(element: HElement | Node | string): Node {
  if (typeof element === 'string') return inert.createTextNode(element);
  if (element instanceof Node) return element;
  const { ns, tagName, className, style, lang, children = [], ...properties } = element;
  const [first] = children;
  // Only signs of its own making come as bare texts: a note's number, and a letter that a symbol font draws otherwise.
  const isOwnSign = typeof first === 'string' && (tagName === 'sup' || (tagName === 'span' && style));
  if (tagName === '#comment') return inert.createComment(typeof first === 'string' ? first : '');
  const made =
    tagName === '#fragment'
      ? inert.createDocumentFragment()
      : ns
        ? inert.createElementNS(ns, tagName)
        : inert.createElement(tagName);
  if (made instanceof Element) {
    const looks = className?.includes('role:') ? takeRole(made, className) : className;
    const names = [looks, isOwnSign && 'drawn-sign'].filter(Boolean).join(' ');
    if (names) made.setAttribute('class', names);
    if (typeof style === 'string') made.setAttribute('style', style);
    else if (style) takeLooks(made as HTMLElement, style);
    for (const [name, value] of Object.entries(properties)) if (value !== undefined) Reflect.set(made, name, value);
  }
  for (const child of children) made.appendChild(createOutsidePage(child));
  // Word names the language of Latin letters, whatever a run says.
  if (lang && made instanceof HTMLElement && !/\p{Script=Han}/u.test(made.textContent)) made.lang = lang;
  return made;
}

/** Leaves what is read and looked at. Links become plain text. */
export function sanitise(body: Element): void {
  for (const element of body.querySelectorAll('script, iframe, object, embed')) element.remove();
  for (const element of body.querySelectorAll('*')) {
    for (const { name, localName, value } of [...element.attributes]) {
      // Seals and letterheads of older files are drawn by an `image` whose `href` holds the picture.
      const isPicture = value.startsWith('data:image/') && element.localName !== 'a';
      const leadsAway = (localName === 'href' || localName === 'src') && !isPicture;
      if (leadsAway || name.toLowerCase().startsWith('on')) element.removeAttribute(name);
    }
  }
}

/** What the renderer makes of a date that is missing or can't be read. */
const undated = [0, Number.NaN].map((time) => new Date(time).toLocaleString());

/**
 * The frame reads its page from text, and there a paragraph ends before every block in it: what stands behind a picture or
 * a comment would belong to none, and no citation would find it. A text box stands behind its paragraph.
 */
function keepParagraphsWhole(body: Element): void {
  for (const words of [...body.querySelectorAll('foreignObject')].toReversed()) openBox(words);
  for (const block of body.querySelectorAll('p div, .docx-comment-popover p')) {
    const inline = inert.createElement('span');
    for (const { name, value } of block.attributes) inline.setAttribute(name, value);
    inline.append(...block.childNodes);
    block.replaceWith(inline);
  }
  for (const date of body.querySelectorAll('.docx-comment-date')) {
    if (undated.includes(date.textContent)) date.remove();
  }
  for (const sign of body.querySelectorAll<HTMLElement>('.docx-comment-ref')) {
    // What stands in the box is heard where its sign has the focus.
    const said = Array.from(sign.nextElementSibling?.children ?? [], ({ textContent }) => textContent);
    Object.assign(sign, { tabIndex: 0, role: 'note', ariaLabel: said.join(' ') });
  }
}

/** Drawn as a picture it would cut off the words that have no room in it. */
function openBox(words: Element): void {
  const picture = words.closest('svg');
  const paragraph = picture?.closest('p');
  if (!picture || !paragraph) return;
  const box = inert.createElement('div');
  const { width, height } = picture.style;
  box.className = picture.querySelector('[stroke]') ? 'text-box has-line' : 'text-box';
  Object.assign(box.style, { width, minHeight: height });
  if (/mso-position-horizontal: *center/.test(picture.getAttribute('style') ?? '')) box.style.marginInline = 'auto';
  box.append(...words.childNodes);
  paragraph.after(box);
  words.remove();
  if (!picture.querySelector('image, foreignObject')) picture.remove();
}

/** Logos and charts in the formats of Windows, which no browser draws. */
function namePictures(body: Element, undrawn: string): void {
  for (const picture of body.querySelectorAll<HTMLImageElement>('img')) {
    if (!/^data:image\/(x-)?[ew]mf/i.test(picture.getAttribute('src') ?? '')) continue;
    const place = inert.createElement('span');
    place.className = 'undrawn drawn-sign';
    place.textContent = picture.alt || undrawn;
    Object.assign(place.style, { width: picture.style.width, height: picture.style.height });
    picture.replaceWith(place);
  }
}
