/** In pixels: as much of a paper's margin stays beside its words, and above those that it begins with. */
const leastMargin = 12;
const leastAbove = 24;
/** The ground on both sides of a sheet that has room. */
const ground = 48;
const scrollBar = 12;

interface Margins {
  left: number;
  right: number;
  top: number;
}

interface Sheet extends Margins {
  style: CSSStyleDeclaration;
  width: number;
}

/**
 * Fits the sheets to their frame. Where it is narrower than they are, the ground around them gives way first, then the
 * paper's margins, and only then the letters become smaller. The lines keep their width and so their words: a new line
 * break would lay out the whole document anew, which takes a long one more than a second.
 */
export function fitWidth(frame: HTMLElement, page: Document): () => void {
  const wrapper = page.querySelector<HTMLElement>('.docx-wrapper');
  const sheets = Array.from(wrapper?.querySelectorAll('section') ?? [], sheetOf);
  const [first] = sheets;
  const beyond = first ? beyondText(page, first) : { left: 0, right: 0, top: 0 };
  const above = leastAbove + beyond.top + heightOfHeader(page.querySelector('section:first-of-type > header'));
  const keptOf = (sheet: Sheet): Margins => ({
    left: Math.min(sheet.left, leastMargin + beyond.left),
    right: Math.min(sheet.right, leastMargin + beyond.right),
    // Where a document is opened its first words count; between two sheets the margins tell where a page ends.
    top: sheet === first ? Math.min(sheet.top, above) : sheet.top,
  });

  const fit = (wrapped: HTMLElement, { width, left, right }: Sheet, kept: Margins) => {
    const room = frame.clientWidth - scrollBar;
    const least = width - left - right + kept.left + kept.right;
    const hasRoom = room >= width + ground;
    const scale = hasRoom ? Math.min(1.3, room / (width + ground)) : Math.min(1, room / least);
    // Other than `zoom` it lays out nothing anew.
    wrapped.style.scale = String(scale);
    wrapped.style.width = `${100 / scale}%`;
    wrapped.style.setProperty('--ground', hasRoom ? '16px' : '0px');
    return width > least ? Math.min(1, Math.max(0, width - room / scale) / (width - least)) : 0;
  };
  let shownShare = 0;
  return () => {
    // Nothing can be measured while the pane is hidden.
    if (!wrapper || frame.clientWidth === 0) return;
    const scroller = page.scrollingElement;
    const place = scroller?.scrollTop ? scroller.scrollTop / scroller.scrollHeight : 0;
    if (first && first.width > 0) {
      const share = fit(wrapper, first, keptOf(first));
      if (share !== shownShare) for (const sheet of sheets) takeMargins(sheet, keptOf(sheet), share);
      shownShare = share;
    }
    page.body.dataset['fitted'] = 'true';
    // What is read stays in view when another document opens beside it.
    if (scroller && place > 0) scroller.scrollTop = place * scroller.scrollHeight;
  };
}

function sheetOf(section: HTMLElement): Sheet {
  const { width, paddingLeft, paddingRight, paddingTop } = getComputedStyle(section);
  const sizes = [width, paddingLeft, paddingRight, paddingTop].map((size) => Number.parseFloat(size));
  const [paper = 0, left = 0, right = 0, top = 0] = sizes;
  return { style: section.style, width: paper, left, right, top };
}

/** Width and margins become smaller by the same, so that the lines between them stay as they are. */
function takeMargins({ style, width, left, right, top }: Sheet, kept: Margins, share: number): void {
  if (!(width > 0)) return;
  const [fromLeft, fromRight] = [share * (left - kept.left), share * (right - kept.right)];
  style.width = `${width - fromLeft - fromRight}px`;
  style.paddingLeft = `${left - fromLeft}px`;
  style.paddingRight = `${right - fromRight}px`;
  style.paddingTop = `${top - share * (top - kept.top)}px`;
}

/** From the top of a page header down to the text. */
function heightOfHeader(header: Element | null): number {
  if (!header || (header.textContent.trim() === '' && !header.querySelector('img, svg'))) return 0;
  return Math.max(0, -Number.parseFloat(getComputedStyle(header).marginTop));
}

/** How far anything stands out of the text into the margins: hanging numbers, wide tables, letterheads. */
function beyondText(page: Document, sheet: Sheet): Margins {
  const room = sheet.width - sheet.left - sheet.right;
  const beyond = { left: 0, right: 0, top: 0 };
  const seen = new Set<string>();
  // A wide schedule lies on a sheet of its own size, which has other room.
  const sheets = Array.from(page.querySelectorAll('section'));
  const alike = new Set<Element | null>(sheets.filter((section) => sheetOf(section).width === sheet.width));
  const blocks = 'section > * > p, section > * > table, section > * > p [style*="position"], section > * > p img';
  for (const block of page.querySelectorAll<HTMLElement>(blocks)) {
    if (!alike.has(block.closest('section'))) continue;
    // Thousands of paragraphs look alike.
    const look = `${block.localName} ${block.className} ${block.getAttribute('style') ?? ''}`;
    if (block.localName !== 'table' && seen.has(look)) continue;
    seen.add(look);
    const style = getComputedStyle(block);
    const size = (name: string) => Number.parseFloat(style.getPropertyValue(name)) || 0;
    const start = size('margin-left') + size('left') + Math.min(0, size('text-indent'));
    const columns = block.querySelectorAll<HTMLElement>(':scope > colgroup > col');
    const width = Array.from(columns, (column) => Number.parseFloat(getComputedStyle(column).width) || 0);
    const end = block.localName === 'p' ? 0 : start + Math.max(size('width'), sum(width));
    beyond.left = Math.max(beyond.left, -start);
    beyond.right = Math.max(beyond.right, end - room);
    beyond.top = Math.max(beyond.top, -size('top'));
  }
  return beyond;
}

const sum = (sizes: readonly number[]) => sizes.reduce((whole, size) => whole + size, 0);
