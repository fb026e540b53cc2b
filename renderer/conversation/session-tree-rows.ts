import { caseToolLabel } from '../../common/case-tools.ts';
import { withoutCitations } from '../../common/cited-sentences.ts';
import { withoutOpenCitation } from '../../common/links.ts';
import type { SessionTreeNode } from '../../common/session-tree.ts';
import type { Translate } from '../ui/i18n.tsx';

/** One line of the session tree as it is listed. */
export interface TreeDisplayRow {
  /** Its children are those that are shown. */
  node: SessionTreeNode;
  hasChildren: boolean;
  expanded: boolean;
  /** In levels of three characters. */
  displayIndent: number;
  /** One of several siblings, so a branch leads to it. */
  showConnector: boolean;
  isLast: boolean;
  isVirtualRootChild: boolean;
  /** The branches that the row lies inside. */
  gutters: readonly Gutter[];
  isOnActivePath: boolean;
}

interface Gutter {
  position: number;
  show: boolean;
}

export type ExpandedNodes = ReadonlyMap<string, boolean>;

// A long thread is a tree as deep as it has entries. So every function here works off a list instead of calling itself.

const DEFAULT_HIDDEN_KINDS: ReadonlySet<string> = new Set([
  'label',
  'custom',
  'model_change',
  'thinking_level_change',
  'session_info',
]);

export function buildVisibleRows(
  roots: readonly SessionTreeNode[],
  expanded: ExpandedNodes,
  searchText: string,
  leafId: string | undefined,
): TreeDisplayRow[] {
  const tokens = searchTokens(searchText);
  const kept = buildFilteredTree(roots, leafId, tokens);
  return flattenTreeRows(kept, collectActivePathIds(kept, leafId), expanded, tokens.length > 0);
}

export function searchTokens(text: string): string[] {
  return text.toLowerCase().split(/\s+/).filter(Boolean);
}

/** The entries to list. An entry that is left out gives its place to its children. */
function buildFilteredTree(
  nodes: readonly SessionTreeNode[],
  leafId: string | undefined,
  tokens: readonly string[],
): readonly SessionTreeNode[] {
  const keep = (node: SessionTreeNode, children: readonly SessionTreeNode[]): readonly SessionTreeNode[] => {
    const isKept = shouldShowNodeInView(node) && (matchesTreeSearch(node, tokens) || children.length > 0);
    return isKept ? [{ ...node, children }] : children;
  };
  return sortTreeForDisplay(foldTree(nodes, keep), leafId);
}

/** The sibling that is or holds the current entry comes first; the others keep their order. */
function sortTreeForDisplay(nodes: readonly SessionTreeNode[], leafId: string | undefined): readonly SessionTreeNode[] {
  const path = collectActivePathIds(nodes, leafId);
  const currentFirst = (siblings: readonly SessionTreeNode[]) => {
    const index = siblings.findIndex((node) => path.has(node.id));
    return index > 0 ? [siblings[index]!, ...siblings.toSpliced(index, 1)] : siblings;
  };
  return currentFirst(foldTree(nodes, (node, children) => [{ ...node, children: currentFirst(children) }]));
}

/** The ids from a root down to the current entry; empty when that one is not listed. */
function collectActivePathIds(roots: readonly SessionTreeNode[], leafId: string | undefined): ReadonlySet<string> {
  const parents = new Map<SessionTreeNode, SessionTreeNode>();
  const waiting = [...roots];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (node.id === leafId) return idsUpwards(node, parents);
    for (const child of node.children) {
      parents.set(child, node);
      waiting.push(child);
    }
  }
  return new Set();
}

function idsUpwards(leaf: SessionTreeNode, parents: ReadonlyMap<SessionTreeNode, SessionTreeNode>): Set<string> {
  const ids = new Set<string>();
  for (let node: SessionTreeNode | undefined = leaf; node; node = parents.get(node)) ids.add(node.id);
  return ids;
}

/** Replaces every node, children first, by what `fold` makes of it and its replaced children. */
function foldTree(
  roots: readonly SessionTreeNode[],
  fold: (node: SessionTreeNode, children: readonly SessionTreeNode[]) => readonly SessionTreeNode[],
): readonly SessionTreeNode[] {
  const childrenFirst = inOrder(roots).reverse();
  const results = new Map<SessionTreeNode, readonly SessionTreeNode[]>();
  const join = (nodes: readonly SessionTreeNode[]) => nodes.flatMap((node) => results.get(node)!);
  for (const node of childrenFirst) results.set(node, fold(node, join(node.children)));
  return join(roots);
}

/** Every node before its children. */
function inOrder(roots: readonly SessionTreeNode[]): SessionTreeNode[] {
  const nodes = [...roots];
  // The loop also visits what it adds.
  for (const node of nodes) for (const child of node.children) nodes.push(child);
  return nodes;
}

export function createInitialExpandedState(roots: readonly SessionTreeNode[]): ExpandedNodes {
  return new Map(inOrder(roots).flatMap((node) => (node.children.length > 0 ? [[node.id, true]] : [])));
}

export function findFirstSelectableNodeId(roots: readonly SessionTreeNode[]): string | undefined {
  return roots[0]?.id;
}

