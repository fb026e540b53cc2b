import '@xyflow/react/dist/style.css';
import { type Connection, type NodeChangeset, type NodeTypes, ReactFlow, type Viewport } from '@xyflow/react';
import { type KeyboardEvent, type MouseEvent, useEffect, useMemo, useState } from 'react';
import { withPositions } from '../../common/case-graph/with-positions.ts';
import { onSecondClick } from '../case/on-second-click.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { useChange } from '../ui/use-change.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { canvasSentences } from './canvas-sentences.ts';
import { cardsOf, keepCards, keepLines, linesOf, markCard, markLines } from './canvas-items.ts';
import { CanvasView } from './canvas-view.tsx';
import { CaseFlowNode, type CardNode } from './case-flow-node.tsx';
import { placeAmong, type Positions, rememberPositions } from './first-positions.ts';
import { saveLayout, showLayout, toggleCollapsed } from './layout.ts';
import { type GraphPanel, isReadonly, type PanelState } from './panel.ts';
import { RelationEdge, type RelationLine } from './relation-edge.tsx';
import { selectNode } from './select-node.ts';

const nodeTypes: NodeTypes = { caseNode: CaseFlowNode };
const edgeTypes = { relation: RelationEdge };

/**
 * How long after the last change a new card gets its place. An agent saves a result first, and then says which task it
 * belongs to: there its card is to stand.
 */
const settling = { usual: 500, untilJoined: 10_000 };

export type Presentation = 'flow' | 'tree';

interface GraphCanvasProps {
  panel: GraphPanel;
  state: PanelState;
  active: boolean;
  presentation: Presentation;
  /** The stage that the agent has asked to begin. */
  pendingStageId: string | undefined;
  isBusy: boolean;
  onConnect: (connection: Connection) => void;
  /** A node was chosen by keyboard, which then goes on in what is said about it. */
  onEntered: () => void;
}

