import type { Root } from 'mdast';
import type { Parser, Processor } from 'unified';
import { visit } from 'unist-util-visit';

/**
 * Signs that Markdown would take for its own, and characters that no text may hold, which stand for them while it is read:
 * "2025. 4. 18 到货" begins with a year, not with the number of a list, a line of underscores is where somebody signs, and
 * "+ 利息 5,580" adds something.
 */
const standIns = { '.': '\ufdd0', ')': '\ufdd1', _: '\ufdd2', '+': '\ufdd3' } as const;
const signs = /^[ \t>]*(?:\d{4,}([.)])(?=[ \t])|(_)(?=[ \t]*_[ \t]*_[ \t_]*$))|^\+(?=[ \t].*\d)/gm;
const meant = Object.fromEntries(Object.entries(standIns).map(([sign, standIn]) => [standIn, sign]));

export function remarkKeepPlainSigns(this: Processor): void {
  const parse = this.parser as Parser<Root>;
  this.parser = (text, file) => {
    const read = text.replace(signs, (line) => line.slice(0, -1) + standIns[line.at(-1) as keyof typeof standIns]);
    const tree = parse(read, file);
    if (read !== text) visit(tree, showSigns);
    return tree;
  };
}

/** In words, code and addresses alike. */
function showSigns(node: object): void {
  for (const [name, value] of Object.entries(node)) {
    if (typeof value !== 'string' || name === 'type') continue;
    Object.assign(node, { [name]: value.replace(/[\ufdd0-\ufdd3]/g, (standIn) => meant[standIn]!) });
  }
}
