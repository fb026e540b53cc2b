import type { Nodes, PhrasingContent, Root } from 'mdast';
import { URL_SCHEME } from '../file-references.ts';
import { textOf } from './text-of.ts';
import { walk } from './walk.ts';

/** "已付款[1](2025年)" cites and goes on in brackets, and "[1]: 租赁合同" is a line: neither of them leads anywhere. */
export function isAddress(target: string, label: string): boolean {
  if (URL_SCHEME.test(target) || /^#|\.[a-z][a-z\d]{0,15}(?:[#:]\S*)?$/i.test(target)) return true;
  return /[\\/]/.test(target) && /\p{L}/u.test(label);
}

/** What has the form of a link and leads nowhere is shown as it was written. */
export function remarkOnlyAddresses() {
  return (tree: Root): void => {
    walk(tree, (parent) => {
      if (!('children' in parent) || !parent.children.some(leadsNowhere)) return;
      const children = parent.children as PhrasingContent[];
      parent.children = joinTexts(children.flatMap((child) => (leadsNowhere(child) ? asWritten(child) : child)));
    });
  };
}

type Link = Extract<PhrasingContent, { type: 'link' }>;

function leadsNowhere(node: Nodes): node is Link {
  return node.type === 'link' && !isAddress(node.url, textOf(node));
}

function asWritten({ children, url, title }: Link): PhrasingContent[] {
  const end = `](${url}${title ? ` "${title}"` : ''})`;
  return [{ type: 'text', value: '[' }, ...children, { type: 'text', value: end }];
}

/** Words are found and marked within one text only. */
function joinTexts(children: readonly PhrasingContent[]): PhrasingContent[] {
  const joined: PhrasingContent[] = [];
  for (const child of children) {
    const last = joined.at(-1);
    if (child.type === 'text' && last?.type === 'text') {
      joined[joined.length - 1] = { type: 'text', value: last.value + child.value };
    } else {
      joined.push(child);
    }
  }
  return joined;
}
