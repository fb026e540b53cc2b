/** Whatever prefix a document gives to Word's own elements and their values. */

export function partOf(element: Element, name: string): Element | undefined {
  return [...element.children].find(({ localName }) => localName === name);
}

export function valueOf(element: Element | undefined, name = 'val'): string | undefined {
  return [...(element?.attributes ?? [])].find(({ localName }) => localName === name)?.value;
}

/** A new element of the same kind, before this one. */
export function beside(element: Element, name: string): Element {
  const { ownerDocument, namespaceURI, prefix } = element;
  const made = ownerDocument.createElementNS(namespaceURI, prefix ? `${prefix}:${name}` : name);
  element.before(made);
  return made;
}
