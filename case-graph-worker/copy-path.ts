/** Where the copy of a database lies. */
export const copyOf = (path: string) => `${path}.copy`;
