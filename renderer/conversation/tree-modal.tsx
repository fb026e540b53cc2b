/*
 * Lets the reader pick an entry from a searchable tree and then, in a second step, choose whether
 * and how to summarize. All choices sit in one Choice that is tied to its tree, and the visible
 * rows are worked out from it. submit joins the selected id with the summary options and passes
 * them to onNavigate. Loading, submitting and errors belong to the parent and come back as props.
 */
import { useMemo, useRef, useState, type KeyboardEvent } from 'react';
import type { SessionTree, SessionTreeNavigationOptions } from '../../common/session-tree.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n } from '../ui/i18n.tsx';
import {
  buildVisibleRows,
  createInitialExpandedState,
  findFirstSelectableNodeId,
  matchesTreeSearch,
  searchTokens,
  type ExpandedNodes,
} from './session-tree-rows.ts';
import { TreeRows } from './tree-rows.tsx';
import { TreeSummaryStep, type SummaryMode } from './tree-summary-step.tsx';

interface TreeModalProps {
  loading: boolean;
  submitting: boolean;
  tree?: SessionTree | undefined;
  /**
   * Shown above either step. It leaves the choice as it is, so a failed try can be repeated.
   */
  error?: string | undefined;
  onClose: () => void;
  onNavigate: (targetId: string, options: SessionTreeNavigationOptions) => void;
}

/** What the reader has chosen so far. It begins anew with every tree. */
interface Choice {
  /**
   * Compared by identity: a new object begins the choice anew even when its content is the same.
   */
  tree: SessionTree;
  step: 'select' | 'summary';
  search: string;
  expanded: ExpandedNodes;
  /**
   * Empty when there is nothing to select.
   */
  selectedId: string;
  summaryMode: SummaryMode;
  instructions: string;
  /** The list stays at its end, where the latest entries are, until the reader does something with it. */
  staysAtEnd: boolean;
}

/**
 * One shared object, because trees are compared by identity. A new empty tree made in each render
 * would never equal the held one, and setChoice would be called without end.
 */
const noTree: SessionTree = { roots: [] };

