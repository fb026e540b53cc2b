/*
 * Draws the whole case graph view and wires its pieces to one panel. useGraphPanel yields that
 * panel, which the handlers write to, and the state that each render reads; most children get
 * both, so a press in one of them shows up in the others through the state. The node editor, the
 * relation editor and the generate dialog stand beside the main content, which goes inert while
 * one covers it. Saving runs through runAction, so a second press during a running action is
 * dropped. An editor closes only once its change has gone through.
 */
import { useRef, useState } from 'react';
import type { Matter, OpenFileRef } from '../../common/case.ts';
import type { CaseGraphFilters, CaseGraphNode } from '../../common/graph-records.ts';
import type { OpenNodeOptions } from '../case/case-resource.ts';
import { useAppState } from '../ui/app-state.tsx';
import { useLabels } from '../ui/i18n.tsx';
import { readStorage, writeStorage } from '../ui/page-storage.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { GenerateDialog, GrantsPanel } from './agent-panels.tsx';
import { change, openLatest, runAction, saveNode } from './changes.ts';
import { GraphCanvas, type Presentation } from './graph-canvas.tsx';
import { GraphFiltersPanel } from './graph-filters-panel.tsx';
import { GraphMessages } from './graph-messages.tsx';
import { toggleHistory } from './history.ts';
import { HistoryChooser, ReadonlyBanner, RestoreForm } from './history-panels.tsx';
import { setCollapsed, updateFilters } from './layout.ts';
import { NodeEditor } from './node-editor.tsx';
import { isReadonly, openEditor, selectedNode } from './panel.ts';
import { RelationDetails } from './relation-details.tsx';
import { RelationEditor } from './relation-editor.tsx';
import { ResultsBar } from './results-bar.tsx';
import { selectNode } from './select-node.ts';
import { SelectedNode } from './selected-node.tsx';
import { useTypedCards } from './typed-cards.ts';
import { useGraphPanel } from './use-graph-panel.ts';
import { containerKinds } from './vocabulary.ts';

/**
 * The callbacks take two ways down: onPreviewNode goes into useGraphPanel, while onOpenFile,
 * onSource and onPrompt reach SelectedNode as its host. GraphMessages gets onOpenFile as well.
 */
export interface CaseGraphProps {
  /** The graph is seen; it stays mounted while it isn't. */
  active: boolean;
  matter: Matter;
  onOpenFile: (ref: OpenFileRef) => void;
  onSource: (anchorId: string) => void;
  onPrompt: (text: string) => void;
  onPreviewNode: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
}

/**
 * One shared object, so the filters panel sees the same value at each render while the layout
 * holds no filters; a literal in the markup would be a new object every time.
 */
const noFilters: CaseGraphFilters = {};
/**
 * The matter id is part of the key, so each case remembers its own presentation.
 */
const presentationKey = (matterId: string) => `corvelane:graph-presentation:${matterId}`;

