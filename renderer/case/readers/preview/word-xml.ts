import type { WordElement } from '../../../../common/word-elements.ts';

/** Whatever prefix a document gives to Word's own elements and their values. */

export function partOf(element: Element, name: string): Element | undefined {
  return [...element.children].find(({ localName }) => localName === name);
}

export function valueOf(element: Element | undefined, name = 'val'): string | undefined {
  return [...(element?.attributes ?? [])].find(({ localName }) => localName === name)?.value;
}

/** As the rules read it that the window shares with the program. */
export function treeOf(element: Element): WordElement {
  const attributes = Array.from(element.attributes, ({ localName, value }) => [`w:${localName}`, value]);
  return {
    name: element.localName,
    attributes: Object.fromEntries(attributes),
    children: Array.from(element.children, treeOf),
  };
}

/** A new element of the same kind, before this one. */
export function beside(element: Element, name: string): Element {
  const { ownerDocument, namespaceURI, prefix } = element;
  const made = ownerDocument.createElementNS(namespaceURI, prefix ? `${prefix}:${name}` : name);
  element.before(made);
  return made;
}
