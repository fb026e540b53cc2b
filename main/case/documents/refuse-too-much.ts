import type { Block } from './block.ts';

const maxCharacters = 2_000_000;
/** Each passage is a record of its own; more than these are no text that anybody cites. */
const maxBlocks = 200_000;

export function refuseTooMuch(blocks: readonly Block[]): void {
  // The blanks between the cells of a table are no text.
  const characters = blocks.reduce((sum, { text }) => sum + text.replace(/ {2,}/g, ' ').length, 0);
  if (characters > maxCharacters || blocks.length > maxBlocks) {
    throw new Error('材料文字超过首版处理上限，请拆分后导入。');
  }
}
