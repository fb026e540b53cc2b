import { Marked, Renderer } from 'marked';
import { columnWidths } from './column-widths.ts';

/**
 * The Markdown of results, as both exports read it. Each rule keeps something of legal text that the usual ones would
 * damage.
 */
export const markdown = new Marked({
  tokenizer: {
    emStrong(source, _, previous) {
      // `**甲方：**张三` is bold, though no blank follows.
      const strong = /^(\*{2,3})([^*]+)\1/.exec(source);
      if (strong) {
        const text = strong[2]!;
        return { type: 'strong', raw: strong[0], text, tokens: this.lexer.inlineTokens(text) };
      }
      // `716,000*0.05%*30` is a sum, and `签名：____日期：____` has lines to write on.
      const emphasis = /^\*([^\s*](?:[^*]*[^\s*])?)\*(?![\p{L}\p{N}*])/u.exec(source);
      if (!emphasis || /[\p{L}\p{N}]/u.test(previous ?? '')) return undefined;
      const text = emphasis[1]!;
      return { type: 'em', raw: emphasis[0], text, tokens: this.lexer.inlineTokens(text) };
    },
    // `100~200元，押金300~400元` strikes nothing out.
    del: (source) => (source.startsWith('~~') ? false : undefined),
    // A line `[1]: 租赁合同第三条` is text.
    def: () => undefined,
    // A line of underscores is where somebody signs.
    hr: (source) => (source.trimStart().startsWith('_') ? undefined : false),
    // `已付款[1](2025年)` cites and goes on in brackets.
    link: (source) => (/^!?\[[^\]]*\]\(<?[a-z][a-z-]+:/i.test(source) ? false : undefined),
  },
  renderer: {
    // The text is escaped already.
    codespan: ({ text }) => `<code>${text}</code>`,
    code: ({ text }) => `<pre>${text}</pre>`,
    // A printed page leads nowhere and fetches nothing.
    link({ tokens }) {
      return this.parser.parseInline(tokens);
    },
    image: ({ text }) => text,
    paragraph(token) {
      const paragraph = Renderer.prototype.paragraph.call(this, token);
      // Bold as a whole, it stands above something, like a heading.
      const isHeadline = token.tokens.every(({ type }) => type === 'strong');
      return isHeadline ? paragraph.replace('<p>', '<p class="headline">') : paragraph;
    },
    checkbox: ({ checked }) => (checked ? '☑ ' : '☐ '),
    // Cells are as wide as their longest word, which may be an address.
    tablecell(token) {
      const cell = Renderer.prototype.tablecell.call(this, token);
      return cell.replace(/[!-%'-:=?-~]{20}/g, '$&<wbr>');
    },
    table(token) {
      const texts = [token.header, ...token.rows].map((row) => row.map(({ text }) => text.replaceAll(lineBreak, '\n')));
      const columns = columnWidths(texts, 47, 1.5).map((part) => `<col style="width: ${(part * 100).toFixed(1)}%">`);
      return Renderer.prototype.table.call(this, token).replace('<table>', `<table>${columns.join('')}`);
    },
  },
});

/** A line break where Markdown has none, as in a table's cell. */
export const lineBreak = '\u2028';

const blanks: Readonly<Record<string, string>> = { nbsp: '\u00a0', ensp: '\u2002', emsp: '\u2003' };

/** To be applied first: what models write into Markdown, and what they mean by it. Other HTML shows as text. */
export function asMeant(text: string): string {
  return (
    text
      .replace(/<br *\/?>/gi, lineBreak)
      .replace(/&(nbsp|ensp|emsp);/g, (_, name: string) => blanks[name]!)
      // `2025. 4. 18 到货` begins with a year, not with the number of a list.
      .replace(/^( *\d{4,})(?=[.)] )/gm, '$1\\')
  );
}

/** Markdown that shows this text as it stands: a quoted "5. 付款" must not become the first item of a list. */
export function verbatim(text: string): string {
  return text
    .replace(/[\\*`~|]/g, '\\$&')
    .replaceAll('](', ']\\(')
    .replace(/^[ \t]*(?=#|>|[-+=])/gm, '\\')
    .replace(/^[ \t]*(\d+)(?=[.)])/gm, '$1\\');
}
