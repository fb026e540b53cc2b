import type { Anchor } from '../../common/case.ts';
import type { Translate } from './i18n.tsx';

const noteLabels = {
  脚注: 'Footnote {number}',
  尾注: 'Endnote {number}',
  批注: 'Comment {number}',
  页眉: 'Header {number}',
  页脚: 'Footer {number}',
  附件: 'Attached file {number}',
} as const;
const noted = new RegExp(`^(${Object.keys(noteLabels).join('|')}) (\\d+)(.*)$`);

/** Its text was read from a picture. A remark may stand beside words that say so, too. */
export const isRecognised = ({ label }: Pick<Anchor, 'label'>): boolean => / · OCR 待核对$/.test(label);

/** How readers of a document name one of its passages. */
export function sourceLabel(anchor: Pick<Anchor, 'page' | 'ordinal' | 'label'>, t: Translate): string {
  const [, note, number, more] = noted.exec(anchor.label) ?? [];
  if (number !== undefined) return t(noteLabels[note as keyof typeof noteLabels], { number }) + more;
  const place = anchor.page
    ? t('Page {number}', { number: anchor.page })
    : t('Passage {number}', { number: anchor.ordinal });
  if (isRecognised(anchor)) return `${place} · ${t('OCR needs review')}`;
  // Contracts are cited by the numbers that Word puts before their clauses.
  const [, clause] = / · (.+)$/.exec(anchor.label) ?? [];
  return clause === undefined ? place : `${place} · ${clause}`;
}

/** The same for a passage of which only the id and the stored label are known. They hold its number and its page. */
export function placeOf({ id, label }: Pick<Anchor, 'id' | 'label'>, t: Translate): string {
  const page = Number(/^第 (\d+) 页/.exec(label)?.[1]);
  return sourceLabel({ label, ordinal: Number(/\d+$/.exec(id)?.[0]), ...(page > 0 && { page }) }, t);
}
