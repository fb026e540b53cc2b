/** Numbers the blocks of a document that can be cited. The ids are the citation ids of the whole system. */
export function anchors<Block extends { text: string }>(
  documentId: string,
  blocks: readonly Block[],
): (Block & { id: string; documentId: string; ordinal: number })[] {
  return blocks
    .filter((block) => block.text.trim() !== '')
    .map((block, index) => ({ ...block, id: `${documentId}-${index + 1}`, documentId, ordinal: index + 1 }));
}
