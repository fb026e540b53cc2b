import type { AppLanguage } from '../../common/state.ts';

/** What is read out as a whole, by its label or else by all that stands in it. */
const WHOLES = 'button, a, img, input, [role=tab], [role=treeitem], [role=option], .textLayer';
/** The lines of a PDF, widgets that write their own elements, and what is edited in the page. */
const LEFT_ALONE = '.textLayer *, .xterm, [contenteditable], svg, script, style';
/** Tells the language of the longest text. */
const ENOUGH = 400;

/** Whose voice can read the words: Chinese ones know Latin words, and English ones no characters. */
function languageOf(text: string): AppLanguage | undefined {
  const beginning = text.slice(0, ENOUGH);
  const chinese = beginning.match(/\p{Script=Han}/gu)?.length ?? 0;
  const latin = beginning.match(/\p{Script=Latin}{2,}/gu)?.length ?? 0;
  if (chinese + latin === 0) return undefined;
  return chinese >= latin ? 'zh-CN' : 'en';
}

/**
 * Papers, names and answers are often in another language than the window. Screen readers choose their voice by `lang`,
 * so every text in the page that differs from what stands around it is given its own. Answers what ends this.
 */
export function markLanguages(root: HTMLElement): () => void {
  const observer = new MutationObserver((changes) => {
    const changed = new Set<Element>();
    for (const { target, type, addedNodes } of changes) {
      const element = target instanceof Element ? target : target.parentElement;
      if (!element?.isConnected || element.closest(LEFT_ALONE)) continue;
      // What stands in a whole may have a language of its own.
      changed.add(element.closest(WHOLES) ?? element).add(element);
      if (type === 'childList')
        for (const node of addedNodes) if (node instanceof Element && node.isConnected) mark(node, true);
    }
    for (const element of changed) mark(element, false);
  });
  mark(root, true);
  observer.observe(root, { childList: true, characterData: true, subtree: true, attributeFilter: ['aria-label'] });
  return () => observer.disconnect();
}

function mark(element: Element, isNew: boolean): void {
  if (element.matches(LEFT_ALONE)) return;
  // What stands in an element is told apart from its language.
  if (!giveLanguage(element) && !isNew) return;
  for (const child of element.children) mark(child, true);
}

/** Answers whether it had another one before. */
function giveLanguage(element: Element): boolean {
  if (!(element instanceof HTMLElement)) return false;
  const own = languageOf(wordsOf(element));
  const around = element.parentElement?.closest<HTMLElement>('[lang]')?.lang;
  const lang = own === undefined || own === around ? '' : own;
  if (element.lang === lang) return false;
  if (lang) element.lang = lang;
  else element.removeAttribute('lang');
  return true;
}

function wordsOf(element: HTMLElement): string {
  if (element.matches(WHOLES)) return element.ariaLabel ?? element.textContent;
  let words = '';
  for (const node of element.childNodes) {
    if (node instanceof Text && words.length < ENOUGH) words += node.data.slice(0, ENOUGH);
  }
  return words;
}
