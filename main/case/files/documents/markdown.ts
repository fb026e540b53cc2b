import { Marked } from 'marked';

/**
 * The Markdown of results, as both exports read it. Each rule keeps something of Chinese legal text that the usual ones
 * would damage.
 */
export const markdown = new Marked({
  tokenizer: {
    // `**甲方：**张三` is bold, though no blank follows.
    emStrong(source) {
      const span = /^\*\*([^*]+)\*\*/.exec(source);
      if (!span) return false;
      return { type: 'strong', raw: span[0], text: span[1]!, tokens: this.lexer.inlineTokens(span[1]!) };
    },
    // `100~200元，押金300~400元` strikes nothing out.
    del: (source) => (source.startsWith('~~') ? false : undefined),
    // A line `[1]: 租赁合同第三条` is text.
    def: () => undefined,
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
  },
});
