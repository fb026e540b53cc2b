/** In pixels: as much of a paper's margin stays beside its words. */
const leastMargin = 12;
/** The ground on both sides of a sheet that has room. */
const ground = 48;
const scrollBar = 12;

interface Sheet {
  style: CSSStyleDeclaration;
  width: number;
  left: number;
  right: number;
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
  const beyond = first ? beyondText(page, first) : { left: 0, right: 0 };
  const keptOf = ({ left, right }: Sheet) => ({
    left: Math.min(left, leastMargin + beyond.left),
    right: Math.min(right, leastMargin + beyond.right),
  });

  const fit = (wrapped: HTMLElement, { width, left, right }: Sheet, kept: { left: number; right: number }) => {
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
  const { width, paddingLeft, paddingRight } = getComputedStyle(section);
  const [paper = 0, left = 0, right = 0] = [width, paddingLeft, paddingRight].map((size) => Number.parseFloat(size));
  return { style: section.style, width: paper, left, right };
}

/** Width and margins become smaller by the same, so that the lines between them stay as they are. */
function takeMargins({ style, width, left, right }: Sheet, kept: { left: number; right: number }, share: number): void {
  if (!(width > 0)) return;
  const [fromLeft, fromRight] = [share * (left - kept.left), share * (right - kept.right)];
  style.width = `${width - fromLeft - fromRight}px`;
  style.paddingLeft = `${left - fromLeft}px`;
  style.paddingRight = `${right - fromRight}px`;
}

/** How far anything stands out of the text into the margins: hanging numbers, wide tables, letterheads. */
function beyondText(page: Document, sheet: Sheet): { left: number; right: number } {
  const room = sheet.width - sheet.left - sheet.right;
  const beyond = { left: 0, right: 0 };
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
  }
  return beyond;
}

const sum = (sizes: readonly number[]) => sizes.reduce((whole, size) => whole + size, 0);
