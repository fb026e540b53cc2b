const MATCH = 'thread-find-match';
const ACTIVE = 'thread-find-active';

/** A text node of the page that was cut to mark words in it. */
interface CutText {
  whole: string;
  /** What the node itself still holds. */
  beginning: string;
  /** What follows it now: the marks and the text between them. */
  pieces: readonly ChildNode[];
}

/**
 * Marks a text wherever it stands in the list of a timeline. The text nodes there belong to the framework that draws the page
 * and goes on writing to them. So each of them stays in its place with the beginning of its text, and only the rest is
 * put into marks behind it.
 */
export class TextMarks {
  private readonly pane: Element;
  private readonly query: string;
  private readonly cut = new Map<Text, CutText>();
  private readonly ours = new WeakSet<Node>();
  private readonly observer: MutationObserver;

  /** `onChange` is told when the page has drawn something anew, in which words may wait to be marked. */
  constructor(pane: Element, query: string, onChange: () => void) {
    this.pane = pane;
    this.query = query;
    this.observer = new MutationObserver(() => {
      this.dropOutdated();
      onChange();
    });
    this.watch();
  }

  /** Marks what isn't marked yet, and answers all marks in the order of the text. */
  mark(): Element[] {
    const list = this.pane.querySelector('.timeline');
    if (!list) return [];
    this.observer.disconnect();
    const walker = document.createTreeWalker(list, NodeFilter.SHOW_TEXT);
    const unmarked: Text[] = [];
    while (walker.nextNode()) {
      const text = walker.currentNode as Text;
      // Nobody looks for what isn't seen.
      const isSeen = !text.parentElement!.classList.contains('visually-hidden');
      if (isSeen && !this.cut.has(text) && !this.ours.has(text)) unmarked.push(text);
    }
    for (const text of unmarked) this.markIn(text);
    this.watch();
    return [...list.querySelectorAll(`.${MATCH}, .${ACTIVE}`)];
  }

  /** Leaves the text as it was before. */
  clear(): void {
    this.observer.disconnect();
    this.dropOutdated();
    for (const [text, { whole, pieces }] of this.cut) {
      for (const piece of pieces) piece.remove();
      text.data = whole;
    }
    this.cut.clear();
  }

  private markIn(text: Text): void {
    const whole = text.data;
    const places = findOccurrences(whole, this.query);
    if (places.length === 0) return;
    const pieces: ChildNode[] = [];
    for (const [index, [start, end]] of places.entries()) {
      const mark = document.createElement('mark');
      mark.className = MATCH;
      mark.append(this.own(whole.slice(start, end)));
      pieces.push(mark);
      const between = whole.slice(end, places[index + 1]?.[0]);
      if (between) pieces.push(this.own(between));
    }
    const beginning = whole.slice(0, places[0]![0]);
    text.data = beginning;
    text.after(...pieces);
    this.cut.set(text, { whole, beginning, pieces });
  }

  private own(data: string): Text {
    const text = new Text(data);
    this.ours.add(text);
    return text;
  }

  /** The page wrote a new text or took the old one away: what was cut off from it is no longer true. */
  private dropOutdated(): void {
    for (const [text, { beginning, pieces }] of this.cut) {
      if (text.isConnected && text.data === beginning) continue;
      for (const piece of pieces) piece.remove();
      this.cut.delete(text);
    }
    this.observer.takeRecords();
  }

  private watch(): void {
    this.observer.observe(this.pane, { subtree: true, childList: true, characterData: true });
  }
}

export function setActiveMark(before: Element | undefined, after: Element | undefined): void {
  if (before) before.className = MATCH;
  if (after) after.className = ACTIVE;
}

/** Where the query stands in the text, whatever the case of either. The places never overlap. */
function findOccurrences(text: string, query: string): [start: number, end: number][] {
  const places: [number, number][] = [];
  const [folded, wanted] = [foldCase(text), foldCase(query)];
  for (let at = folded.indexOf(wanted); at >= 0; at = folded.indexOf(wanted, at + wanted.length)) {
    places.push([at, at + wanted.length]);
  }
  return places;
}

/** Lower-case letters that stand where the original ones stood: those that would grow ("İ") stay as they are. */
function foldCase(text: string): string {
  const lower = text.toLowerCase();
  if (lower.length === text.length) return lower;
  return Array.from(text, (letter) =>
    letter.toLowerCase().length === letter.length ? letter.toLowerCase() : letter,
  ).join('');
}
