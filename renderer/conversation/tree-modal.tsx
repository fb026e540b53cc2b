import { useMemo, useRef, useState, type KeyboardEvent } from 'react';
import type { SessionTree, SessionTreeNavigationOptions } from '../../common/session-tree.ts';
import { useI18n } from '../ui/i18n.tsx';
import {
  buildVisibleRows,
  createInitialExpandedState,
  findFirstSelectableNodeId,
  searchTokens,
  type ExpandedNodes,
} from './session-tree-rows.ts';
import { ThreadDialog } from './thread-dialog.tsx';
import { TreeRows } from './tree-rows.tsx';
import { TreeSummaryStep, type SummaryMode } from './tree-summary-step.tsx';

interface TreeModalProps {
  loading: boolean;
  submitting: boolean;
  tree?: SessionTree | undefined;
  error?: string | undefined;
  onClose: () => void;
  onNavigate: (targetId: string, options: SessionTreeNavigationOptions) => void;
}

/** What the reader has chosen so far. It begins anew with every tree. */
interface Choice {
  tree: SessionTree;
  step: 'select' | 'summary';
  search: string;
  expanded: ExpandedNodes;
  selectedId: string;
  summaryMode: SummaryMode;
  instructions: string;
  /** The list stays at its end, where the latest entries are, until the reader does something with it. */
  staysAtEnd: boolean;
}

const noTree: SessionTree = { roots: [] };

/** Shows every branch a thread has taken, and takes the thread back to any of their entries. */
export function TreeModal({ loading, submitting, tree, error, onClose, onNavigate }: TreeModalProps) {
  const { t } = useI18n();
  const [held, setChoice] = useState(() => firstChoice(tree ?? noTree));
  const choice = held.tree === (tree ?? noTree) ? held : firstChoice(tree ?? noTree);
  if (choice !== held) setChoice(choice);
  const change = (changes: Partial<Choice>) => setChoice((latest) => ({ ...latest, ...changes }));
  const { roots, leafId } = choice.tree;

  const { step, search, expanded, selectedId, summaryMode, instructions } = choice;
  const rows = useMemo(() => buildVisibleRows(roots, expanded, search, leafId), [roots, expanded, search, leafId]);
  const selected = rows.findIndex((row) => row.node.id === selectedId);
  // A selection that is no longer listed moves to the first entry, and stays there.
  if (selected < 0 && selectedId !== (rows[0]?.node.id ?? '')) change({ selectedId: rows[0]?.node.id ?? '' });

  const list = useRef<HTMLDivElement>(null);
  const isCurrent = selectedId !== '' && selectedId === leafId;
  const isSearching = searchTokens(search).length > 0;
  const canSubmit = selectedId !== '' && !submitting && (summaryMode !== 'custom' || instructions.trim() !== '');

  const select = (id: string) => change({ selectedId: id, staysAtEnd: false });
  const toggle = (id: string) =>
    setChoice((latest) => ({
      ...latest,
      expanded: new Map(latest.expanded).set(id, latest.expanded.get(id) === false),
      staysAtEnd: false,
    }));
  const chooseSummary = (id = selectedId) => {
    if (id !== '' && id !== leafId) change({ step: 'summary' });
  };
  const goBack = () => change({ step: 'select' });
  const submit = () => {
    if (!canSubmit) return;
    const customInstructions = instructions.trim();
    onNavigate(selectedId, {
      summarize: summaryMode !== 'none',
      ...(summaryMode === 'custom' && { customInstructions }),
    });
  };

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    const row = rows[selected];
    if (step !== 'select' || !row) return;
    const canToggle = !isSearching && row.hasChildren;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      const next = Math.max(0, Math.min(rows.length - 1, selected + (event.key === 'ArrowDown' ? 1 : -1)));
      select(rows[next]!.node.id);
      list.current?.children[next]?.scrollIntoView({ block: 'nearest' });
    } else if (event.key === 'ArrowLeft' && canToggle && row.expanded) toggle(row.node.id);
    else if (event.key === 'ArrowRight' && canToggle && !row.expanded) toggle(row.node.id);
    else if (event.key === 'Enter' && !isButtonBesideTree(event.target, list.current)) chooseSummary();
    else return;
    event.preventDefault();
  };

  const isSelecting = step === 'select';
  return (
    <ThreadDialog
      kind={t('Session tree')}
      title={isSelecting ? t('Browse branches') : t('Switch branch')}
      closeLabel={t('Close tree modal')}
      isWide
      error={error}
      isBusy={submitting}
      onClose={isSelecting ? onClose : goBack}
      onEscape={isSelecting ? onClose : goBack}
      onBackdrop={() => isSelecting && onClose()}
      onKey={handleKey}
      findFocus={(dialog) => dialog.querySelector<HTMLElement>('textarea, [type="search"], .is-primary')}
      focusKey={`${step} ${summaryMode} ${!loading && tree !== undefined}`}
    >
      {loading && <p role="status">{t('Loading session tree…')}</p>}
      {!loading && tree && isSelecting && (
        <>
          <div className="session-tree-search">
            <input
              type="search"
              className="field"
              aria-label={t('Search session tree')}
              placeholder={t('Search visible tree entries')}
              value={search}
              onChange={(event) => change({ search: event.target.value, staysAtEnd: false })}
            />
            <p className="hint">{t(searchHint(isSearching, leafId))}</p>
          </div>
          <TreeRows
            ref={list}
            rows={rows}
            leafId={leafId}
            selectedId={selectedId}
            isSearching={isSearching}
            staysAtEnd={choice.staysAtEnd}
            onSelect={select}
            onToggle={toggle}
            onOpen={(id) => {
              select(id);
              chooseSummary(id);
            }}
          />
          <footer className="dialog-actions">
            <p className="hint">
              {t('Selecting a user prompt reopens it in the composer. Selecting any other node jumps directly there.')}
            </p>
            <button type="button" className="button" onClick={onClose}>
              {t('Cancel')}
            </button>
            <button
              type="button"
              className="button is-primary"
              disabled={selectedId === '' || isCurrent}
              onClick={() => chooseSummary()}
            >
              {isCurrent ? t('Already here') : t('Continue')}
            </button>
          </footer>
        </>
      )}
      {!loading && tree && !isSelecting && (
        <TreeSummaryStep
          mode={summaryMode}
          instructions={instructions}
          isSubmitting={submitting}
          canSubmit={canSubmit}
          onChangeMode={(mode) => change({ summaryMode: mode })}
          onChangeInstructions={(text) => change({ instructions: text })}
          onBack={goBack}
          onSubmit={submit}
        />
      )}
    </ThreadDialog>
  );
}

function firstChoice(tree: SessionTree): Choice {
  const { roots, leafId } = tree;
  return {
    tree,
    step: 'select',
    search: '',
    expanded: createInitialExpandedState(roots),
    selectedId: leafId ?? findFirstSelectableNodeId(roots) ?? '',
    summaryMode: 'none',
    instructions: '',
    staysAtEnd: true,
  };
}

function searchHint(isSearching: boolean, leafId: string | undefined): string {
  if (isSearching) return 'Search expands matching branches.';
  return leafId ? 'Tree opens at the most recent entries.' : 'Select a node to branch from it.';
}

/** Enter goes on with the selected entry, but a button that has the focus ("Cancel") does what it says. */
function isButtonBesideTree(target: EventTarget, tree: HTMLElement | null): boolean {
  return target instanceof HTMLButtonElement && !tree?.contains(target);
}
