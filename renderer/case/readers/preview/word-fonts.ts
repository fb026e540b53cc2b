/**
 * Word has one font for Latin letters and another for Chinese ones, and a style may name only one of them. The renderer
 * makes one list of both, which takes the place of the whole list that was there before.
 */

const eastAsian =
  /[\u2e80-\u9fff\uac00-\ud7af]|^["']?(N?Sim(Sun|Hei)|Kai(Ti|u)|FangSong|DengXian|YouYuan|LiSu|ST(Song|Zhong|Kai|Fang|Xi|Hei)|Songti|Heiti|Kaiti|PingFang|P?MingLiU|Microsoft (YaHei|JhengHei)|MS P?(Mincho|Gothic)|Yu (Mincho|Gothic)|Meiryo|Malgun|Batang|Gulim|Noto (Sans|Serif) (CJK|[ST]C)|Source Han)/i;

/** Few machines have all of the fonts that Chinese documents name. These look alike. */
const likenesses = `
  --song: SimSun, "Songti SC", STSong, "Noto Serif CJK SC", "Source Han Serif SC", serif;
  --hei: SimHei, "Heiti SC", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", "Source Han Sans SC", sans-serif;
  --kai: KaiTi, "Kaiti SC", STKaiti, var(--song);
  --fang: FangSong, STFangsong, var(--song);`;

/** Stands before the styles of the document. `east` is the font of its theme. */
export function baseFonts(east: string | undefined): string {
  const name = east?.replace(/["'\\;{}<]/g, '');
  return `.docx-wrapper { ${likenesses}
  --latin: "Times New Roman"; --east: ${name ? withLikeness(`"${name}"`) : 'var(--song)'}; }`;
}

const known = new Map<string, { latin: string; east: string }>();

function partsOf(fonts: string): { latin: string; east: string } {
  let parts = known.get(fonts);
  if (!parts) {
    const names = fonts.split(/,\s*/);
    const isEast = (name: string) => eastAsian.test(name);
    parts = {
      latin: names
        .filter((name) => !isEast(name))
        .map(withLatinLikeness)
        .join(', '),
      east: names.filter(isEast).map(withLikeness).join(', '),
    };
    if (known.size > 500) known.clear();
    known.set(fonts, parts);
  }
  return parts;
}

/** What a `font-family` becomes: the font that isn't named stays the one around it. */
export function bothFonts(fonts: string): string {
  const { latin, east } = partsOf(fonts);
  return `${latin || 'var(--latin)'}, ${east || 'var(--east)'}`;
}

/** The same in a style sheet, whose styles are what stands around a text. */
export function styledFonts(css: string): string {
  if (css.startsWith('@font-face')) return css;
  // The fonts of the theme have names of their own.
  const themed = css.replace(
    /(--docx-\w+-font: )([^;]+);/g,
    (_, name: string, font: string) => `${name}${withLatinLikeness(font)};`,
  );
  return themed.replace(/(?<![\w-])font-family: ([^;]+);/g, (_, fonts: string) => {
    const { latin, east } = partsOf(fonts);
    return `${latin && `--latin: ${latin}; `}${east && `--east: ${east}; `}font-family: ${bothFonts(fonts)};`;
  });
}

/** Without these, a letter whose font is missing is drawn in the Chinese one, with quotation marks as broad as a character. */
function withLatinLikeness(name: string): string {
  const isSans =
    /sans|arial|helvetica|calibri|carlito|aptos|verdana|tahoma|segoe|trebuchet|univers|gothic|gill|franklin|lato|roboto|futura/i;
  if (name.startsWith('var(')) return name;
  if (/courier|consol|mono/i.test(name)) return `${name}, "Courier New", "Liberation Mono", Courier`;
  if (isSans.test(name)) return `${name}, Arial, "Liberation Sans", Helvetica`;
  return `${name}, "Times New Roman", "Liberation Serif", Times`;
}

function withLikeness(name: string): string {
  if (/黑|雅|等线|圆|hei|gothic|deng|yahei|sans|pingfang|meiryo|gulim|malgun/i.test(name)) return `${name}, var(--hei)`;
  if (/楷|kai/i.test(name)) return `${name}, var(--kai)`;
  return `${name}, ${/仿|fang/i.test(name) ? 'var(--fang)' : 'var(--song)'}`;
}
