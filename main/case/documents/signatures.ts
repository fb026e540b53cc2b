import type { RootContent } from 'mdast';
import { textOf } from '../../../common/markdown/text-of.ts';

/** A name, a farewell, a place, a date. */
const mostLinesBetween = 6;

/**
 * Whether somebody signs below this part of a text, with nothing between but a few words such as "Yours faithfully,". Whoever
 * finds a signature alone on a page doesn't know what was signed.
 */
export function isSignedBelow(nodes: readonly RootContent[], index: number): boolean {
  for (let at = index; at <= index + mostLinesBetween; at++) {
    const next = nodes[at + 1];
    const here = nodes[at]?.type;
    if (here !== 'paragraph' && here !== 'list') return false;
    if (isToSignIn(next)) return true;
    if (next?.type !== 'paragraph') return false;
    const text = textOf(next);
    if (signature.test(text) || isNameBelow(nodes, at + 1)) return true;
    if (text.length >= 40) return false;
  }
  return false;
}

const signature =
  /_{4}|^ *.{0,20}[（(](?:签字|签名|签章|盖章|公章)|^ *(?:具状人|起诉人|上诉人|答辩人|申请人|承诺人|委托人)[：:]/m;

/** Whether this is a table in which the parties sign beside each other. It stays on one page, so it can't be long. */
export function isToSignIn(node: RootContent | undefined): boolean {
  if (node?.type !== 'table' || node.children.length > 12) return false;
  const rows = node.children.map((row) => row.children.map(textOf).filter(Boolean));
  const text = rows.flat().join('\n');
  if (text.length > 600) return false;
  return signatureWords.test(text) || rows.some((row) => row.length > 0 && row.every(isToSign));
}

const signatureWords = /签字|签名|签章|盖章|\bsign(?:ed|ature)\b|\bby: ?_{3}/i;

/** A line on which somebody signs, without a word beside it. */
export function isToSign(line: string): boolean {
  return /^_{3,}$/.test(line.trim());
}

/** Whether this part of a text is the name below "Yours faithfully," which somebody signs above. */
export function isNameBelow(nodes: readonly RootContent[], index: number): boolean {
  const [before, node] = [nodes[index - 1], nodes[index]];
  if (before?.type !== 'paragraph' || node?.type !== 'paragraph') return false;
  return farewell.test(textOf(before).trim()) && textOf(node).search(/\n|$/) < 40;
}

const farewell =
  /^(?:yours (?:faithfully|sincerely|truly)|(?:kind |best |with )*regards|sincerely|respectfully submitted)[,.]?$/i;
