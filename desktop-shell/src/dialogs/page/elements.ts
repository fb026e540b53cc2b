/**
 * Small builders for the page's DOM, with no state kept between calls. A property's value decides
 * its use: a function becomes a listener, a string or true an attribute, and false or undefined
 * leaves it out.
 */
type Properties = { [name: string]: string | boolean | undefined | ((event: Event) => void) };

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties = {},
  ...children: (Node | string | undefined)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    // The listener's event is the name without its first two letters: 'onclick' listens for
    // 'click'.
    if (typeof value === 'function') made.addEventListener(name.slice(2), value);
    else if (value === true) made.setAttribute(name, '');
    else if (typeof value === 'string') made.setAttribute(name, value);
  }
  // Left in, an undefined child would be appended as the text "undefined".
  made.append(...children.filter((child) => child !== undefined));
  return made;
}

const drawings = {
  folder:
    'M3 6a1.6 1.6 0 0 1 1.6-1.6h2.9a1.6 1.6 0 0 1 1.2.5l1.2 1.4h5.5A1.6 1.6 0 0 1 17 7.9v6.1a1.6 1.6 0 0 1-1.6 1.6H4.6A1.6 1.6 0 0 1 3 14Z',
  file: 'M5.7 3h5.6L15.3 7v8.4a1.6 1.6 0 0 1-1.6 1.6h-8a1.6 1.6 0 0 1-1.6-1.6V4.6A1.6 1.6 0 0 1 5.7 3ZM11.3 3v4h4M7 10.6h5.4M7 13.4h5.4',
  up: 'M10 15.8V4.6M5.2 9.3 10 4.5l4.8 4.8',
};

export function icon(name: keyof typeof drawings): SVGElement {
  // Only elements made in the SVG namespace are drawn as shapes.
  const made = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  made.setAttribute('class', 'icon');
  made.setAttribute('viewBox', '0 0 20 20');
  made.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', drawings[name]);
  made.append(path);
  return made;
}
