/*
 * Draws one node of the case graph as a React Flow card, with handles for its lines, a title,
 * badges and a progress bar. What it says comes from the card's `data`: cardMarks turns that into
 * badges, cardTone into the colour of the edge, and a stage also gets a button that reports to
 * `onToggle`. cardMarks also feeds the spoken label of the card, so a change to its texts is heard
 * as well as seen. The component is memoised and relies on unchanged `data` staying the same
 * object.
 */
import { Handle, type Node, type NodeProps, Position } from '@xyflow/react';
import { memo, type ReactNode, type SyntheticEvent } from 'react';
import {
  type CaseGraphNode,
  type Milestone,
  type NodeProgress,
  type StageSummary,
  taskStatuses,
} from '../../common/graph-records.ts';
import {
  milestoneNames,
  name,
  nodeIcons,
  nodeNames,
  type Pair,
  statusIcons,
  statusTones,
  taskNames,
} from './vocabulary.ts';

// A type, because the canvas takes only records.
export type CaseFlowNodeData = {
  entity: CaseGraphNode;
  title: string;
  /** Drawn from top to bottom. */
  tree: boolean;
  zh: boolean;
  progress?: NodeProgress | undefined;
  milestones: readonly Milestone[];
  /**
   * Changes the arrow and the label of the button on a stage; the card hides no other cards by
   * itself.
   */
  collapsed: boolean;
  /** The agent has asked to begin this stage. */
  awaitingConfirmation: boolean;
  onToggle: (stageId: string) => void;
  /**
   * Without it a card has no marks for pending reviews, number of tasks or counts by status.
   */
  summary?: StageSummary | undefined;
};

/**
 * The name `caseNode` has to match the `type` that cardsOf sets and the key under which the canvas
 * registers the component.
 */
export type CardNode = Node<CaseFlowNodeData, 'caseNode'>;

interface Mark {
  /**
   * Also the React key of the badge, so the texts on one card have to differ.
   */
  text: string;
  tone?: string;
}

/** What a card says of its state, in this order. */
export function cardMarks({ entity, zh, milestones, awaitingConfirmation, summary }: CaseFlowNodeData): Mark[] {
  const { kind, needsReview, revision } = entity;
  const say = (sign: string, pair: Pair) => `${sign} ${name(pair, zh)}`;
  // Only a task shows its own status, and one that has none counts as planned.
  const { status = 'planned' } = revision.data;
  const marks: (Mark | false | undefined)[] = [
    // A card has room for a few: what somebody has to do comes before what is done.
    summary !== undefined &&
      summary.reviewPending > 0 && {
        text: `${name(['待复核', 'To review'], zh)} ${summary.reviewPending}`,
        tone: 'tone-pending',
      },
    awaitingConfirmation && { text: say('◴', ['待确认', 'Awaiting confirmation']), tone: 'tone-pending' },
    kind === 'task' && { text: say(statusIcons[status], taskNames[status]), tone: statusTones[status] },
    needsReview && { text: say('↻', ['依据已变化', 'Evidence changed']), tone: 'tone-changed' },
    kind !== 'stage' &&
      (revision.review.status === 'confirmed'
        ? { text: say('✓', ['已复核', 'Reviewed']), tone: 'tone-reviewed' }
        : { text: say('◴', ['待复核', 'To review']), tone: 'tone-pending' }),
    ...milestones.map((milestone) => ({ text: name(milestoneNames[milestone], zh) })),
    summary && { text: zh ? `${summary.total} 项任务` : `${summary.total} ${summary.total === 1 ? 'task' : 'tasks'}` },
    ...taskStatuses.map((each) => {
      // A missing summary and a count of 0 both give no mark.
      const count = summary?.statuses[each];
      return count ? { text: `${name(taskNames[each], zh)} ${count}`, tone: statusTones[each] } : undefined;
    }),
  ];
  // Conditions that don't hold have left false or undefined in the list; they go here and the
  // order stays. Take a stage without milestones or changed evidence that isn't awaiting
  // confirmation: reviewPending 2, total 5 and 5 planned tasks give three marks, namely the
  // reviews, the total and the planned count.
  return marks.filter((mark) => mark !== false && mark !== undefined);
}

/** The colour of its edge: what needs attention first. */
function cardTone({ entity, awaitingConfirmation }: CaseFlowNodeData): string {
  if (entity.needsReview) return 'tone-changed';
  if (awaitingConfirmation) return 'tone-pending';
  const { status = 'planned' } = entity.revision.data;
  // Only tasks take the colour of their status. A skipped one has a plain edge, though its badge
  // keeps the tone.
  return entity.kind === 'task' && status !== 'skipped' ? statusTones[status] : '';
}

/** One node of the case on the canvas. */
export const CaseFlowNode = memo(function CaseFlowNode(props: NodeProps<CardNode>) {
  // The fallbacks are the sides that cardsOf uses for a graph that isn't a tree.
  const { data, selected, isConnectable, targetPosition = Position.Left, sourcePosition = Position.Right } = props;
  const { entity, title, zh, progress, collapsed, onToggle } = data;
  // Names what a press will do, not the present state; `aria-expanded` tells the state.
  const toggleName = collapsed ? name(['展开阶段', 'Expand stage'], zh) : name(['折叠阶段', 'Collapse stage'], zh);
  // Used three times: for the badges, for the tooltip that joins all their texts, and for the
  // count, where a fifth mark adds `is-full`.
  const marks = cardMarks(data);
  return (
    <article className={`node ${cardTone(data)} ${selected ? 'is-selected' : ''} ${marks.length > 4 ? 'is-full' : ''}`}>
      <Handle type="target" position={targetPosition} isConnectable={isConnectable} />
      <header>
        <span>
          <span aria-hidden="true">{nodeIcons[entity.kind]}</span> {name(nodeNames[entity.kind], zh)}
        </span>
        {entity.kind === 'stage' && (
          <ToggleButton label={`${toggleName}: ${title}`} isExpanded={!collapsed} onPress={() => onToggle(entity.id)}>
            {collapsed ? '▸' : '▾'}
          </ToggleButton>
        )}
        <span>r{entity.revision.commit}</span>
      </header>
      <h3 title={title}>{title}</h3>
      <div className="node-badges" title={marks.map(({ text }) => text).join(' · ')}>
        {marks.map(({ text, tone = '' }) => (
          <span key={text} className={`badge ${tone}`}>
            {text}
          </span>
        ))}
      </div>
      {progress && (
        <div className="progress" role="progressbar" aria-label={`${progress.displayed}%`}>
          <span style={{ width: `${progress.displayed}%` }} />
        </div>
      )}
      <Handle type="source" position={sourcePosition} isConnectable={isConnectable} />
    </article>
  );
});

interface ToggleButtonProps {
  label: string;
  isExpanded: boolean;
  onPress: () => void;
  children: ReactNode;
}

/** A button on a card: pressing it neither moves nor selects the card. */
function ToggleButton({ label, isExpanded, onPress, children }: ToggleButtonProps) {
  // Stops the event on its way up to the card, where Enter, for one, would select it. The
  // browser's own action is not prevented, so Enter and Space still press the button. The classes
  // `nodrag` and `nopan` tell React Flow not to begin a drag or a pan here.
  const keep = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <button
      type="button"
      className="nodrag nopan"
      aria-expanded={isExpanded}
      aria-label={label}
      onClick={(event) => {
        event.stopPropagation();
        onPress();
      }}
      onDoubleClick={keep}
      onMouseDown={keep}
      onPointerDown={keep}
      onKeyDown={keep}
    >
      {children}
    </button>
  );
}
