import type { WordStyle } from './word-roles.ts';

/** Where tabs lead: the renderer draws each as one wide blank. */

export interface TabStop {
  position?: string | null;
  leader?: string | null;
  style?: string | null;
}

interface WordElement {
  type?: string;
  text?: string;
  className?: string;
  styleName?: string;
  tabs?: readonly TabStop[];
  cssStyle?: Record<string, string>;
  children?: WordElement[];
}

/** Below text, a header or a footer. */
export function setTabs(root: WordElement, styles: readonly WordStyle[]): void {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const stopsOf = (name: string | null | undefined, depth = 0): readonly TabStop[] => {
    const style = byId.get(name ?? '');
    if (!style || depth > 20) return [];
    return style.paragraphProps?.tabs ?? stopsOf(style.basedOn, depth + 1);
  };
  const visit = (element: WordElement) => {
    if (element.type === 'paragraph') setStops(element, element.tabs ?? stopsOf(element.styleName));
    for (const child of element.children ?? []) visit(child);
  };
  visit(root);
}

function setStops(paragraph: WordElement, given: readonly TabStop[]): void {
  const tabs = find(paragraph, 'tab');
  if (tabs.length === 0) return;
  const stops = given.filter(({ style }) => style !== 'clear');
  const isBlank = ({ leader }: TabStop) => !leader || leader === 'none';
  const leadsToEnd = (stop: TabStop | undefined) =>
    stop !== undefined && (['right', 'end', 'center'].includes(stop.style ?? '') || !isBlank(stop));
  const last = stops[tabs.length - 1] ?? stops.at(-1);
  if (leadsToEnd(last) && find(paragraph, 'break').length === 0) {
    // What stands between them shares out the line, as in a header or a table of contents.
    const leader = isBlank(last!) ? '' : last!.leader === 'underscore' ? ' has-line' : ' has-dots';
    paragraph.className = `${paragraph.className ?? ''} spread${leader}`.trim();
    for (const [index, tab] of tabs.entries()) if (!leadsToEnd(stops[index] ?? last)) become(tab, '\u2003');
    return;
  }
  for (const tab of tabs) become(tab, '\t');
  const [first] = stops;
  const { 'text-indent': indent = '', 'margin-inline-start': start = '0pt' } = paragraph.cssStyle ?? {};
  // The text of a hanging paragraph is the first place that a tab leads to.
  if (!first?.position || indent.startsWith('-')) return;
  paragraph.cssStyle = { ...paragraph.cssStyle, 'tab-size': `calc(${first.position} - ${start})` };
}

function become(tab: WordElement, text: string): void {
  tab.type = 'text';
  tab.text = text;
}

function find(element: WordElement, type: string): WordElement[] {
  return (element.children ?? []).flatMap((child) => (child.type === type ? [child] : find(child, type)));
}
