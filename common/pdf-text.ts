/**
 * A sign of a PDF as its author wrote it. Many PDFs name the look of a character and not the character: 方 comes back as the
 * radical ⽅, which no search for a quotation would find. Others name both: a Mac's "⼩小" is one 小.
 */
export function writtenSign(sign: string): string {
  const text = Array.from(sign, writtenLetter).join('').trim();
  const [first = '', second, third] = text;
  return second === first && third === undefined && isWide(first) ? first : text;
}

/** Chinese, Japanese and Korean signs, which are as wide as two others. */
export const isWide = (text: string): boolean =>
  text >= '\u2e80' && /^[\u2e80-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uff60]|^[\ud840-\ud8bf]/.test(text);

/** Stands for a letter that its font doesn't name. */
export const unnamedSign = '\ufffd';

function writtenLetter(letter: string): string {
  // The font gives a number of its own instead. Some of these are blanks.
  if (letter < ' ') return letter.trim() && unnamedSign;
  if (letter < '\u0080') return letter;
  // Windows' own numbers for quotation marks and dashes: without them "£500–600" is £500600.
  if (letter < '\u00a0') return windows[letter.charCodeAt(0) - 0x80]!;
  if (letter === '\u2f3e') return '户';
  if (letter === '\u3b35') return '胶';
  const upright = uprightSigns[letter];
  if (upright !== undefined) return upright;
  if (letter >= '\u2e81' && letter <= '\u2ef3') return supplement[letter.charCodeAt(0) - 0x2e81] ?? letter;
  // For other signs this would go too far: ，（）： have Latin counterparts.
  return looks.test(letter) ? letter.normalize('NFKC') : letter;
}

/** Radicals, ligatures such as "ﬁ", and the forms that Hebrew and Arabic letters take in words. */
const looks = /[\u2f00-\u2fd5\u00b5\u037e\u0eb3\u2126\ufb00-\ufdff\ufe70-\ufefc]/;

const windows = '€\ufffd‚ƒ„…†‡ˆ‰Š‹Œ\ufffdŽ\ufffd\ufffd‘’“”•–—˜™š›œ\ufffdžŸ';

/** Stands before what somebody remarked on a page. Remarks come after the page's own text, and are drawn in no line. */
export const remarkSign = '✎ ';

/** Vertical text has punctuation of its own, which a search for the usual one would miss. */
const vertical = '︐︑︒︓︔︕︖︗︘︙︰︱︲︳︴︵︶︷︸︹︺︻︼︽︾︿﹀﹁﹂﹃﹄';
const upright = '，、。：；！？〖〗…‥—–＿＿（）｛｝〔〕【】《》〈〉「」『』';
const uprightSigns = Object.fromEntries(Array.from(vertical, (sign, index) => [sign, upright[index]!]));

/** What stands for each of the radicals from U+2E81 on, which have no such relation in Unicode itself. */
const supplement = Array.from(
  '厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣尢𡯂巳幺彑彐忄心扌攵⺚旡日月歺母民氵氺灬爫爫丬牛犭王𤴔罒示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉𦥑艹艹艹虎衤覀西见角𧢲讠贝𧾷车辶辶辶邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟',
);
