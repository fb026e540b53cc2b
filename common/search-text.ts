import { lowerNumbers } from './raised-numbers.ts';

/** Han, kana and the signs and wide forms that stand among them. */
const chinese =
  '[\\u2e80-\\u312f\\u3190-\\u33ff\\u3400-\\u4dbf\\u4e00-\\u9fff\\uf900-\\ufaff\\ufe30-\\ufe4f\\uff00-\\uffef]';
const besideChinese = new RegExp(`(?<=${chinese}) | (?=${chinese})`, 'g');

const hyphen = /\u00ad|[-\u2010\u2011](?<=\p{L}.) ?(?=\p{L})/gu;

/**
 * A text as it is compared when somebody searches: without letter case, and without the white space that has no meaning.
 * Printed Chinese breaks its lines inside words, and programs set gaps between it and numbers; a blank between other
 * words counts as one, whatever it is made of, and none beside brackets and commas. A hyphen may be there only because a
 * line ended. Quotation marks, wide signs and letters, and raised numbers are as whoever typed them had them.
 *
 * Both sides are given this form: `searchForm(passage).includes(searchForm(words))`.
 */
export function searchForm(text: string): string {
  // First, since some files are padded with endless blanks, and every rule below would look at them again and again.
  const even = text.replace(/\s+/g, ' ');
  // Most passages have none of these, and a large case has a hundred thousand passages.
  const typed = /[\u0300-\u036f\u00ad²³¹⁰⁴-⁹\u2010\u2011‘’“”！-～(),:;?!-]/.test(even) ? asTyped(even) : even;
  return typed.toLowerCase().replace(besideChinese, '').trim();
}

function asTyped(text: string): string {
  return lowerNumbers(text)
    .normalize('NFC')
    .replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/ ?([(),:;?!]) ?/g, '$1')
    .replace(hyphen, '')
    .replace(/ {2,}/g, ' ')
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"');
}
