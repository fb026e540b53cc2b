import { Background, Panel, useReactFlow, useViewportStore } from '@xyflow/react';
import { useEffect, useRef } from 'react';
import { useLabels } from '../ui/i18n.tsx';
import { MaximizeIcon } from '../ui/icons.tsx';
import type { CardNode } from './case-flow-node.tsx';
import type { GraphPanel, PanelState } from './panel.ts';
import { useCardInSight } from './use-card-in-sight.ts';

/** A fifth around all cards, and a third around a single one. */
const fitAll = { padding: '8.33%', minZoom: 0.025, maxZoom: 1 } as const;
const fitOne = { padding: '12.96%', maxZoom: 1 } as const;

/** Seen from farther away the dots of the ground are too fine to see, and so many that they hold up each move. */
const dotsFrom = 0.3;

/** After the last change of the cards, so that a page that is still coming in is fitted once. */
const settling = 80;

const report = (failure: unknown) => console.error('corvelane: the graph could not be brought into view', failure);

interface CanvasViewProps {
  panel: GraphPanel;
  state: PanelState;
  active: boolean;
  cards: readonly CardNode[];
}

/** Brings into sight what was asked for, and holds the buttons that do the same. */
export function CanvasView({ panel, state, active, cards }: CanvasViewProps) {
  const { l } = useLabels();
  const flow = useReactFlow();
  const isFar = useViewportStore(({ transform }) => transform[2] < dotsFrom);
  const buttons = useRef<HTMLDivElement>(null);
  useCardInSight(buttons, state.layout.selectedNodeId);
  const { initialFit, focusNodeId, queryLoading } = state;
  // A canvas shows nothing of a card before it has measured it.
  const isDrawn = cards.length > 0 && cards.every(({ measured }) => measured?.width !== undefined);
  const isFitting = active && initialFit && !queryLoading && isDrawn;
  const isFocusing = active && !initialFit && isDrawn && cards.some(({ id }) => id === focusNodeId);

  useEffect(() => {
    if (!isFitting) return undefined;
    const timer = setTimeout(() => {
      // Nobody waits for the end of it: a canvas that is hidden meanwhile fits when it is seen again.
      flow.fitView(fitAll).catch(report);
      panel.set({ initialFit: false });
    }, settling);
    return () => clearTimeout(timer);
  }, [panel, flow, isFitting, cards]);

  useEffect(() => {
    if (!isFocusing || focusNodeId === undefined) return;
    flow.fitView({ ...fitOne, nodes: [{ id: focusNodeId }] }).catch(report);
    panel.set({ focusNodeId: undefined });
  }, [panel, flow, isFocusing, focusNodeId]);

  return (
    <>
      {!isFar && <Background gap={22} size={1} />}
      <Panel ref={buttons} position="bottom-right" className="canvas-buttons card">
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('放大', 'Zoom in')}
          onClick={() => flow.zoomIn()}
        >
          <span className="glyph">＋</span>
        </button>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('缩小', 'Zoom out')}
          onClick={() => flow.zoomOut()}
        >
          <span className="glyph">−</span>
        </button>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('适应窗口', 'Fit to window')}
          onClick={() => flow.fitView(fitAll)}
        >
          <MaximizeIcon />
        </button>
      </Panel>
    </>
  );
}
