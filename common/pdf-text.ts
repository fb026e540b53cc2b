/**
 * Text as a PDF's author wrote it. Many PDFs name the look of a character and not the character: 方 comes back as the
 * radical ⽅, which no search for a quotation would find. The case's passages and the page's text layer both need this.
 */
export function repairRadicals(text: string): string {
  return text.replace(/[\u0080-\u009f\u2e81-\u2ef3\u2f00-\u2fd5\u3b35\ufe10-\ufe19\ufe30-\ufe44]/g, (character) => {
    // Windows' own numbers for quotation marks and dashes: without them "£500–600" is £500600.
    if (character < '\u00a0') return windows[character.charCodeAt(0) - 0x80]!;
    if (character === '\u2f3e') return '户';
    if (character === '\u3b35') return '胶';
    const upright = uprightSigns[character];
    if (upright !== undefined) return upright;
    // NFKC for the whole text would also turn ，（）： into their Latin counterparts.
    if (character >= '\u2f00') return character.normalize('NFKC');
    return supplement[character.charCodeAt(0) - 0x2e81] ?? character;
  });
}

const windows = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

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
