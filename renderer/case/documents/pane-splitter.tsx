/*
 * Draws the draggable line of one split and turns pointer and arrow key movements into a new ratio
 * for it. It holds no ratio itself: `onResize` gets the split's id and the wanted ratio, and the
 * line moves once the parent passes a changed `node`. `bounds` is the box the split divides, in
 * percent of the parent element.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import { useLabels } from '../../ui/i18n.tsx';
import { maximumRatio, minimumRatio, type Box, type PaneSplit } from './split-tree.ts';

interface PaneSplitterProps {
  node: PaneSplit;
  bounds: Box;
  onResize: (splitId: string, ratio: number) => void;
}

/** The line between two panes. */
export function PaneSplitter({ node, bounds, onResize }: PaneSplitterProps) {
  const { l } = useLabels();
  const { id, direction, ratio } = node;
  // Panes in a horizontal split stand side by side, so the line between them is upright;
  // `aria-orientation` describes the line, not the split.
  const isUpright = direction === 'horizontal';

  const follow = (event: PointerEvent<HTMLDivElement>) => {
    const area = event.currentTarget.parentElement?.getBoundingClientRect();
    // Capture is taken on press, so moving over the line without a pressed button changes nothing.
    if (!area || !event.currentTarget.hasPointerCapture(event.pointerId)) return;
    // Pixels become percent of the whole area, then a share of this split's own box. In an area
    // 1000 wide, with `bounds.x` 50 and `bounds.width` 50, a pointer 750 from the left gives (75 -
    // 50) / 50 = 0.5. The result isn't clamped here and can leave the range 0 to 1.
    const place = isUpright
      ? (((event.clientX - area.x) / area.width) * 100 - bounds.x) / bounds.width
      : (((event.clientY - area.y) / area.height) * 100 - bounds.y) / bounds.height;
    onResize(id, place);
  };
  const moveByKey = (event: KeyboardEvent) => {
    const [less, more] = isUpright ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    // Arrows across the line's direction keep their usual effect in the browser.
    if (event.key !== less && event.key !== more) return;
    event.preventDefault();
    onResize(id, ratio + (event.key === less ? -0.05 : 0.05));
  };

  return (
    <div
      className={isUpright ? 'splitter' : 'splitter is-lying'}
      role="separator"
      tabIndex={0}
      aria-label={l('调整文档分组大小', 'Resize document groups')}
      aria-orientation={isUpright ? 'vertical' : 'horizontal'}
      aria-valuemin={minimumRatio * 100}
      aria-valuemax={maximumRatio * 100}
      aria-valuenow={Math.round(ratio * 100)}
      style={
        isUpright
          ? { left: `${bounds.x + bounds.width * ratio}%`, top: `${bounds.y}%`, height: `${bounds.height}%` }
          : { top: `${bounds.y + bounds.height * ratio}%`, left: `${bounds.x}%`, width: `${bounds.width}%` }
      }
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        event.currentTarget.focus();
        // With capture the moves keep arriving here when the pointer runs ahead of the narrow
        // line.
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={follow}
      onKeyDown={moveByKey}
    />
  );
}
