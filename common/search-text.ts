/** Han, kana and the signs and wide forms that stand among them. */
const chinese =
  '[\\u2e80-\\u312f\\u3190-\\u33ff\\u3400-\\u4dbf\\u4e00-\\u9fff\\uf900-\\ufaff\\ufe30-\\ufe4f\\uff00-\\uffef]';
const besideChinese = new RegExp(`(?<=${chinese})\\s+|\\s+(?=${chinese})`, 'g');

/**
 * A text as it is compared when somebody searches: without letter case, and without the white space that has no meaning.
 * Printed Chinese breaks its lines inside words, and programs set gaps between it and numbers; a blank between other
 * words counts as one, whatever it is made of.
 *
 * Both sides are given this form: `searchForm(passage).includes(searchForm(words))`.
 */
export function searchForm(text: string): string {
  return text.toLowerCase().replace(besideChinese, '').replace(/\s+/g, ' ').trim();
}
