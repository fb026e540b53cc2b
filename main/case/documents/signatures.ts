import type { RootContent } from 'mdast';
import { textOf } from '../../../common/markdown/text-of.ts';

/**
 * Whether somebody signs below this part of a text, with nothing between but a few words such as "Yours faithfully,". Whoever
 * finds a signature alone on a page doesn't know what was signed.
 */
export function isSignedBelow(nodes: readonly RootContent[], index: number): boolean {
  const next = nodes[index + 1];
  const here = nodes[index]?.type;
  if ((here !== 'paragraph' && here !== 'list') || next?.type !== 'paragraph') return false;
  const text = textOf(next);
  return /_{4}/.test(text) || (text.length < 40 && isSignedBelow(nodes, index + 1));
}

/** A line on which somebody signs, without a word beside it. */
export function isToSign(line: string): boolean {
  return /^_{3,}$/.test(line.trim());
}
