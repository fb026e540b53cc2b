import type { Anchor } from '../../common/case.ts';
import type { Translate } from './i18n.tsx';

/** How readers of a document name one of its passages. */
export function sourceLabel(anchor: Pick<Anchor, 'page' | 'ordinal' | 'label'>, t: Translate): string {
  const [, note, number] = /^(脚注|尾注) (\d+)$/.exec(anchor.label) ?? [];
  if (number !== undefined) return t(note === '脚注' ? 'Footnote {number}' : 'Endnote {number}', { number });
  const place = anchor.page
    ? t('Page {number}', { number: anchor.page })
    : t('Passage {number}', { number: anchor.ordinal });
  if (anchor.label.includes('OCR')) return `${place} · ${t('OCR needs review')}`;
  // Contracts are cited by the numbers that Word puts before their clauses.
  const [, clause] = / · (.+)$/.exec(anchor.label) ?? [];
  return clause === undefined ? place : `${place} · ${clause}`;
}