/** How a case stands: its stages and tasks, what each result rests on, and how it all was at any time before. */
export function CaseGraph({ active, matter, onOpenFile, onSource, onPrompt, onPreviewNode }: CaseGraphProps) {
  const { l } = useLabels();
  // Empty while a new thread is being started, even if a session is still selected in the app
  // state.
  const conversation = useAppState(({ activeView, selectedSessionId }) =>
    activeView === 'new-thread' ? '' : selectedSessionId,
  );
  const { panel, state } = useGraphPanel(matter.id, { active, conversation, l, onPreviewNode });
  // Anything stored other than 'tree', nothing included, gives 'flow'. The initializer runs once
  // per mount; later renders don't read the storage again.
  const [presentation, setPresentation] = useState<Presentation>(() =>
    readStorage(presentationKey(matter.id)) === 'tree' ? 'tree' : 'flow',
  );
  // Shared by SelectedNode and RelationDetails. When the canvas reports a choice by keyboard, the
  // focus moves here one frame later, which gives the chosen item time to be rendered first.
  const inspector = useRef<HTMLElement>(null);

  // Two views of the case are in use: canvasSnapshot is what the canvas draws, with its query,
  // node count and empty state, while snapshot serves the lookups, the editors and the progress
  // button.
  const { head, snapshot, canvasSnapshot, layout, nodeEditing, relationEditing, generating, error } = state;
  const query = canvasSnapshot?.query;
  const node = selectedNode(state);
  // Undefined when no line is selected or the snapshot doesn't hold the selected one; the relation
  // details are left out then.
  const relation = snapshot?.relations.find(({ id }) => id === state.selectedEdgeId);
  const grants = state.grants.filter(({ revokedAt }) => revokedAt === undefined);
  // There are two degrees of lock. isBusy passes by itself when the action or the history load
  // ends; isLocked also holds as long as the view is read-only. The history chooser, the read-only
  // banner and the restore form get isBusy, because isLocked would shut them in the very state
  // they are there for.
  const isBusy = state.busy || state.historyLoading;
  const readonly = isReadonly(state);
  const isLocked = readonly || isBusy;
  // Holds what is typed in the node editor outside of it, so it outlives the editor's unmounting.
  // Whoever ends an edit has to call forget.
  const typed = useTypedCards(panel, head !== undefined);
  // The editors are rendered only with a snapshot, so the same condition stands here: without it
  // the content would be inert with nothing on top of it. The generate dialog needs no snapshot.
  const isCovered = Boolean((nodeEditing || relationEditing) && snapshot) || generating;

  // Both presentations place the same cards differently, so initialFit is set again at each
  // switch. Pressing the one already shown does so too.
  const show = (next: Presentation) => {
    setPresentation(next);
    panel.set({ initialFit: true });
    writeStorage(presentationKey(matter.id), next);
  };
  const addNode = () => {
    // A new task goes into the selected node if that can contain others, else under the case node.
    // With a task selected, say, and tasks not among containerKinds, the parent is the case; with
    // no case node either, parentId stays undefined.
    const parent = node && containerKinds.has(node.kind) ? node : snapshot?.nodes.find(({ kind }) => kind === 'case');
    openEditor(panel, { nodeEditing: { kind: 'task', parentId: parent?.id } });
  };
  // The commit is taken when the line is drawn, not when it is saved. If the editor opens at
  // commit 12 and the head moves on to 13 meanwhile, the save still names 12 as the commit it
  // expects.
  const connect = useStableCallback(({ source: from, target: to }: { source: string; target: string }) => {
    if (head && !readonly) openEditor(panel, { relationEditing: { from, to, expectedCommit: head.commit } });
  });
  const filter = useStableCallback((filters: CaseGraphFilters) => updateFilters(panel, filters));
  const expandAll = useStableCallback(() => setCollapsed(panel, []));
  // Takes the stages from the current query. Without one the list is empty, which does the same as
  // expanding all.
  const collapseAll = useStableCallback(() => setCollapsed(panel, Object.keys(query?.stages ?? {})));
  // Clears the error as well, so the dialog doesn't open with the message of an earlier action.
  const openGenerate = () => panel.set({ generating: true, error: '' });

  return (
    <section className="graph" aria-label={l('案件办理图', 'Case workflow graph')}>
      <div className={state.diff ? 'graph-content is-comparing' : 'graph-content'} inert={isCovered}>
        <div className="graph-bar">
          <div className="graph-title">
            <strong>{l('办理流程', 'Case workflow')}</strong>
            <small>{snapshot ? `${l('版本', 'Revision')} ${snapshot.commit}` : l('加载中…', 'Loading…')}</small>
          </div>
          <div className="segments" role="group" aria-label={l('图谱展示方式', 'Graph presentation')}>
            <button type="button" aria-pressed={presentation === 'flow'} onClick={() => show('flow')}>
              {l('流程链', 'Flow')}
            </button>
            <button type="button" aria-pressed={presentation === 'tree'} onClick={() => show('tree')}>
              {l('层级树', 'Hierarchy')}
            </button>
          </div>
          <button
            type="button"
            className="button"
            aria-expanded={state.historyOpen}
            onClick={() => toggleHistory(panel)}
          >
            {l('历史', 'History')}
          </button>
          <button type="button" className="button" disabled={!head || isLocked} onClick={addNode}>
            {l('添加节点', 'Add node')}
          </button>
          <button type="button" className="button is-primary" disabled={!head || isLocked} onClick={openGenerate}>
            {l('Agent 生成流程', 'Generate with Agent')}
          </button>
        </div>
        {head && (
          <GraphFiltersPanel
            filters={layout.filters ?? noFilters}
            result={query}
            loading={state.queryLoading}
            onChange={filter}
            onExpandAll={expandAll}
            onCollapseAll={collapseAll}
          />
        )}
        {grants.length > 0 && <GrantsPanel panel={panel} state={state} grants={grants} isLocked={isLocked} />}
        <GraphMessages matter={matter} panel={panel} state={state} isCovered={isCovered} onOpenFile={onOpenFile} />
        {state.historyOpen && <HistoryChooser panel={panel} state={state} isBusy={isBusy} />}
        {readonly && <ReadonlyBanner panel={panel} state={state} isBusy={isBusy} />}
        {state.diff && <RestoreForm panel={panel} state={state} isBusy={isBusy} />}
        {!head && !error && <p className="empty is-centred">{l('加载案件图…', 'Loading case graph…')}</p>}
        {head && canvasSnapshot && (
          <>
            {query && (
              <ResultsBar panel={panel} snapshot={canvasSnapshot} query={query} isLoading={state.queryLoading} />
            )}
            <div className="graph-canvas">
              <GraphCanvas
                panel={panel}
                state={state}
                active={active}
                presentation={presentation}
                pendingStageId={matter.executionPolicy?.pendingStage?.id}
                isBusy={isBusy}
                onConnect={connect}
                onEntered={() => requestAnimationFrame(() => inspector.current?.focus())}
              />
              {canvasSnapshot.nodes.length === 0 && (
                <EmptyCanvas isFiltered={query?.filtering ?? false} isLocked={isLocked} onGenerate={openGenerate} />
              )}
            </div>
            <SelectedNode
              ref={inspector}
              panel={panel}
              state={state}
              node={node}
              grants={grants}
              isBusy={isBusy}
              host={{ onOpenFile, onSource, onPrompt }}
            />
            {relation && (
              <RelationDetails ref={inspector} panel={panel} state={state} relation={relation} isLocked={isLocked} />
            )}
            <footer className="graph-footer">
              <span>
                {l('阶段 · 任务 · 成果', 'Stages · tasks · artifacts')} · {canvasSnapshot.nodes.length}/200
              </span>
              <CaseProgress state={state} onSelect={(id) => selectNode(panel, id)} />
            </footer>
          </>
        )}
      </div>
      {nodeEditing && snapshot && (
        <NodeEditor
          key={nodeEditing.node ? `${nodeEditing.node.id}:${nodeEditing.node.revision.id}` : 'new'}
          editing={nodeEditing}
          snapshot={snapshot}
          matter={matter}
          busy={isBusy}
          error={error}
          conflict={state.editConflict}
          latest={state.editLatest}
          typed={typed.fieldsOf(nodeEditing)}
          onTyped={(fields) => typed.type(nodeEditing, fields)}
          onClose={() => {
            // Closing the editor doesn't drop the typed fields by itself, since they are held by
            // this component; they are given up here, before nodeEditing is cleared.
            typed.forget(nodeEditing);
            panel.set({ nodeEditing: undefined, error: '' });
          }}
          onSave={(changes) => saveNode(panel, nodeEditing, changes, () => typed.forget(nodeEditing))}
          onLatest={() => openLatest(panel, () => typed.forget(nodeEditing))}
        />
      )}
      {relationEditing && snapshot && (
        <RelationEditor
          editing={relationEditing}
          snapshot={snapshot}
          busy={isBusy}
          error={error}
          onClose={() => panel.set({ relationEditing: undefined, error: '' })}
          onSave={(changes) =>
            runAction(panel, async () => {
              const reason = l('编辑案件图关系', 'Edit case graph relationship');
              await change(panel, changes, reason, relationEditing.expectedCommit);
              // Reached only when the change didn't throw. After a failure the editor stays open
              // with its input, and runAction puts the message into the error it shows.
              panel.set({ relationEditing: undefined });
            })
          }
        />
      )}
      {generating && <GenerateDialog panel={panel} state={state} matter={matter} />}
    </section>
  );
}