/** Shows every branch a thread has taken, and takes the thread back to any of their entries. */
export function TreeModal({ loading, submitting, tree, error, onClose, onNavigate }: TreeModalProps) {
  const { t } = useI18n();
  const [held, setChoice] = useState(() => firstChoice(tree ?? noTree));
  // A new tree is noticed while rendering and its first choice is used at once, so an old
  // selection is never matched against the new rows.
  const choice = held.tree === (tree ?? noTree) ? held : firstChoice(tree ?? noTree);
  if (choice !== held) setChoice(choice);
  // Merges into the latest choice and not into that of this render, so two changes within one
  // event are both kept.
  const change = (changes: Partial<Choice>) => setChoice((latest) => ({ ...latest, ...changes }));
  const { roots, leafId } = choice.tree;

  const { step, search, expanded, selectedId, summaryMode, instructions } = choice;
  const rows = useMemo(() => buildVisibleRows(roots, expanded, search, leafId), [roots, expanded, search, leafId]);
  const tokens = searchTokens(search);
  const isSearching = tokens.length > 0;
  const selected = rows.findIndex((row) => row.node.id === selectedId);
  if (selected < 0) {
    // A selection that is no longer listed moves to the first entry that was looked for, and stays there.
    const first = rows.find(({ node }) => matchesTreeSearch(node, tokens))?.node.id ?? '';
    // This sets state during the render, and the comparison is what ends it: when nothing matches,
    // the selection becomes empty once and then equals first.
    if (first !== selectedId) change({ selectedId: first });
  }

  const list = useRef<HTMLDivElement>(null);
  const isCurrent = selectedId !== '' && selectedId === leafId;
  // Instructions of blanks alone don't count, since submit trims them away.
  const canSubmit = selectedId !== '' && !submitting && (summaryMode !== 'custom' || instructions.trim() !== '');

  const select = (id: string) => change({ selectedId: id, staysAtEnd: false });
  // An id that is missing from the map counts as open: its first toggle stores false, the next one
  // true. The map is copied because the rows are worked out again only for a new one.
  const toggle = (id: string) =>
    setChoice((latest) => ({
      ...latest,
      expanded: new Map(latest.expanded).set(id, latest.expanded.get(id) === false),
      staysAtEnd: false,
    }));
  // A row that is opened passes its own id, since selectedId still has the value of the last
  // render at that moment. Going on from the current entry does nothing.
  const chooseSummary = (id = selectedId) => {
    if (id !== '' && id !== leafId) change({ step: 'summary' });
  };
  const goBack = () => change({ step: 'select' });
  const submit = () => {
    if (!canSubmit) return;
    const customInstructions = instructions.trim();
    // The key customInstructions is there only in custom mode, as spreading false adds nothing.
    onNavigate(selectedId, {
      summarize: summaryMode !== 'none',
      ...(summaryMode === 'custom' && { customInstructions }),
    });
  };

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // With nothing selected the index is -1 and there is no row, so all keys keep their usual
    // effect.
    const row = rows[selected];
    if (step !== 'select' || !row) return;
    // During a search the left and right arrows are left to the text field, where they move the
    // caret.
    const canToggle = !isSearching && row.hasChildren;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      // The selection stops at both ends. With 5 rows, Down on row 4 gives min(4, 5) = 4, and Up
      // on row 0 gives max(0, -1) = 0.
      const next = Math.max(0, Math.min(rows.length - 1, selected + (event.key === 'ArrowDown' ? 1 : -1)));
      select(rows[next]!.node.id);
    } else if (event.key === 'ArrowLeft' && canToggle && row.expanded) toggle(row.node.id);
    else if (event.key === 'ArrowRight' && canToggle && !row.expanded) toggle(row.node.id);
    else if (event.key === 'Enter' && !isButtonBesideTree(event.target, list.current)) chooseSummary();
    else return;
    // Reached only by keys that were dealt with above, so the search field or a focused button
    // doesn't act on them as well.
    event.preventDefault();
  };

  const isSelecting = step === 'select';
  // Escape and the close button go back one step at a time. The backdrop closes the dialog in the
  // first step and does nothing in the second.
  const leaveStep = isSelecting ? onClose : goBack;
  return (
    <Dialog
      kind={t('Conversation branches')}
      title={isSelecting ? t('Browse branches') : t('Switch branch')}
      className="is-wide"
      closeButton={{ label: t('Close tree modal'), onClose: leaveStep }}
      isBusy={submitting}
      onEscape={leaveStep}
      onBackdrop={() => isSelecting && onClose()}
      onKey={handleKey}
    >
      {error && (
        <p className="banner tone-error" role="alert">
          {t(error)}
        </p>
      )}
      {loading && <p role="status">{t('Loading the conversation…')}</p>}
      {!loading && tree && isSelecting && (
        <>
          <div className="session-tree-search">
            <input
              autoFocus
              type="search"
              className="field"
              aria-label={t('Search the conversation')}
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
              {t('Choose one of your questions to rewrite it, or anything else to continue from there.')}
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
    </Dialog>
  );
}

/**
 * The selection begins at the thread's current entry, or else at the first that can be selected.
 * If that entry is not among the visible rows, the next render moves the selection on.
 */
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

/**
 * Gives the text untranslated, and the caller passes it through t.
 */
function searchHint(isSearching: boolean, leafId: string | undefined): string {
  if (isSearching) return 'Search expands matching branches.';
  return leafId ? 'Tree opens at the most recent entries.' : 'Select a node to branch from it.';
}

/** Enter goes on with the selected entry, but a button that has the focus ("Cancel") does what it says. */
function isButtonBesideTree(target: EventTarget, tree: HTMLElement | null): boolean {
  // A button within the tree doesn't count, so Enter there still goes on with the selected entry.
  // While no tree is drawn, every button counts.
  return target instanceof HTMLButtonElement && !tree?.contains(target);
}