/** The rows in the order in which they are listed: each branch to its end before the next one. */
function flattenTreeRows(
  roots: readonly SessionTreeNode[],
  activePath: ReadonlySet<string>,
  expanded: ExpandedNodes,
  expandAll: boolean,
): TreeDisplayRow[] {
  const rows: TreeDisplayRow[] = [];
  // Several roots hang under an unseen common one, whose level isn't drawn.
  const unseenLevels = roots.length > 1 ? 1 : 0;
  const waiting = siblings(roots, { indent: unseenLevels, gutters: [], isVirtualRootChild: unseenLevels > 0 });
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, indent, gutters, showConnector, isLast, isVirtualRootChild } = next;
    const displayIndent = indent - unseenLevels;
    const hasChildren = node.children.length > 0;
    const isExpanded = !hasChildren || expandAll || expanded.get(node.id) !== false;
    const isOnActivePath = activePath.has(node.id);
    rows.push({ ...next, displayIndent, hasChildren, expanded: isExpanded, isOnActivePath });
    if (!isExpanded) continue;
    // A straight run of entries stays at one level, one step inside the branch it belongs to.
    const isDeeper = node.children.length > 1 || (showConnector && indent > 0);
    const drewBranch = showConnector && !isVirtualRootChild;
    const branch = { position: Math.max(0, displayIndent - 1), show: !isLast };
    const children = siblings(node.children, {
      indent: isDeeper ? indent + 1 : indent,
      gutters: drewBranch ? [...gutters, branch] : gutters,
      isVirtualRootChild: false,
    });
    for (const child of children) waiting.push(child);
  }
  return rows;
}

interface Level extends Pick<TreeDisplayRow, 'gutters' | 'isVirtualRootChild'> {
  indent: number;
}

/** Last one first, to be taken from the end. */
function siblings(nodes: readonly SessionTreeNode[], level: Level) {
  const showConnector = nodes.length > 1;
  return nodes.map((node, index) => ({ ...level, node, showConnector, isLast: index === nodes.length - 1 })).reverse();
}

export function buildTreeRowLine(row: TreeDisplayRow, leafId: string | undefined, t: Translate): string {
  const { node, isOnActivePath } = row;
  const isCurrent = node.id === leafId;
  const path = isCurrent ? '• ' : isOnActivePath ? '· ' : '  ';
  const label = node.label ? `[${node.label}] ` : '';
  return buildTreePrefix(row) + path + label + shownText(node, t) + (isCurrent ? `  ← ${t('current')}` : '');
}

function buildTreePrefix(row: TreeDisplayRow): string {
  const connectorLevel = row.showConnector && !row.isVirtualRootChild ? row.displayIndent - 1 : -1;
  const levels = Array.from({ length: row.displayIndent }, (_, level) => {
    const gutter = row.gutters.find(({ position }) => position === level);
    if (gutter) return gutter.show ? '│  ' : '   ';
    if (level !== connectorLevel) return '   ';
    return `${row.isLast ? '└' : '├'}${row.expanded ? '─' : '⊞'} `;
  });
  return levels.join('');
}

function shouldShowNodeInView({ kind, role, preview }: SessionTreeNode): boolean {
  if (DEFAULT_HIDDEN_KINDS.has(kind)) return false;
  return kind !== 'message' || role !== 'assistant' || hasVisiblePreview(preview);
}

function hasVisiblePreview(preview: string | undefined): boolean {
  return Boolean(preview?.trim());
}

export function matchesTreeSearch(node: SessionTreeNode, tokens: readonly string[]): boolean {
  if (tokens.length === 0) return true;
  const text = nodeSearchText(node);
  return tokens.every((token) => text.includes(token));
}

function nodeSearchText(node: SessionTreeNode): string {
  const { title, preview, label, role, customType } = node;
  const texts = [title, preview, label, role, customType, formatTreeNodeDisplayText(node)];
  return texts.filter(Boolean).join(' ').toLowerCase();
}

/** In the window's language; of an answer the words, and of a tool of the case what it did. */
function shownText(node: SessionTreeNode, t: Translate): string {
  const { kind, role, title, preview = '' } = node;
  const text = formatTreeNodeDisplayText(node);
  if (kind !== 'message') return text;
  // With variables no finished sentence is looked for: a thread has thousands of entries.
  if (role === 'user') return text.replace(/^user: /, t('user: ', {}));
  if (role === 'assistant') {
    return text.replace(/^assistant: /, t('assistant: ', {})).replace(/!?\[([^\]]*)\]\([^)]*\)?|\*\*/g, '$1');
  }
  const tool = role === 'toolResult' && caseToolLabel(title, undefined, { content: [{ text: preview }] });
  return tool ? t([tool.action, tool.detail].filter(Boolean).join(': ')) : text;
}

/** An entry without a preview says so; an empty preview is shown as it is. */
function formatTreeNodeDisplayText(node: SessionTreeNode): string {
  const { kind, role, title, preview, customType } = node;
  switch (kind) {
    case 'message':
      return messageText(role, preview);
    case 'custom_message':
      return `[${customType || 'custom'}]: ${preview ?? '(empty)'}`;
    case 'compaction':
      return `[compaction: ${preview ?? 'summary'}]`;
    case 'branch_summary':
      return `[branch summary]: ${preview ?? '(empty)'}`;
    default:
      return preview ? `${title}: ${preview}` : title;
  }
}

function messageText(role: string | undefined, preview: string | undefined): string {
  switch (role) {
    case 'user':
      return `user: ${preview ?? '(empty)'}`;
    case 'assistant':
      // Whole or cut off, the ids of passages say nothing to a reader.
      return `assistant: ${preview === undefined ? '(no content)' : withoutCitations(withoutOpenCitation(preview))}`;
    case 'toolResult':
      return preview ?? '[tool]';
    case 'bashExecution':
      return `[bash]: ${preview ?? '(no command)'}`;
    case 'branchSummary':
      return `[branch summary]: ${preview ?? '(empty)'}`;
    case 'compactionSummary':
      return `[compaction]: ${preview ?? '(empty)'}`;
    default:
      return `[${role || 'message'}]${preview ? ` ${preview}` : ''}`;
  }
}