interface EmptyCanvasProps {
  isFiltered: boolean;
  isLocked: boolean;
  onGenerate: () => void;
}

/**
 * Covers the canvas when its page has no nodes. A filter that matches nothing and a case without a
 * workflow look alike there, so isFiltered chooses the words; the generate button is offered in
 * both cases.
 */
function EmptyCanvas({ isFiltered, isLocked, onGenerate }: EmptyCanvasProps) {
  const { l } = useLabels();
  return (
    <div className="empty is-centred graph-empty">
      <h3>
        {isFiltered ? l('没有匹配结果', 'No matching results') : l('从办案目标开始', 'Start with the case objective')}
      </h3>
      <p>
        {isFiltered
          ? l(
              '已搜索完整案件版本，可调整或清空筛选。',
              'The entire case version was searched. Adjust or clear filters.',
            )
          : l(
              '让 Agent 生成可编辑流程，或手动添加阶段与任务。材料与事实会保留在本案中。',
              'Generate an editable workflow with the Agent, or add stages and tasks. Existing case materials and facts remain available.',
            )}
      </p>
      <button type="button" className="button" disabled={isLocked} onClick={onGenerate}>
        {l('生成办理流程', 'Generate workflow')}
      </button>
    </div>
  );
}

/**
 * Shows the progress of the case node and selects that node when pressed. Nothing is drawn until a
 * snapshot with a case node is there.
 */
function CaseProgress({
  state,
  onSelect,
}: {
  /**
   * Borrowed from isReadonly's parameter, so it follows the panel state type without importing it.
   */
  state: Parameters<typeof isReadonly>[0];
  onSelect: (id: string) => void;
}) {
  const { l } = useLabels();
  const { snapshot } = state;
  const root = snapshot?.nodes.find(({ kind }) => kind === 'case');
  if (!snapshot || !root) return null;
  // Tells "no progress known" from zero. An empty record shows the label alone, a record without
  // an entry for the case node shows 0%, and one where its displayed value is 40 shows 40%.
  const hasProgress = Object.keys(snapshot.progress).length > 0;
  return (
    <button type="button" className="button is-quiet is-small" onClick={() => onSelect(root.id)}>
      {l('案件总进度', 'Case progress')} {hasProgress && `${snapshot.progress[root.id]?.displayed ?? 0}%`}
    </button>
  );
}