/** One page of the graph as cards and lines. */
export function GraphCanvas(props: GraphCanvasProps) {
  const { panel, state, active, presentation, pendingStageId, isBusy, onConnect, onEntered } = props;
  const { t } = useI18n();
  const { zh } = useLabels();
  const { layout, canvasSnapshot: snapshot, selectedEdgeId } = state;
  const { selectedNodeId, collapsed } = layout;
  const tree = presentation === 'tree';
  const readonly = isReadonly(state);
  const isPart = (snapshot?.query?.filtering ?? false) || (snapshot?.query?.offset ?? 0) > 0;
  /** Only the whole workflow, as it is now, keeps the places of its cards. */
  const isPlacing = !tree && !readonly && !isPart;

  const positions = usePositions(snapshot, layout.positions, tree, isPart);
  const onToggle = useStableCallback((stageId: string) => toggleCollapsed(panel, stageId));
  const drawn = useMemo(
    () => (snapshot ? cardsOf({ snapshot, positions, collapsed, pendingStageId, tree, zh, t, onToggle }) : []),
    [snapshot, positions, collapsed, pendingStageId, tree, zh, t, onToggle],
  );
  const wanted = useMemo(() => markCard(drawn, selectedNodeId), [drawn, selectedNodeId]);
  const [cards, setCards] = useState(wanted);
  useChange(wanted, () => setCards((before) => keepCards(before, wanted)));
  const drawnLines = useMemo(() => (snapshot ? linesOf(snapshot, zh, t) : []), [snapshot, zh, t]);
  const wantedLines = useMemo(
    () => markLines(drawnLines, selectedEdgeId, selectedNodeId),
    [drawnLines, selectedEdgeId, selectedNodeId],
  );
  const [lines, setLines] = useState(wantedLines);
  useChange(wantedLines, () => setLines((before) => keepLines(before, wantedLines)));

  // A card that was never seen gets its place once, and keeps it when others come.
  useEffect(() => {
    if (!active || !isPlacing || !snapshot) return undefined;
    const isNew = ({ id }: { id: string }) =>
      !Object.hasOwn(panel.now().layout.positions, id) && positions[id] !== undefined;
    const fresh = snapshot.nodes.filter(isNew);
    if (fresh.length === 0) return undefined;
    const joined = new Set(snapshot.relations.flatMap(({ from, to }) => [from, to]));
    const isEarly = fresh.some(({ id, kind }) => kind === 'artifact' && !joined.has(id));
    const timer = setTimeout(
      () => {
        const added = snapshot.nodes.filter(isNew).map(({ id }) => [id, positions[id]!] as const);
        saveLayout(panel, withPositions(panel.now().layout, Object.fromEntries(added)));
      },
      settling[isEarly ? 'untilJoined' : 'usual'],
    );
    return () => clearTimeout(timer);
  }, [panel, active, isPlacing, snapshot, positions]);

  const storePlaces = (moved: readonly CardNode[]) => {
    if (!isPlacing || moved.length === 0) return;
    const places = Object.fromEntries(moved.map(({ id, position }) => [id, position]));
    saveLayout(panel, withPositions(panel.now().layout, places));
  };
  const openRelation = (id: string) => {
    selectNode(panel);
    panel.set({ selectedEdgeId: id });
  };

  // Each card and line is drawn anew when one of these is another function.
  const moveCards = useStableCallback<[NodeChangeset<CardNode>], void>((changes) =>
    setCards((before) => changes.applyTo(before)),
  );
  const pressCard = useStableCallback<[MouseEvent, CardNode], void>(({ detail }, { id }) => {
    if (detail > 1) return;
    selectNode(panel, id);
    // What opens beside the canvas may lie under the pointer by then.
    onSecondClick(() => selectNode(panel, id, undefined, true));
  });
  const pressLine = useStableCallback<[MouseEvent, RelationLine], void>((_event, { id }) => openRelation(id));
  const pressCanvas = useStableCallback(() => selectNode(panel));
  const dropCards = useStableCallback<[unknown, CardNode, CardNode[]], void>((_event, card, moved) =>
    storePlaces(moved.length > 0 ? moved : [card]),
  );
  const storeViewport = useStableCallback<[unknown, Viewport], void>((_event, viewport) => {
    if (!panel.host.active || isPart) return;
    (readonly ? showLayout : saveLayout)(panel, { ...panel.now().layout, viewport });
  });
  // The canvas marks what the keys choose and moves it, but reports neither as a click nor as a drag.
  const handleKey = useStableCallback((event: KeyboardEvent) => {
    const item = event.target as Element;
    const id = item.getAttribute('data-id');
    if (id === null || (event.key !== 'Enter' && event.key !== ' ')) return;
    if (item.matches('.react-flow__edge')) openRelation(id);
    else selectNode(panel, id);
    onEntered();
  });
  const handleKeyUp = useStableCallback((event: KeyboardEvent) => {
    const id = (event.target as Element).getAttribute('data-id');
    if (event.key.startsWith('Arrow')) storePlaces(cards.filter((card) => card.id === id));
  });

  return (
    <ReactFlow<CardNode, RelationLine>
      nodes={cards}
      edges={lines as RelationLine[]}
      nodeTypes={nodeTypes}
      edgeTypes={edgeTypes}
      onNodesChange={moveCards}
      onNodeClick={pressCard}
      onEdgeClick={pressLine}
      onPaneClick={pressCanvas}
      onNodeDragStop={dropCards}
      onMoveEnd={storeViewport}
      onConnect={onConnect}
      onKeyDown={handleKey}
      onKeyUp={handleKeyUp}
      defaultViewport={layout.viewport}
      minZoom={0.025}
      maxZoom={1.6}
      deleteKeyCode={null}
      zoomOnDoubleClick={false}
      autoPanOnNodeFocus={false} // it leaves cards half outside, or below the buttons
      nodesDraggable={!readonly && !isBusy && !isPart}
      nodesConnectable={!readonly && !isBusy}
      defaultMarkerColor={null}
      attributionPosition="bottom-left"
      ariaLabelConfig={useMemo(() => canvasSentences(zh), [zh])}
    >
      <CanvasView panel={panel} state={state} active={active} cards={cards} />
    </ReactFlow>
  );
}

/** Where each card stands: as stored, or where the layout puts it. */
function usePositions(
  snapshot: PanelState['canvasSnapshot'],
  stored: Positions,
  tree: boolean,
  isPart: boolean,
): Positions {
  const [place] = useState(rememberPositions);
  return useMemo(() => {
    if (!snapshot) return {};
    const { nodes, relations } = snapshot;
    if (tree) {
      const contained = relations.filter(({ kind }) => kind === 'contains');
      return place(nodes, contained, 'TB');
    }
    if (isPart) return place(nodes, relations);
    const isComplete = nodes.every(({ id }) => Object.hasOwn(stored, id));
    if (isComplete) return stored;
    // Cards that aren't drawn take no room.
    const drawn = Object.fromEntries(nodes.flatMap(({ id }) => (stored[id] ? [[id, stored[id]]] : [])));
    return placeAmong(drawn, place(nodes, relations));
  }, [place, snapshot, stored, tree, isPart]);
}
