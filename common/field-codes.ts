import { fraction } from './linear-formula.ts';
import { raiseNumbers } from './raised-numbers.ts';

/**
 * A Word field is written as what it is made from, then what it shows: { IF «F» = "F" "Ms" "Mr" } Ms. Fields stand within
 * the first part as well, with results that nobody sees.
 */

type FieldMark = 'begin' | 'separate' | 'end';

/** Of the parts of a text, in their order, those that no reader sees because a field is made from them. */
export function fieldCodes<Part>(parts: Iterable<Part>, markOf: (part: Part) => string | undefined): Set<Part> {
  const hidden = new Set<Part>();
  const open: Part[][] = [];
  /** Those of them whose results haven't begun. */
  const unshown: Part[][] = [];
  const begin = (codes: Part[]) => [open, unshown].forEach((fields) => fields.push(codes));
  const show = (codes: Part[] | undefined) => codes && unshown.at(-1) === codes && unshown.pop();
  for (const part of parts) {
    const mark = markOf(part) as FieldMark | undefined;
    if (mark === 'begin') begin([]);
    else if (mark === 'separate') show(open.at(-1));
    else if (mark === 'end') {
      const codes = open.pop() ?? [];
      show(codes);
      // One that never ends hides nothing: the rest of the document would be gone.
      for (const code of codes) hidden.add(code);
    } else unshown.at(-1)?.push(part);
  }
  return hidden;
}

/**
 * Signs that are put together from others, such as a tick in a box, are fields without a result: they are drawn from the code
 * alone. The text of each such field, by its last part.
 */
export function drawnFields<Part>(
  parts: Iterable<Part>,
  markOf: (part: Part) => string | undefined,
  codeOf: (part: Part) => string,
): Map<Part, string> {
  const texts = new Map<Part, string>();
  const open: { code: string; hasResult?: boolean }[] = [];
  for (const part of parts) {
    const mark = markOf(part) as FieldMark | undefined;
    const field = open.at(-1);
    if (mark === 'begin') open.push({ code: '' });
    else if (mark === 'separate' && field) field.hasResult = true;
    else if (mark === 'end') {
      const [, formula] = /^\s*eq\s+(.*)$/is.exec(field?.code ?? '') ?? [];
      if (formula !== undefined && !field?.hasResult) texts.set(part, readFormula(formula));
      open.pop();
    } else if (field) field.code += codeOf(part);
  }
  return texts;
}

/** `\o\ac(□,√)` draws its signs over each other, `\f(1,365)` is a fraction, `\s\up5(2)` stands higher. */
function readFormula(code: string): string {
  const innermost = /\\([a-z]+)(?:\s*\\[a-z]+\d*)*\s*\(([^()]*)\)/i;
  let text = code;
  for (let found = innermost.exec(text); found; found = innermost.exec(text)) {
    const [whole, name = '', content = ''] = found;
    const parts = content.split(/[,;，；]/).map((part) => part.trim());
    text =
      text.slice(0, found.index) + joined(name.toLowerCase(), parts, whole) + text.slice(found.index + whole.length);
  }
  return text.trim();
}

function joined(name: string, parts: readonly string[], whole: string): string {
  const [first = '', second = ''] = parts;
  if (name === 'f') return fraction(first, second);
  if (name === 's' && /\\up/i.test(whole)) return raiseNumbers(parts.join(''));
  if (name !== 'o') return parts.join('');
  const inside = parts.filter((part) => !/^[○〇◯□△◇]?$/.test(part)).join('');
  if (parts.includes('□')) return /^[√✓✔]$/.test(inside) ? '☑' : /^[×✕xX]$/.test(inside) ? '☒' : inside || '☐';
  const number = /^\d+$/.test(inside) ? Number(inside) : 0;
  if (number > 0 && number <= 20) return String.fromCharCode(0x245f + number);
  return parts.length > 1 && inside !== parts.join('') ? `(${inside})` : inside;
}
