/**
 * Models write HTML into a paper for what Markdown has no sign for. Nobody would see it there as tags: a blank to be filled
 * in becomes a line, m<sup>2</sup> becomes m², a comment is for nobody, and of the rest the words stay. `\\<` is a plain sign.
 */
export function withoutTags(text: string): string {
  if (!text.includes('<')) return text;
  return text
    .split(codeOrComment)
    .map((part, index) => {
      if (index % 2 === 0) return plain(part);
      return part.startsWith('<!--') ? '' : part;
    })
    .join('');
}

/** Code is quoted as it is: whose page was copied is shown by its tags. */
const codeOrComment = /((?<![^\n]) *(?:`{3}|~{3})[^]*?(?:\n *(?:`{3}|~{3})|$)|`[^`\n]+`|(?<!\\)<!--[^]*?-->)/;

function plain(text: string): string {
  return text
    .replace(/(?<!\\)<u>((?:\s|_|&(?:nbsp|ensp|emsp);)*)<\/u>/gi, (_, blank: string) =>
      '_'.repeat(Math.max(8, blank.replace(/&\w+;/g, ' ').length)),
    )
    .replace(/(?<!\\)<(sup|sub)>([-+\d]+)<\/\1>/gi, (_, kind: string, number: string) => {
      const signs = kind.toLowerCase() === 'sup' ? '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻' : '₀₁₂₃₄₅₆₇₈₉₊₋';
      return number.replace(/./g, (sign) => signs['0123456789+-'.indexOf(sign)]!);
    })
    .replace(blockEnd, '\n\n')
    .replace(tag, '');
}

const attributes = String.raw`(?:\s+[\w-]+\s*=\s*(?:"[^"]*"|'[^']*'|[\w#%.-]+))*\s*`;
/** What stands behind it begins a new paragraph. */
const blockEnd = /(?<!\\)<\/(?:center|div|p)>(?=[^\S\n]*\S)/gi;
const tag = new RegExp(
  String.raw`(?<!\\)</?(?:b|big|center|div|em|font|i|ins|mark|p|small|span|strong|sub|sup|u)${attributes}>`,
  'gi',
);
