/** An element of a Word file, from whatever reader of XML, and what is asked of it everywhere. */
export interface WordElement {
  readonly name: string;
  /** By their names with the prefix that Word gives them: `w:val`. */
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: readonly (WordElement | string)[];
}

export function child<One extends WordElement>(element: One | undefined, name: string): One | undefined {
  return element?.children.find((part) => typeof part === 'object' && part.name === name) as One | undefined;
}

export function childrenOf<One extends WordElement>(element: One | undefined, name?: string): One[] {
  const children = (element?.children ?? []) as readonly (One | string)[];
  return children.filter((part) => typeof part === 'object').filter((part) => name === undefined || part.name === name);
}

export function valueOf(element: WordElement | undefined): string | undefined {
  return element?.attributes['w:val'];
}

/** A property that is there counts as set, unless it says otherwise. */
export function isOn(element: WordElement | undefined): boolean | undefined {
  return element && !/^(0|false|off)$/.test(valueOf(element) ?? '');
}
