/**
 * Sorts identifiers, and times in their ISO form: by their characters alone, much faster than the order of a language,
 * which only names for readers need.
 */
export function compareTexts(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}
