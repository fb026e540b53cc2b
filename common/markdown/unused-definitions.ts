/*
 * Turns definitions that nothing usable refers to back into visible text. A first look over the
 * tree collects the identifiers in use, and a tree without definitions is left at once.
 * `showDefinitions` then makes two passes: the first replaces each definition that its caller
 * doesn't keep and notes its identifier, the second writes out the references to those
 * identifiers.
 */
import type { Definition, FootnoteDefinition, PhrasingContent, Root } from 'mdast';
import { SKIP, visit } from 'unist-util-visit';
import { isAddress } from './only-addresses.ts';
import { walk } from './walk.ts';

/**
 * "[证据1]: 租赁合同" is a line of the text. Markdown takes it for the address of a link, or for a footnote, and shows
 * nothing of it.
 */
export function remarkShowUnusedDefinitions() {
  return (tree: Root): void => {
    const used = new Set<string>();
    let hasDefinitions = false;
    // Uses are gathered before anything is changed, since a definition may stand before or after
    // what refers to it.
    walk(tree, (node) => {
      if (node.type === 'definition' || node.type === 'footnoteDefinition') hasDefinitions = true;
      else if ('identifier' in node) used.add(node.identifier);
    });
    if (!hasDefinitions) return;
    showDefinitions(tree, (node) => {
      // A footnote is kept as soon as it is used. A link's definition must also have an address
      // that passes `isAddress`.
      return used.has(node.identifier) && (node.type !== 'definition' || isAddress(node.url, node.label ?? ''));
    });
  };
}

/** Shows definitions, and what refers to them, as they were written, but for those that are `kept`. */
export function showDefinitions(tree: Root, isKept: (node: Definition | FootnoteDefinition) => boolean): void {
  const shown = new Set<string>();
  visit(tree, (node, index, parent) => {
    if ((node.type !== 'definition' && node.type !== 'footnoteDefinition') || isKept(node)) return;
    if (!parent || index === undefined) return;
    shown.add(node.identifier);
    // The label is as the writer typed it, whereas the parser normalises the identifier, for
    // instance its case.
    const name = node.label ?? node.identifier;
    if (node.type === 'definition') {
      const value = `[${name}]: ${node.url}${node.title ? ` "${node.title}"` : ''}`;
      parent.children[index] = { type: 'paragraph', children: [{ type: 'text', value }] };
      return;
    }
    // The mark goes into the first paragraph itself, so that "[^1]: " and the note's words share a
    // line.
    const [first] = node.children;
    if (first?.type === 'paragraph') first.children.unshift({ type: 'text', value: `[^${name}]: ` });
    parent.children.splice(index, 1, ...node.children);
  });
  if (shown.size === 0) return;
  visit(tree, ['linkReference', 'footnoteReference'], (node, index, parent) => {
    if (!parent || index === undefined || !('identifier' in node) || !shown.has(node.identifier)) return undefined;
    const written = referenceAsWritten(node as Reference);
    (parent.children as PhrasingContent[]).splice(index, 1, ...written);
    // Goes on with the sibling that followed the reference, now moved back by the pieces put in.
    return [SKIP, index + written.length];
  });
}

type Reference = Extract<PhrasingContent, { type: 'linkReference' | 'footnoteReference' }>;

function referenceAsWritten(node: Reference): PhrasingContent[] {
  const name = node.label ?? node.identifier;
  if (node.type === 'footnoteReference') return [{ type: 'text', value: `[^${name}]` }];
  // With the label "a", the three forms end as "[a]", "[a][]" and "[words][a]". The children stay
  // nodes, so emphasis within them survives.
  const end = { shortcut: ']', collapsed: '][]', full: `][${name}]` }[node.referenceType];
  return [{ type: 'text', value: '[' }, ...node.children, { type: 'text', value: end }];
}
