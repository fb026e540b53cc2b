/**
 * Numbers the blocks of a document that can be cited, on from those that have their numbers. The ids are the citation ids
 * of the whole system.
 */
export function anchors<Block extends { text: string }>(
  documentId: string,
  blocks: readonly Block[],
  numbered = 0,
): (Block & { id: string; documentId: string; ordinal: number })[] {
  return blocks
    .filter((block) => block.text.trim() !== '')
    .map((block, index) => {
      const ordinal = numbered + index + 1;
      return { ...block, id: `${documentId}-${ordinal}`, documentId, ordinal };
    });
}
