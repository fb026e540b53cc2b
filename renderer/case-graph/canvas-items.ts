/*
 * Turns a snapshot of the case graph into the cards and lines that React Flow draws, and keeps
 * unchanged objects the same from one drawing to the next. cardsOf and linesOf build everything
 * anew, markCard and markLines lay the selection over it, and keepCards and keepLines swap in the
 * earlier objects where nothing visible differs. Marking has to come before keeping, because the
 * selection is part of that comparison. The arrays and snapshots passed in are left as they were.
 */
import { type EdgeMarker, MarkerType, Position } from '@xyflow/react';
import type { CaseGraphSnapshot } from '../../common/graph-records.ts';
import { nodeTitle } from '../case/node-title.ts';
import type { Translate } from '../ui/i18n.tsx';
import { cardMarks, type CardNode, type CaseFlowNodeData } from './case-flow-node.tsx';
import type { Positions } from './first-positions.ts';
import type { RelationLine } from './relation-edge.tsx';
import { basisKinds, name, nodeNames, relationNames } from './vocabulary.ts';

interface CardOptions {
  snapshot: CaseGraphSnapshot;
  positions: Positions;
  collapsed: readonly string[];
  pendingStageId: string | undefined;
  tree: boolean;
  zh: boolean;
  t: Translate;
  onToggle: (stageId: string) => void;
}

/**
 * Gives one card for each node, in the order of the snapshot. A collapsed stage is only marked as
 * such here: the cards inside it are not left out.
 */
export function cardsOf(options: CardOptions): CardNode[] {
  const { snapshot, positions, pendingStageId, tree, zh, t, onToggle } = options;
  const { query, progress, milestones } = snapshot;
  // Whatever is looked for is shown, in collapsed stages too.
  const collapsed = new Set(query?.filtering ? [] : options.collapsed);
  return snapshot.nodes.map((entity): CardNode => {
    const { id, kind, revision } = entity;
    const data: CaseFlowNodeData = {
      entity,
      title: nodeTitle(revision.data, snapshot, t),
      tree,
      zh,
      progress: progress[id],
      milestones: milestones[id] ?? [],
      collapsed: collapsed.has(id),
      awaitingConfirmation: id === pendingStageId,
      onToggle,
      summary: query?.stages[id],
    };
    // Kind, title and all marks go into the sentence. keepCards compares it, so a mark with a new
    // text is enough to have the card drawn again.
    const heard = [name(nodeNames[kind], zh), data.title, ...cardMarks(data).map(({ text }) => text)];
    // In a tree, lines enter at the top and leave at the bottom; otherwise they run from left to
    // right. A node without a position is put at 0, 0.
    return {
      id,
      type: 'caseNode',
      targetPosition: tree ? Position.Top : Position.Left,
      sourcePosition: tree ? Position.Bottom : Position.Right,
      position: positions[id] ?? { x: 0, y: 0 },
      ariaLabel: heard.join(zh ? '，' : ', '),
      data,
    };
  });
}

/** Every press selects another card: only the two that change are made anew. */
export function markCard(cards: readonly CardNode[], selectedNodeId: string | undefined): CardNode[] {
  // The other cards pass through without a `selected` of their own, which keepCards reads as not
  // selected.
  return cards.map((card) => (card.id === selectedNodeId ? { ...card, selected: true } : card));
}

/** The cards to draw now: those that look as before stay the same objects, and keep the size they were measured at. */
export function keepCards(before: readonly CardNode[], cards: readonly CardNode[]): CardNode[] {
  const held = new Map(before.map((card) => [card.id, card]));
  return cards.map((card) => {
    const old = held.get(card.id);
    if (!old) return card;
    const isSameData = old.ariaLabel === card.ariaLabel && looksSame(old.data, card.data);
    // While a card is being dragged, the place it has on the canvas wins, or a redraw would pull
    // it away from the pointer.
    const position = old.dragging ? old.position : card.position;
    const isSamePlace = old.position.x === position.x && old.position.y === position.y;
    const isSelected = card.selected === true;
    if (isSameData && isSamePlace && (old.selected ?? false) === isSelected) return old;
    // The old card is spread first, so what the canvas has added to it, such as `measured`,
    // survives while the new fields win. A card that only went from x 10 to x 40 becomes a new
    // object with its old size and its old `data`.
    return { ...old, ...card, selected: isSelected, position, data: isSameData ? old.data : card.data };
  });
}

