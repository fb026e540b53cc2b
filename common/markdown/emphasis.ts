import { attention } from 'micromark-core-commonmark';
import type { Code, Construct, State } from 'micromark-util-types';
import type { Processor } from 'unified';

/**
 * Emphasis as lawyers' papers need it. The usual rules know words with blanks around them, and take the signs of sums,
 * of lines to write on and of letters that were hidden for emphasis: "1,200*12*0.5" would be shown as "1,200120.5".
 */
export function remarkEmphasis(this: Processor): void {
  const data = this.data();
  // Markup is text, and what stands between it isn't. Clauses "(a)" stand some blanks further in than clause 3.1, and aren't
  // code. A line of hyphens below others is a line, and doesn't make a heading of them.
  const disable = { null: ['htmlFlow', 'htmlText', 'codeIndented', 'setextUnderline'] };
  const text = { 42: construct, 95: construct };
  (data.micromarkExtensions ??= []).push({ text, insideSpan: { null: [construct] }, disable });
}

const construct: Construct = {
  name: 'emphasis',
  ...(attention.resolveAll && { resolveAll: attention.resolveAll }),
  tokenize(effects, ok) {
    const before = characterOf(this.previous);
    let sign = '';
    return start;

    function start(code: Code): State {
      sign = characterOf(code);
      effects.enter('attentionSequence');
      return inside(code) as State;
    }

    function inside(code: Code): State | undefined {
      if (characterOf(code) === sign) {
        effects.consume(code);
        return inside;
      }
      const token = effects.exit('attentionSequence');
      const run = sign.repeat(token.end.offset - token.start.offset);
      const after = characterOf(code);
      token._open = mayOpen(run, before, after);
      token._close = mayClose(run, before, after);
      return ok(code);
    }
  },
};

/** Line endings have negative codes. */
function characterOf(code: Code): string {
  return code === null || code < 0 ? '' : String.fromCharCode(code);
}

const wordEnd = /[\p{L}\p{N}\p{Pe}\p{Pf}%‰\u3300-\u33ff]/u;
const wordStart = /[\p{L}\p{N}]/u;
/** What may stand inside of an underscore. In Chinese papers it is always a line to write on. */
const firstSign = /(?!\p{Script=Han})[\p{L}\p{N}"'“‘([*`$£€]/u;
const lastSign = /(?!\p{Script=Han})[\p{L}\p{N}"'”’)\]*`%.!?]/u;

export function mayOpen(run: string, before: string, after: string): boolean {
  if (!/^(?:\*{1,3}|__?)$/.test(run) || !/\S/.test(after)) return false;
  if (run.startsWith('_')) return !wordStart.test(before) && firstSign.test(after);
  // `(1+5%)*2*(3+4)` is a product, and `单价*数量*税率` another one.
  if (run === '*') return !wordEnd.test(before);
  return !isBetweenFigures(before, after) && !(before === ')' && /\d/.test(after));
}

function mayClose(run: string, before: string, after: string): boolean {
  if (!/^(?:\*{1,3}|__?)$/.test(run)) return false;
  if (run.startsWith('_')) return lastSign.test(before) && !wordStart.test(after);
  if (run === '*') return /\S/.test(before) && !wordStart.test(after);
  // Some write `**甲方： **张三`.
  return before !== '' && (/\S/.test(before) || /\S/.test(after)) && !isBetweenFigures(before, after);
}

/** `1.05**3` is a power, and `A**23` a number plate of which two letters are hidden. */
function isBetweenFigures(before: string, after: string): boolean {
  return (/[\d%]/.test(before) && /[a-z\d]/i.test(after)) || (/[a-z\d%]/i.test(before) && /\d/.test(after));
}
