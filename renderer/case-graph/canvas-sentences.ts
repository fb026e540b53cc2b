/*
 * Supplies the sentences that React Flow gives to screen readers, in Chinese or English; keys left
 * out here keep the library's own wording. The message about a move is a function, because it
 * needs the direction and the rounded position.
 */
import type { AriaLabelConfig } from '@xyflow/react';

/**
 * React Flow names the direction in English; a word not listed here is dropped from the Chinese
 * sentence.
 */
const directions: Readonly<Record<string, string>> = { up: '上', down: '下', left: '左', right: '右' };

/** What the canvas tells those who don't see it. */
export function canvasSentences(zh: boolean): Partial<AriaLabelConfig> {
  return {
    'node.a11yDescription.default': zh
      ? '按回车键查看详情，选中后用方向键移动。'
      : 'Press Enter for details. Once selected, the arrow keys move it.',
    'node.a11yDescription.keyboardDisabled': zh ? '按回车键查看详情。' : 'Press Enter for details.',
    'node.a11yDescription.ariaLiveMessage': ({ direction, x, y }) =>
      zh
        ? `已向${directions[direction] ?? ''}移动，新位置：${Math.round(x)}，${Math.round(y)}`
        : `Moved ${direction}. New position: ${Math.round(x)}, ${Math.round(y)}`,
    'edge.a11yDescription.default': zh ? '按回车键查看关系。' : 'Press Enter for the relationship.',
    'handle.ariaLabel': zh ? '拖动以建立关系' : 'Drag to add a relationship',
  };
}
