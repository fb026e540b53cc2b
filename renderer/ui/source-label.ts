import type { Anchor } from '../../common/case.ts';
import type { Translate } from './i18n.tsx';

/** How readers of a document name one of its passages. */
export function sourceLabel(anchor: Pick<Anchor, 'page' | 'ordinal' | 'label'>, t: Translate): string {
  const place = anchor.page
    ? t('Page {number}', { number: anchor.page })
    : t('Passage {number}', { number: anchor.ordinal });
  return anchor.label.includes('OCR') ? `${place} · ${t('OCR needs review')}` : place;
}