/** Everything else that a card shows is in the sentence that is read out for it. */
function looksSame(one: CaseFlowNodeData, other: CaseFlowNodeData): boolean {
  // `onToggle` is not compared: a card that is kept goes on calling the earlier callback, which
  // must therefore stay valid across redraws. Progress is compared because the sentence doesn't
  // mention it.
  return (
    one.entity.revision.id === other.entity.revision.id &&
    one.entity.needsReview === other.entity.needsReview &&
    one.tree === other.tree &&
    one.collapsed === other.collapsed &&
    one.progress?.displayed === other.progress?.displayed
  );
}

const markerEnd: EdgeMarker = { type: MarkerType.ArrowClosed, width: 14, height: 14 };

export function linesOf(snapshot: CaseGraphSnapshot, zh: boolean, t: Translate): RelationLine[] {
  const titles = new Map(snapshot.nodes.map(({ id, revision }) => [id, nodeTitle(revision.data, snapshot, t)]));
  const arriving = new Map<string, string[]>();
  // Numbers the kinds of relation that arrive at one node, by first appearance. Arrivals of kinds
  // A, B, A get the rows 0, 1, 0: for B, `push` returns the new length 2, less 1. Lines of one
  // kind thus share a row, and the order of the relations decides which.
  const rowOf = (to: string, kind: string) => {
    const kinds = arriving.get(to) ?? [];
    arriving.set(to, kinds);
    return kinds.includes(kind) ? kinds.indexOf(kind) : kinds.push(kind) - 1;
  };
  return snapshot.relations.map(({ id, kind, from, to }) => {
    const label = name(relationNames[kind], zh);
    return {
      id,
      type: 'relation',
      source: from,
      target: to,
      selected: false,
      focusable: false,
      ariaLabel: `${label}: ${titles.get(from) ?? ''} → ${titles.get(to) ?? ''}`,
      markerEnd,
      data: { label, isBasis: basisKinds.has(kind), row: rowOf(to, kind) },
    };
  });
}

/** The Tab key reaches the lines of the selected card: a thousand would stand between two cards. */
export function markLines(
  lines: readonly RelationLine[],
  selectedEdgeId: string | undefined,
  selectedNodeId: string | undefined,
): readonly RelationLine[] {
  return lines.map((line) => {
    const selected = line.id === selectedEdgeId;
    const focusable = selected || line.source === selectedNodeId || line.target === selectedNodeId;
    // A line returned as it is needs no reset, since linesOf has set both flags to false.
    return focusable ? { ...line, selected, focusable } : line;
  });
}

/**
 * Hands back the earlier array itself when nothing differs, so that code which compares arrays by
 * identity sees no change.
 */
export function keepLines(before: readonly RelationLine[], lines: readonly RelationLine[]): readonly RelationLine[] {
  const held = new Map(before.map((line) => [line.id, line]));
  const kept = lines.map((line) => {
    const old = held.get(line.id);
    if (!old || old.ariaLabel !== line.ariaLabel) return line;
    const isSameLine = old.selected === line.selected && old.focusable === line.focusable;
    // A row can shift though its own relation stays the same: when the only arrival in row 0 goes,
    // the kind in row 1 moves up to 0.
    return isSameLine && old.data?.row === line.data?.row ? old : line;
  });
  // The length counts too: if just the last line was removed, every line that remains still
  // matches its old place.
  const isSame = kept.length === before.length && kept.every((line, index) => line === before[index]);
  return isSame ? before : kept;
}
