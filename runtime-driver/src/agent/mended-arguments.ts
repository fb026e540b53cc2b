interface Part {
  type?: unknown;
  properties?: Readonly<Record<string, Part>>;
  required?: readonly string[];
  items?: Part;
}

/**
 * What a careless model meant: many write each number, list or choice as a text, and an empty value for all that they
 * leave out. They do so every time, so telling them helps little. Whether it fits now is for the caller to find out.
 */
export function mended(value: unknown, schema: Part): unknown {
  const { type, properties = {}, required = [], items } = schema;
  const isUnread = typeof value === 'string' && typeof type === 'string' && type !== 'string';
  const read = isUnread ? parsedOr(value) : value;
  if (type === 'array' && Array.isArray(read)) return items ? read.map((item) => mended(item, items)) : read;
  if (type !== 'object' || typeof read !== 'object' || read === null || Array.isArray(read)) return read;
  const fields = Object.entries(read as Record<string, unknown>).flatMap(([name, field]) => {
    const part = Object.hasOwn(properties, name) ? properties[name] : undefined;
    if (!part) return [[name, field] as const];
    return field === null && !required.includes(name) ? [] : [[name, mended(field, part)] as const];
  });
  return Object.fromEntries(fields);
}

function parsedOr(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return text;
  }
}
